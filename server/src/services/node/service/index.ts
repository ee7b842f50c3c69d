/**
 * The process that runs on a person's own machine and lends the machine to a hub.
 *
 * The process connects to the hub, sends a hello, and answers the hub's requests until the connection ends. Then it
 * connects again. The node itself limits what the hub can do: containers must pass the rules of `../guard`, files stay
 * in the mirror folder, and project folders have to be released on the machine itself. Nothing in this folder may load
 * the engine or the database.
 *
 * Keep in mind:
 * - The allow list for docker (`guard/commands.ts`) has to admit every command of the computer manager;
 *   `guard/hub-calls.test.ts` fails when a change of the manager needs more.
 * - Each connection has its own `HubSession`: check `isOpen` after every `await` before acting for the hub, and send
 *   answers only through the session of their request.
 * - Paths in the mirror are reached from its anchor through `base/safe-fs/`, because containers write there.
 * - `testing.ts` connects the real service to the hub's real connection with a docker of files
 *   (`test/fakes/docker.mjs`), and `TestMachine` (`test/daemon/node-process.ts`) starts it as a process beside a test
 *   daemon.
 */

import { dirname, join, resolve } from 'node:path';
import { parseJson } from '@norv/shared/json';
import type { RawData } from 'ws';
import { acquireLock } from '#base/processes/lock.ts';
import { HelperBridge } from '#services/computer-use/helper/index.ts';
import { clearStaging } from '../folders/index.ts';
import { decodeFrame } from '../frames.ts';
import { readHubMessage } from '../messages.ts';
import { FolderWatcher } from '../project-folders/index.ts';
import { removeKeptVersions } from '../project-folders/kept-versions.ts';
import { STAGING_DIR } from '../project-folders/packs.ts';
import { NodeDocker } from './docker.ts';
import { removeEmptyFolders } from './empty-folders.ts';
import { HubFolder } from './hub-folder.ts';
import { HubLink } from './link.ts';
import { type Log, safeLog } from './log.ts';
import { MacFiles } from './mac-files.ts';
import { McpRelay } from './mcp-relay.ts';
import { removeMirrorContainers } from './old-containers.ts';
import { type PinFile, pinStore } from './pin.ts';
import { HubRequests, type NodeServices } from './requests.ts';
import type { HubSession } from './session.ts';
import { StartChecks } from './start-checks.ts';
import { PublishedPorts } from './tunnels.ts';

const DOCKER_POLL_MS = 30_000;
/**
 * How long the node waits for an answer of docker before it sends its hello, which says whether docker is there. The hub
 * closes a connection that has sent no hello after 10 seconds.
 */
const PROBE_MS = 3_000;

export interface NodeOptions {
  /** The WebSocket address of the hub's node endpoint. */
  url: string;
  /** Returns the signed headers with which one connection attempt authenticates the node. */
  headers(url: string): Record<string, string>;
  /** Called with the `Date` header when the server refuses the connection. */
  onRefused?: (date: string | undefined) => void;
  name: string;
  /** "mac", or the operating system's own name. */
  platform: string;
  version: string;
  /** The only image from which the hub may start containers. */
  image: string;
  /** The port on which containers of this machine reach the hub's MCP endpoint. */
  mcpPort: number;
  /** The folder for the copies of the hub's files. */
  mirror: string;
  dockerBin: string;
  /** The file with the list of folders that the person has released. */
  rootsFile: string;
  dockerPollMs?: number;
  /** The connection to the native helper. Without it, agents cannot operate this computer. */
  helper?: { port: number; tokenFile: string };
  /** Where the path of the hub's data folder is stored. Without it, the path is kept only while the process runs. */
  pin?: PinFile;
  /** Whether the node only connects to give back the hub's files. */
  leaves?: boolean;
  /** Called when the hub has ended the pairing and its files are deleted. */
  onEnded?: () => void;
  /** Prevents that a second node uses the same folders. */
  lockFile?: string;
  /** The home folder of a Mac. */
  macHome?: string;
  log?: Log;
}

