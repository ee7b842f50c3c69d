import type { Readable } from 'node:stream';
import type { Computer } from '@norv/shared/records/computer';
import type { NodeInfo } from '@norv/shared/records/devices';
import type { Execution, RuntimeProcess } from '#runtime/adapter.ts';
import type { ComputerUseDevice } from '#services/computers/computer-use-device.ts';
import type { MacFolderProbe } from '#services/computers/mac-folders.ts';

/**
 * The agents' computers: containers on this machine and on connected nodes, each under its computer key.
 * There is none as long as computers are off: the engine's `computer` is then undefined.
 */
export interface ComputerDispatcher {
  /** Docker is usable here or on a connected node. */
  readonly available: boolean;
  status(): { available: boolean; hint: string | null; list: Computer[] };
  /** The state of the key's computer; "off" for an unknown one. */
  info(key: string): Computer;
  /** Whether the image is there; nothing is built. */
  imagePresent(): Promise<boolean>;
  init(): Promise<void>;
  /** Containers keep running. */
  shutdown(): void;

  /** Starts the computer or takes the running one. Throws `ComputerRefusedError` when the run must not start. */
  ensure(key: string, options?: { browser?: boolean; lazyBrowser?: boolean }): Promise<Computer>;
  /** Holds off the idle stop until the returned function is called; it works once. */
  use(key: string): () => void;
  /**
   * Pins the computer to this machine until the returned function is called. Null: it is busy on a node right
   * now.
   */
  keepLocal(key: string): Promise<(() => void) | null>;
  stop(key: string): Promise<void>;
  /** Removes the container here and on every node. */
  remove(key: string): Promise<void>;
  resetProfile(key: string): Promise<void>;
  resetFiles(key: string): Promise<void>;

  /** The place for a run inside the key's container. */
  execution(key: string, login: Record<string, string>, options?: { forwardedLogin?: boolean }): Execution;
  /** The place for a helper run: a fresh container for each start, with this one folder. */
  oneTimeExecution(folder: string, login: Record<string, string>): Execution;
  /**
   * A command in a fresh container that has the logins of Codex and Grok. `cancel` ends the container itself,
   * not just its client: a sign-in that was called off must not succeed later.
   */
  oneTime(command: string[]): Promise<RuntimeProcess>;
  /** The manager of the containers on this machine. */
  readonly local: LocalComputers;

  /** How containers on that node reach the daemon; null for one on this machine. */
  norvUrlFor(key: string): string | null;

  /** Waits for a browser that is still opening; false without one. */
  browserReady(key: string): Promise<boolean>;
  /** The address of the browser's remote control. */
  cdpUrl(key: string): string | null;
  /** The header with the container's secret that goes with it. */
  cdpHeaders(key: string): Record<string, string>;

  /** Waits until the person hands the screen back. */
  waitOnControl(key: string, signal: AbortSignal, ms: number): Promise<'ok' | 'timeout' | 'aborted'>;
  /** The local port of the live view. */
  vncPort(key: string): number | null;
  vncSecret(key: string): string | null;
  /** This and the next four work only while a person controls the screen. */
  paste(key: string, kind: PasteKind, name: string, content: Readable, size: number): Promise<Pasted>;
  /** Reads the clipboard, or sets it. */
  clipboard(key: string, text?: string): Promise<string>;
  clipboardContent(key: string): Promise<ClipboardContent>;
  /** Changes whenever the clipboard does. */
  clipboardStamp(key: string): Promise<string>;
  /** The class of the active window; empty without one. */
  windowClass(key: string): Promise<string>;

  /** The connected node of a device. */
  node(deviceId: string): NodeConnection | null;
  nodeList(): NodeInfo[];
  nodeListFor(owns: (deviceId: string) => boolean): NodeInfo[];
  /** The first node on which a person's own computer can be operated. */
  computerUseDevice(owns: (deviceId: string) => boolean): ComputerUseDevice | null;
  /** The first node that reads a Mac's folders. */
  macFilesNode(owns: (deviceId: string) => boolean): NodeConnection | null;
}

export interface LocalComputers {
  /**
   * Whether containers can read a folder of this machine; null where nothing can be said. `waiting`: macOS is
   * still asking the person.
   */
  probeReadable(folder: string, ms: number | undefined, id: string): Promise<MacFolderProbe | null>;
}

export interface NodeConnection {
  readonly deviceId: string;
  readonly hello: { name: string };
  readonly closed: boolean;
  close(): void;
  /** Lists a Mac's folder or fetches one file. What the Mac refuses is thrown with a text for the agent. */
  macFiles(
    request: { op: 'list' | 'fetch'; folder: string; path?: string },
    timeoutMs?: number,
  ): Promise<MacFilesAnswer>;
}

export type MacFilesAnswer =
  | {
      state: 'list';
      path?: string;
      /** Newest first. */
      entries: { name: string; dir: boolean; link?: boolean; size: number; modified: string }[];
      /** How many were left out. */
      more: number;
    }
  | { state: 'file'; path?: string; size: number; modified: string; b64: string }
  /** macOS is still asking the person, or has refused. */
  | { state: 'waiting' }
  | { state: 'denied' };

export type PasteKind = 'text' | 'image' | 'file';

export interface Pasted {
  windowClass: string;
  /** Null when it went into the clipboard only. */
  path: string | null;
}

export type ClipboardContent =
  | { kind: 'text'; text: string }
  | { kind: 'image'; type: 'image/png'; b64: string }
  | { kind: 'too-big' }
  | { kind: 'empty' };

/** The largest paste or dropped file: 50 MiB. */
export const PASTE_MAX = 52_428_800;

/** The computer is refused, and the run must not start anywhere else instead. */
export class ComputerRefusedError extends Error {
  override readonly name: string = 'ComputerRefusedError';
}
