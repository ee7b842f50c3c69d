import type { Computer } from '@norv/shared/records/computer';
import type { DockerTarget } from './docker.ts';

/** The settings that are the same for the local manager and for the managers of nodes. */
export interface SharedComputerConfig {
  /** The docker command. */
  dockerBin: string;
  /** The folder from which the image is built. Its hash names the image. */
  imageDir: string;
  /** How long an unused computer keeps running. */
  idleMs: number;
  /** The instance id, which labels containers and prefixes their names. */
  instance?: string;
  /** The key's work folder. Like all writable folders, it is mounted at its own path. */
  workDir?(key: string): string;
  /** Deletes the folder with the key's downloads. Throws if it is still there. */
  removeDownloads?(key: string): void;
  /** The folder of all projects, mounted whole. */
  projectsFolder?: string;
  /** The folders of projects outside the projects folder, one mount each. */
  extraFolders?(): string[];
  /** The agent's name, role and colour for the desktop theme. */
  identity?(key: string): AgentIdentity | null;
  /** Returns false if the key's agent, person or round no longer exists. `ensure` refuses such a key. */
  keyExists?(key: string): boolean;
  /** Whether the key's person was removed, or its round deleted. The volumes are then deleted, with logins and downloads. */
  isAbandoned?(key: string): boolean;
  /** Whether an agent or a person still needs the open page. The computer then stays awake. Must not throw. */
  isPageNeeded?(key: string): boolean;
  /** Called when the computer's container starts, so that its browser no longer has the earlier pages. Must not throw. */
  pagesClosed?(key: string): void;
  /** The project folders of the task that currently uses an outside computer. They are mounted read-only. */
  outsideProjects?(key: string): string[];
  /** The run folder of that task, the only writable mount of an outside computer. */
  outsideRunDirs?(key: string): string[];
  /**
   * Remembers that computers now use this image, and returns the one that they used before. `deviceId` names the node;
   * without it, this machine is meant.
   */
  imageBefore?(image: string, deviceId?: string): string | null;
  /** The person who has control of the key's computer, as stored by `saveController`. Null while the agent has it. */
  controller?(key: string): string | null;
  /** Stores who has control, so that the agent waits for the person after a restart, too. */
  saveController?(key: string, userId: string | null): void;
  /** The folders below which every mount source of an outside computer must lie. */
  outsideAnchors?(): string[];
}

export interface ComputerConfig extends SharedComputerConfig {
  /** Where docker runs. Defaults to this machine. */
  target?: DockerTarget;
  /** A prebuilt image, which is pulled instead of built. */
  image?: string;
  /** Further `docker run` arguments. */
  extraArgs?: string[];
  /** The folder with the colleagues' work folders, mounted read-only. */
  sharedReadFolder?(key: string): string;
  /** Whether the key gets that folder. Defaults to true for all. */
  sharesRead?(key: string): boolean;
  /** A folder that only this computer mounts, for files with run tokens. */
  privateDir?(key: string): string;
  /** The parts of one of the `extraFolders` that only people change. They need not exist. */
  personParts?(folder: string): string[];
  /** The Mac's folders that the key may read. */
  macFolders?(key: string): { id: string; host: string; mount: string }[];
  /** Makes the mounted folders writable for the container's user. Awaited by every `ensure`. */
  prepareFolders?(folders: string[]): Promise<void>;
  /** Called once, when Docker first answers. No computer starts before it has settled. */
  prepareHost?(): Promise<void>;
  /** Called after the first `init`, and after a later one that reached Docker. */
  onInit?(): void;
  /** Whether containers need an entry for the host's name. */
  hostGateway?: boolean;
  /** The names of the daemon's environment variables that every run in a container gets. */
  passThrough?: string[];
  /** Nodes only: whether the key's computer may run here. `init` removes the containers of other keys. */
  ownsKey?(key: string): boolean;
}

export interface AgentIdentity {
  name: string;
  role?: string;
  color?: string;
}

/** The manager's record of one computer key. */
export interface RuntimeState {
  /** The part that clients see. Change it only through `setInfo`. */
  info: Computer;
  /** The locally reachable port of the live view. */
  vncPort?: number;
  /** The container's secret, read from its environment. Guards the live view and the remote control. */
  vncSecret?: string;
  /** The version of the Claude command line that the container's image declares. */
  claudeVersion?: string;
  /** The locally reachable port of the browser's remote control. */
  cdpPort?: number;
  /** The port that Docker published. On a node, `cdpPort` is a tunnel to this port. */
  publishedCdpPort?: number;
  /** The configuration hash with which the running container was created. */
  config?: string;
  /** The number of runs that use the computer. */
  active: number;
  /** The number of `ensure` calls under way. The computer is not idle while there is one. */
  ensuring: number;
  /** The pending idle stop, or the pending discard of an outside computer. */
  idle?: NodeJS.Timeout;
  /** The start under way, which later callers join. */
  start?: Promise<Computer>;
  /** Interrupts that start, which then fails with the abort's reason. */
  startAbort?: AbortController;
  /** Set when the record is forgotten, so that calls that still hold it give up. */
  removed?: boolean;
  /** Callbacks that wait until the agent has control again. */
  waitForAgent: Set<() => void>;
  /** The clipboard checksum under way. A write clears it, so that no later request gets the old content's checksum. */
  stamp?: Promise<string>;
  /** Outside computers: the fresh creation under way. */
  creating?: Promise<Computer>;
  /** For outside computers: the number of finished `ensure` calls whose run has not called `holdComputer` yet. */
  claimed: number;
  /** Callbacks that wait until no run uses the computer. */
  waitForIdle: Set<() => void>;
  /** The result of the remote-control probe of the running container. */
  cdpGuard?: 'guarded' | 'open' | 'silent';
  /** The remote-control probe under way. */
  cdpProbe?: Promise<CdpProbeResult>;
  /** The browser start that runs in the background. Never rejects. */
  chrome?: Promise<void>;
}

export type CdpProbeResult = 'guarded' | 'open' | 'none' | 'unknown' | 'stale' | 'failed';

export interface EnsureOptions {
  /** Whether the browser must answer. Defaults to true. */
  browser?: boolean;
  /** Start the browser in the background instead of waiting for it. */
  lazyBrowser?: boolean;
  /** The device id of the node that has the files of the run. The computer moves there, unless something uses it. */
  machine?: string | null;
  /**
   * Whether a person asked for the start. If computers are unavailable, Docker and the image are then tried again
   * first.
   */
  retry?: boolean;
}

export type ControlWait = 'ok' | 'timeout' | 'aborted';

/** A command that the daemon's MCP client starts and owns. */
export interface StdioTarget {
  transport: 'stdio';
  command: string;
  args: string[];
  env: Record<string, string>;
}