export interface RunningNode {
  /** Whether the hub is connected and may use its folders. */
  readonly connected: boolean;
  /** Whether the hub is connected, or has ended the pairing and its files are being deleted. */
  readonly reached: boolean;
  /** Stops everything. Further calls return the same promise. */
  stop(): Promise<void>;
}

/** Starts the node. Throws only if another node uses the same folder. */
export function startNode(options: NodeOptions): RunningNode {
  const log = safeLog(options.log);
  const unlock = options.lockFile === undefined ? () => {} : lock(options.lockFile);
  return new NodeProcess(options, log, unlock);
}

function lock(file: string): () => void {
  const release = acquireLock(file, {
    held: (pid) => `Ein Knoten läuft schon für diesen Ordner (PID ${pid}, ${file}) — erst ihn beenden`,
    contested: `Sperrdatei ${file} ließ sich nicht übernehmen — läuft gerade ein zweiter Knoten an?`,
  });
  process.once('exit', release);
  return () => {
    process.off('exit', release);
    release();
  };
}

class NodeProcess implements RunningNode {
  readonly #options: NodeOptions;
  readonly #log: Log;
  readonly #unlock: () => void;
  readonly #services: NodeServices;
  readonly #link: HubLink;
  readonly #probeTimer: NodeJS.Timeout;
  #hasDocker = false;
  #isPairingEnded = false;
  #stopping: Promise<void> | null = null;

