/**
 * Agents' computers: one Linux desktop container per computer key (`keys.ts`).
 *
 * The rest of the daemon talks to the dispatcher in this file. The dispatcher finds the manager that holds a key,
 * either the one for this machine's Docker or a node's, and forwards the call. A run awaits `ready`, calls `ensure`
 * and then at once `use`, starts its harness through `execution`, and releases the use at its end.
 */

import type { Readable } from 'node:stream';
import type { ServerEvent } from '@norv/shared/events';
import type { AgentLocation } from '@norv/shared/records/agent';
import type { Computer, ComputerOverview } from '@norv/shared/records/computer';
import type { NodeInfo } from '@norv/shared/records/devices';
import type { NodeConnection } from '#neighbours/nodes.ts';
import type { Execution, RuntimeProcess } from '#runtime/adapter.ts';
import type { ComputerUseDevice } from '#services/computer-use/device.ts';
import type { ClipboardContent, Pasted, PasteKind } from './clipboard.ts';
import { isOutsideKey } from './keys.ts';
import type { ComputerManager } from './manager/index.ts';
import type { ControlWait, EnsureOptions, SharedComputerConfig, StdioTarget } from './manager/types.ts';

/** The dispatcher's public members. The engine's field has this type, so that tests can supply a stand-in. */
export type Computers = Omit<ComputerDispatcher, 'local'> & {
  readonly local: Pick<ComputerManager, 'probeReadable'>;
};

export interface DispatcherOptions {
  local: ComputerManager;
  /** The settings that the managers of nodes share with the local one. */
  base: SharedComputerConfig;
  /** The working place of the key's agent. */
  locationOf(key: string): AgentLocation;
  emit(event: ServerEvent): void;
  /** Whether a node belongs to the person for whom the key runs. Without it, no key runs on a node. */
  owns?(deviceId: string, key: string): boolean;
}

interface NodeEntry {
  connection: NodeConnection;
  manager: ComputerManager;
}

/** The assignment of a key that was placed on this machine. No device has this id. */
const LOCAL = '#local';

export class ComputerDispatcher {
  /** The manager of this machine's Docker. */
  readonly local: ComputerManager;
  readonly #options: DispatcherOptions;
  /** The connected nodes by device id, in the order of their sign-in. */
  readonly #nodes = new Map<string, NodeEntry>();
  /** By key, the device id of the node on which the computer was placed, or `LOCAL`. */
  readonly #assignments = new Map<string, string>();
  /** By key, the number of runs that need the computer on this machine. */
  readonly #pins = new Map<string, number>();

  constructor(options: DispatcherOptions) {
    this.local = options.local;
    this.#options = options;
  }

  // The service

  /**
   * Resolves when the first `init` has adopted the running containers or has given up; never rejects. Await it before
   * choosing a harness or a place, because `available` is false until then.
   */
  get ready(): Promise<void> {
    return this.local.ready;
  }

  /** Whether Docker is usable here or on a connected node. */
  get available(): boolean {
    return this.local.available;
  }

  status(): ComputerOverview {
    return this.local.status();
  }

  init(): Promise<void> {
    return this.local.init();
  }

  /** Clears all timers. Containers keep running. */
  shutdown(): void {
    this.local.shutdown();
  }

  /** Whether the image exists. Never builds it. */
  imagePresent(): Promise<boolean> {
    return this.local.imagePresent();
  }

  // Placement and life cycle

  /** The state of the key's computer; `off` for an unknown key. */
  info(key: string): Computer {
    return this.#holder(key).info(key);
  }

  /** Starts the computer or reuses the running one. Throws `ComputerRefusedError` if the run must not start at all. */
  ensure(key: string, options?: EnsureOptions): Promise<Computer> {
    return this.#holder(key).ensure(key, options);
  }

  /** Prevents the idle stop until the returned function is called. */
  use(key: string): () => void {
    return this.#holder(key).use(key);
  }

  /** Pins the computer to this machine until the returned function is called. Null if it is busy on a node. */
  async keepLocal(key: string): Promise<(() => void) | null> {
    const node = this.#assignedNode(key);
    if (node?.manager.inUse(key)) return null;
    // Pin before the stop, so that a run that starts meanwhile does not join the ending container.
    this.#assignments.set(key, LOCAL);
    this.#addPins(key, 1);
    await node?.manager.stop(key).catch(() => {});
    let released = false;
    return () => {
      if (!released) this.#addPins(key, -1);
      released = true;
    };
  }

  async stop(key: string): Promise<void> {
    await this.#holder(key).stop(key);
    this.#assignments.delete(key);
  }

  /** Removes the container and ends a start that is under way. The volumes stay. */
  async remove(key: string): Promise<void> {
    await this.local.remove(key);
    this.#assignments.delete(key);
  }

  /** Deletes the browser profile with its logins. */
  resetProfile(key: string): Promise<void> {
    return this.#holder(key).resetProfile(key);
  }

  /** Empties downloads and desktop. */
  resetFiles(key: string): Promise<void> {
    return this.#holder(key).resetFiles(key);
  }

  /** Whether the computer can read its colleagues' work folders. */
  sharesRead(key: string): boolean {
    return this.#holder(key).sharesRead(key);
  }

  // Running commands