  constructor(options: NodeOptions, log: Log, unlock: () => void) {
    const { platform, image, helper, macHome } = options;
    this.#options = options;
    this.#log = log;
    this.#unlock = unlock;
    // On a Mac, the safe file access changes the working directory for a moment, so all paths must be absolute.
    const mirror = resolve(options.mirror);
    const rootsFile = resolve(options.rootsFile);
    const stagingRoot = join(dirname(mirror), STAGING_DIR);
    for (const folder of new Set([stagingRoot, join(dirname(rootsFile), STAGING_DIR)])) {
      void clearStaging(folder);
    }
    removeKeptVersions(dirname(rootsFile));
    const docker = new NodeDocker(options.dockerBin);
    const isStopped = () => this.#stopping !== null;
    this.#link = new HubLink({
      url: options.url,
      headers: options.headers,
      onRefused: options.onRefused,
      log,
      onEnded: () => void this.#ended(mirror, docker),
      onOpen: (session) => this.#opened(session),
    });
    this.#services = {
      ...{ image, docker, log, rootsFile, stagingRoot },
      onContainerStart: () => this.#listenOnBridge(),
      checkDocker: () => this.#poll(),
      hubFolder: new HubFolder({
        ...{ mirror, log, pin: pinStore(options.pin) },
        removeOldContainers: () => removeMirrorContainers({ docker, mirror, log, isStopped }),
      }),
      checks: new StartChecks(docker, log),
      ports: new PublishedPorts(docker),
      helper: helper ? new HelperBridge({ ...helper, platform, log }) : null,
      macFiles: platform === 'mac' ? new MacFiles(macHome) : null,
      watcher: new FolderWatcher(rootsFile, (path, ongoing) =>
        this.#link.session?.send({ t: 'folder-changed', path, ongoing }),
      ),
      relay: new McpRelay(options.mcpPort, () => this.#link.session, log),
    };
    this.#services.helper?.on('change', () => {
      this.#link.session?.send({ t: 'capabilities', ...this.#capabilities() });
    });
    this.#probeTimer = setInterval(() => void this.#poll(), options.dockerPollMs ?? DOCKER_POLL_MS).unref();
    void this.#services.relay.listen();
    this.#link.connect();
  }

  get connected(): boolean {
    return this.#link.session?.isOpen === true && this.#services.hubFolder.mirror.dataDir !== null;
  }

  get reached(): boolean {
    return this.#isPairingEnded || this.#link.session?.isOpen === true;
  }

  stop(): Promise<void> {
    this.#stopping ??= this.#stop();
    return this.#stopping;
  }

  async #stop(): Promise<void> {
    const { helper, hubFolder, relay, watcher } = this.#services;
    clearInterval(this.#probeTimer);
    watcher.close();
    this.#link.stop();
    relay.close();
    helper?.close();
    // Keep the lock until no welcome message can store the pin any more.
    await hubFolder.stop();
    this.#unlock();
  }

  /** Removes what only served the hub's files: the agents' containers, which could use them, and empty folders. */
  async #ended(mirror: string, docker: NodeDocker): Promise<void> {
    this.#isPairingEnded = true;
    // A welcome message that still waits for docker would create the mirror folder again.
    await this.#services.hubFolder.stop();
    const isStopped = () => this.#stopping !== null;
    await removeMirrorContainers({ docker, mirror, log: this.#log, isStopped });
    await removeEmptyFolders(mirror);
    this.#log('Der Hub hat die Kopplung beendet. Seine Dateien sind hier gelöscht.');
    this.#options.onEnded?.();
  }

  #opened(session: HubSession): (data: RawData) => void {
    const { hubFolder, relay } = this.#services;
    const requests = new HubRequests(this.#services, session);
    session.closed.addEventListener('abort', () => {
      hubFolder.disconnected();
      relay.disconnected(session);
    });
    void this.#sayHello(session);
    return (data) => {
      const frame = Buffer.isBuffer(data) ? decodeFrame(data) : null;
      if (!frame)
        return this.#log(
          `vom Knoten abgelehnt: ungültige Nachricht vom Hub${isJson(data) ? '' : ' (kein JSON)'}`,
        );
      const message = readHubMessage(frame);
      if (message) void requests.handle(message);
    };
  }

  async #sayHello(session: HubSession): Promise<void> {
    const docker = await this.#probe();
    if (!session.isOpen) return;
    if (docker) this.#listenOnBridge();
    this.#hasDocker = docker;
    const { name, platform, version, image, mcpPort, leaves = false } = this.#options;
    session.sayHello({
      leaves,
      ...{ name, platform, version, image, mcpPort },
      // A hub of an earlier release does not know `leaves`, and must not start anything here.
      docker: docker && !leaves,
      ...{ folders: true, mirror: true, macFiles: this.#services.macFiles !== null },
      ...{ httpParts: true, modelCalls: true },
      ...this.#capabilities(),
    });
  }

  #capabilities() {
    const { helper } = this.#services;
    return helper ? { capabilities: helper.capabilities() } : {};
  }

  async #poll(): Promise<void> {
    const docker = await this.#probe();
    if (this.#stopping) return;
    if (docker) {
      this.#services.hubFolder.retry();
      this.#listenOnBridge();
    }
    if (docker === this.#hasDocker) return;
    this.#hasDocker = docker;
    this.#log(docker ? 'Docker erreichbar' : 'Docker nicht erreichbar');
    const session = this.#link.session;
    if (session?.hasSaidHello) session.send({ t: 'status', docker });
  }

  /**
   * On Linux, containers reach the host through Docker's bridge. On a Mac, they reach its loopback interface directly.
   */
  #listenOnBridge(): void {
    const { relay, docker } = this.#services;
    if (this.#options.platform === 'linux') void relay.listenOnBridge(docker);
  }

  async #probe(): Promise<boolean> {
    const { docker } = this.#services;
    const answer = await docker.ask(['version', '--format', '{{.Server.Version}}'], PROBE_MS);
    return answer.state === 'ok';
  }
}

/** Whether a message is valid JSON, for the log. Large messages are assumed to be, to avoid parsing them again. */
function isJson(data: RawData): boolean {
  return Buffer.isBuffer(data) && (data.length > 64 * 1024 || parseJson(data.toString()) !== undefined);
}