  /** The place for a run inside the key's container. */
  execution(key: string, login: Record<string, string>, options?: { forwardedLogin?: boolean }): Execution {
    return this.#holder(key).execution(key, login, options);
  }

  /** Describes an MCP server that the daemon's client starts inside the key's container. */
  stdioTarget(key: string, command: string, args: string[], cwd: string): StdioTarget {
    return this.#holder(key).stdioTarget(key, command, args, cwd);
  }

  /** Runs a command in a fresh container with the logins of Codex and Grok. `cancel` ends the container itself. */
  oneTime(command: string[]): Promise<RuntimeProcess> {
    return this.local.oneTime(command);
  }

  /** The place for a helper run: a fresh container for each start, which mounts only this folder. */
  oneTimeExecution(folder: string, login: Record<string, string>): Execution {
    return this.local.oneTimeExecution(folder, login);
  }

  // Screen and browser

  /** Opens the browser if it is closed, and tells whether it answers. */
  browserReady(key: string): Promise<boolean> {
    return this.#holder(key).browserReady(key);
  }

  /** The address of the browser's remote control. */
  cdpUrl(key: string): string | null {
    return this.#holder(key).cdpUrl(key);
  }

  /** The header with the container's secret, which every request to `cdpUrl` needs. */
  cdpHeaders(key: string): Record<string, string> {
    return this.#holder(key).cdpHeaders(key);
  }

  /** The local port of the live view. */
  vncPort(key: string): number | null {
    return this.#holder(key).vncPort(key);
  }

  vncSecret(key: string): string | null {
    return this.#holder(key).vncSecret(key);
  }

  /** A JPEG of the screen, framed around a text if the browser shows it. */
  snapshot(key: string, spot?: { text?: string }): Promise<Buffer | null> {
    return this.#holder(key).snapshot(key, spot);
  }

  /** A JPEG of the visible browser page. */
  screenshot(key: string): Promise<Buffer | null> {
    return this.#holder(key).screenshot(key);
  }

  // Takeover. The clipboard and window operations work only while a person has control.

  /** Gives control of mouse and keyboard to a person. */
  apply(key: string, userId: string | null = null): Computer {
    return this.#holder(key).apply(key, userId);
  }

  handBack(key: string): Computer {
    return this.#holder(key).handBack(key);
  }

  /** Waits until the agent has control. */
  waitOnControl(key: string, signal: AbortSignal, ms: number): Promise<ControlWait> {
    return this.#holder(key).waitOnControl(key, signal, ms);
  }

  /** Reads the clipboard, or sets it to `text`. */
  clipboard(key: string, text?: string): Promise<string> {
    return this.#holder(key).clipboard(key, text);
  }

  paste(key: string, kind: PasteKind, name: string, content: Readable, size: number): Promise<Pasted> {
    return this.#holder(key).paste(key, kind, name, content, size);
  }

  clipboardContent(key: string): Promise<ClipboardContent> {
    return this.#holder(key).clipboardContent(key);
  }

  /** A checksum that changes whenever the clipboard does. */
  clipboardStamp(key: string): Promise<string> {
    return this.#holder(key).clipboardStamp(key);
  }

  /** The class of the active window; empty without one. */
  windowClass(key: string): Promise<string> {
    return this.#holder(key).windowClass(key);
  }

  // Nodes. No node can sign in yet, so every answer says that there is none.

  /** The connection of a device that is signed in as a node. */
  node(deviceId: string): NodeConnection | null {
    return this.#nodes.get(deviceId)?.connection ?? null;
  }

  nodeList(): NodeInfo[] {
    return [];
  }

  nodeListFor(owns: (deviceId: string) => boolean): NodeInfo[] {
    return this.nodeList().filter(({ deviceId }) => owns(deviceId));
  }

  /** Whether a connected node has Docker. With a key, only the nodes of the key's person count. */
  nodeOnline(key?: string): boolean {
    return this.nodeList().some(
      ({ deviceId, docker }) => docker && (key === undefined || this.#options.owns?.(deviceId, key)),
    );
  }

  /** The name of the node on which the key's computer runs; null on this machine. */
  onNode(key: string): string | null {
    return this.#assignedNode(key)?.connection.hello.name ?? null;
  }

  /** The address at which containers on the key's node reach the daemon; null on this machine. */
  norvUrlFor(_key: string): string | null {
    return null;
  }

  /** The first node on which a person's own computer can be operated. */
  computerUseDevice(_owns: (deviceId: string) => boolean): ComputerUseDevice | null {
    return null;
  }

  /** The first node that reads a Mac's folders. */
  macFilesNode(_owns: (deviceId: string) => boolean): NodeConnection | null {
    return null;
  }

  /** The manager that answers for the key now. */
  #holder(key: string): ComputerManager {
    if (this.#pins.has(key) || isOutsideKey(key)) return this.local;
    return this.#assignedNode(key)?.manager ?? this.local;
  }

  /** The key's node, if it is still connected and still belongs to the key's person. */
  #assignedNode(key: string): NodeEntry | null {
    const node = this.#nodes.get(this.#assignments.get(key) ?? LOCAL);
    return node && this.#options.owns?.(node.connection.deviceId, key) ? node : null;
  }

  #addPins(key: string, change: number): void {
    const count = (this.#pins.get(key) ?? 0) + change;
    if (count > 0) this.#pins.set(key, count);
    else this.#pins.delete(key);
  }
}
