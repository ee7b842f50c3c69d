/**
 * Agents' computers: one Linux desktop container per computer key (`keys.ts`).
 *
 * The rest of the daemon talks to the dispatcher in this file. The dispatcher finds the manager that holds a key,
 * either the one for this machine's Docker or a node's, and forwards the call. A run awaits `ready`, calls `ensure`
 * and then at once `use`, starts its harness through `execution`, and releases the use at its end.
 *
 * Keep in mind:
 * - Await `engine.computer.ready` before choosing a harness or a place, because computers count as unavailable until
 *   the start-up has adopted the running containers.
 * - A container carries a hash of its `docker run` arguments, so the same facts must always give the same arguments. When
 *   the hash changes, the container is replaced as soon as no run uses it and nobody needs the page in its browser
 *   (`browser-tools/needed-page.ts`).
 * - Per key, a start never overlaps with a stop, reset or removal.
 * - `manager/testing.ts` has a Docker in memory for tests of order and races.
 */

import { relative } from 'node:path';
import type { Readable } from 'node:stream';
import { errorText } from '@norv/shared/errors';
import type { ServerEvent } from '@norv/shared/events';
import type { AgentLocation } from '@norv/shared/records/agent';
import type { Computer, ComputerOverview } from '@norv/shared/records/computer';
import type { NodeInfo } from '@norv/shared/records/devices';
import { type Execution, type RuntimeProcess, rootAbove } from '#runtime/adapter.ts';
import type { ComputerUseDevice } from '#services/computer-use/device.ts';
import { fitsBindShape } from '#services/node/bind-shapes.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { ON_SERVER, UNKNOWN_MACHINE } from '#services/node/last-machines.ts';
import { runsComputers } from '#services/node/lent-machines.ts';
import { clipboardContent, clipboardStamp, clipboardText, windowClass } from './control/clipboard.ts';
import { handBackComputer, takeOverComputer, waitOnControl } from './control/takeover.ts';
import type { ClipboardContent, Pasted, PasteKind } from './control/types.ts';
import { CONTAINER_HOST } from './host-gateway.ts';
import { infoKey, isOutsideKey } from './keys.ts';
import { holdComputer } from './manager/idle.ts';
import { imagePresent } from './manager/image.ts';
import { ComputerManager } from './manager/index.ts';
import { lacksFolder } from './manager/lost-mounts.ts';
import { syncedFolders } from './manager/mounts.ts';
import { removeComputer, resetComputerFiles, resetComputerProfile, stopComputer } from './manager/stop.ts';
import type { ControlWait, EnsureOptions, SharedComputerConfig, StdioTarget } from './manager/types.ts';
import { computerExecution } from './run/execution.ts';
import { oneTimeExecution, oneTimeOnNode, oneTimeProcess, stdioTarget } from './run/one-time.ts';
import { browserReady } from './screens/browser.ts';
import { screenSnapshot, screenshot } from './screens/pictures.ts';
import { downloadsFolder, sharesRead } from './visible-folders.ts';

/** The dispatcher's public members. The engine's field has this type, so that tests can supply a stand-in. */
export type Computers = Omit<ComputerDispatcher, 'local'> & {
  readonly local: Pick<ComputerManager, 'available' | 'probeReadable'>;
};

export interface DispatcherOptions {
  local: ComputerManager;
  /** The settings that the managers of nodes share with the local one. */
  base: SharedComputerConfig;
  /** The setting where the key's agent works. */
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
  /** By key, the device id of the node that had the computer last. Its files, logins and sessions are there. */
  readonly #lastNodes = new Map<string, string>();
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
    return this.local.available || this.#connections().some(({ hello }) => hello.docker);
  }

  /** All computers. If several managers have a record for a key, only that of the key's current manager is shown. */
  status(): ComputerOverview {
    const { hint, list } = this.local.status();
    const computers = new Map(list.map((computer) => [infoKey(computer), computer]));
    for (const node of this.#nodes.values()) {
      for (const computer of node.manager.status().list) {
        if (this.#isShown(node, computer, computers)) computers.set(infoKey(computer), computer);
      }
    }
    return { available: this.available, hint, list: [...computers.values()] };
  }

  /** Starts up the local manager. A node's starts up when the node signs in. */
  init(): Promise<void> {
    return this.local.init();
  }

  /** Clears all timers. Containers keep running. */
  shutdown(): void {
    this.local.shutdown();
    for (const { manager } of this.#nodes.values()) manager.shutdown();
  }

  /** Whether the image exists. Never builds it. */
  imagePresent(): Promise<boolean> {
    return imagePresent(this.local);
  }

  // Placement and life cycle

  /** The state of the key's computer; `off` for an unknown key. */
  info(key: string): Computer {
    return this.#holder(key).info(key);
  }

  /** Starts the computer or reuses the running one. Throws `ComputerRefusedError` if the run must not start at all. */
  ensure(key: string, options?: EnsureOptions): Promise<Computer> {
    return this.#place(key, options?.machine).ensure(key, options);
  }

  /** Prevents the idle stop until the returned function is called. */
  use(key: string): () => void {
    return holdComputer(this.#holder(key), key);
  }

  /** Pins the computer to this machine until the returned function is called. Null if it is busy on a node. */
  async keepLocal(key: string): Promise<(() => void) | null> {
    const node = this.#assignedNode(key);
    if (node?.manager.inUse(key)) return null;
    // Pin before the stop, so that a run that starts meanwhile does not join the ending container.
    this.#assignments.set(key, LOCAL);
    this.#addPins(key, 1);
    if (node) await stopComputer(node.manager, key).catch(() => {});
    let released = false;
    return () => {
      if (!released) this.#addPins(key, -1);
      released = true;
    };
  }

  async stop(key: string): Promise<void> {
    await stopComputer(this.#holder(key), key);
    this.#assignments.delete(key);
  }

  /** Removes the container and ends a start that is under way. The volumes stay while their person or round exists. */
  async remove(key: string): Promise<void> {
    await removeComputer(this.local, key);
    const onNodes = [...this.#nodes.values()].map(({ manager }) => removeComputer(manager, key));
    await Promise.allSettled(onNodes);
    this.#assignments.delete(key);
  }

  /** Deletes the browser profile with its logins, on all machines that can be reached. */
  resetProfile(key: string): Promise<void> {
    return this.#reset(key, resetComputerProfile);
  }

  /** Empties downloads and desktop, on all machines that can be reached. */
  resetFiles(key: string): Promise<void> {
    return this.#reset(key, resetComputerFiles);
  }

  /** Whether the computer can read its colleagues' work folders. */
  sharesRead(key: string): boolean {
    return sharesRead(this.#holder(key), key);
  }

  /** Whether runs in a new project's folder have to wait, because other runs keep a container without it. */
  lacksFolder(key: string, folder: string): Promise<boolean> {
    return lacksFolder(this.#holder(key), key, folder);
  }

  /** The folder with what the browser has downloaded. */
  downloadsFolder(key: string): string | null {
    return downloadsFolder(this.#holder(key), key);
  }

  // Running commands

  /** The place for a run inside the key's container. */
  execution(key: string, login: Record<string, string>, options?: { forwardedLogin?: boolean }): Execution {
    return computerExecution(this.#holder(key), key, login, options);
  }

  /**
   * Call before a tool reads the files of a run that is under way, and after it has written some for the run. On a
   * node, the run works with copies, which are exchanged now. Returns whether this has worked, and never rejects.
   */
  async syncFiles(key: string): Promise<boolean> {
    const manager = this.#assignedNode(key)?.manager;
    try {
      await manager?.target.sync?.(syncedFolders(manager, key));
      return true;
    } catch (error) {
      console.warn(`[norvd] Dateien des laufenden Auftrags nicht abgeglichen: ${errorText(error)}`);
      return false;
    }
  }

  /** Reads a file as the runs on the key's node see it. Null if it is not a regular file in a synced folder. */
  async readOnNode(key: string, path: string): Promise<Buffer | null> {
    const manager = this.#assignedNode(key)?.manager;
    const folder = manager && rootAbove(path, syncedFolders(manager, key));
    return (folder && (await manager.target.readFile?.(folder, relative(folder, path)))) || null;
  }

  /** Describes an MCP server that the daemon's client starts inside the key's container. */
  stdioTarget(key: string, command: string, args: string[], cwd: string): StdioTarget {
    return stdioTarget(this.#holder(key), key, command, args, cwd);
  }

  /**
   * Runs a command in a fresh container with the logins of Codex and Grok. `cancel` ends the container itself. Rejects
   * if the image cannot be built or pulled.
   */
  oneTime(command: string[]): Promise<RuntimeProcess> {
    return oneTimeProcess(this.local, command);
  }

  /** Like `oneTime`, but on a node. Returns the output, or null if the node is away or has no image yet. */
  async oneTimeOnNode(deviceId: string, command: string[]): Promise<string | null> {
    const manager = this.#nodes.get(deviceId)?.manager;
    return manager && (await imagePresent(manager)) ? await oneTimeOnNode(manager, command) : null;
  }

  /** The place for a helper run: a fresh container for each start, which mounts only this folder. */
  oneTimeExecution(folder: string, login: Record<string, string>): Execution {
    return oneTimeExecution(this.local, folder, login);
  }

  // Screen and browser

  /** Opens the browser if it is closed, and tells whether it answers. */
  browserReady(key: string): Promise<boolean> {
    return browserReady(this.#holder(key), key);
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
    return screenSnapshot(this.#holder(key), key, spot);
  }

  /** A JPEG of the visible browser page. */
  screenshot(key: string): Promise<Buffer | null> {
    return screenshot(this.#holder(key), key);
  }

  // Takeover. The clipboard and window operations work only while a person has control.

  /** Gives control of mouse and keyboard to a person. */
  takeOver(key: string, userId: string | null = null): Computer {
    return takeOverComputer(this.#holder(key), key, userId);
  }

  handBack(key: string): Computer {
    return handBackComputer(this.#holder(key), key);
  }

  /** Waits until the agent has control. */
  waitOnControl(key: string, signal: AbortSignal, ms: number): Promise<ControlWait> {
    return waitOnControl(this.#holder(key), key, signal, ms);
  }

  /** Reads the clipboard, or sets it to `text`. */
  clipboard(key: string, text?: string): Promise<string> {
    return clipboardText(this.#holder(key), key, text);
  }

  paste(key: string, kind: PasteKind, name: string, content: Readable, size: number): Promise<Pasted> {
    return this.#holder(key).paste(key, kind, name, content, size);
  }

  clipboardContent(key: string): Promise<ClipboardContent> {
    return clipboardContent(this.#holder(key), key);
  }

  /** A checksum that changes whenever the clipboard does. */
  clipboardStamp(key: string): Promise<string> {
    return clipboardStamp(this.#holder(key), key);
  }

  /** The class of the active window; empty without one. */
  windowClass(key: string): Promise<string> {
    return windowClass(this.#holder(key), key);
  }

  // Nodes

  /** Adds a node that has connected. Closes an older connection of the same device. */
  signInNode(connection: NodeConnection): void {
    const { deviceId, dataDir, hello } = connection;
    const { base } = this.#options;
    this.#nodes.get(deviceId)?.connection.close();
    const manager: ComputerManager = new ComputerManager(
      {
        ...base,
        target: connection.target(),
        image: hello.image,
        hostGateway: hello.platform === 'linux',
        // A node refuses to start a computer with other folders. Runs in such projects stay on this machine.
        extraFolders: () => (base.extraFolders?.() ?? []).filter((folder) => fitsBindShape(dataDir, folder)),
        ownsKey: (key) => this.#owns(deviceId, key),
        imageBefore: (image) => base.imageBefore?.(image, deviceId) ?? null,
      },
      (event) => this.#forward(entry, event),
    );
    const entry: NodeEntry = { connection, manager };
    this.#nodes.set(deviceId, entry);
    if (hello.docker) void manager.init();

    connection.on('capabilities', () => this.#announceNodes());
    connection.on('docker', (isAvailable) => {
      if (isAvailable) void manager.init();
      this.#announceNodes();
      this.#announceAvailability();
    });
    connection.once('closed', () => this.#signOut(entry));
    this.#announceNodes();
    this.#announceAvailability();
  }

  /** The connection of a device that is signed in as a node. */
  node(deviceId: string): NodeConnection | null {
    return this.#nodes.get(deviceId)?.connection ?? null;
  }

  /** Whether the node still downloads the image, as it does after each update of its program. */
  isPreparing(deviceId: string): boolean {
    return this.#nodes.get(deviceId)?.manager.lacksImage === true;
  }

  nodeList(): NodeInfo[] {
    return this.#connections().map(({ deviceId, hello }) => {
      const { name, platform, version, docker, folders, capabilities } = hello;
      return { deviceId, name, platform, version, docker, folders, capabilities };
    });
  }

  nodeListFor(owns: (deviceId: string) => boolean): NodeInfo[] {
    return this.nodeList().filter(({ deviceId }) => owns(deviceId));
  }

  /** The name of the node on which the key's computer runs; null on this machine. */
  onNode(key: string): string | null {
    return this.#assignedNode(key)?.connection.hello.name ?? null;
  }

  /**
   * The device id of the node on which the key's next run belongs, even if the computer is in use elsewhere. Null if
   * the run can take place anywhere, or the node can't run it now. `machine` is the option of `ensure`.
   */
  neededNode(key: string, machine?: string | null): string | null {
    return this.#neededNode(key, machine)?.connection.deviceId ?? null;
  }

  /** Whether the key's next run belongs on another machine, but the computer stays where it is in use. */
  isHeld(key: string, machine?: string | null): boolean {
    const needed = this.#neededNode(key, machine);
    return needed !== undefined && needed !== this.#nextNode(key, machine);
  }

  /** Whether the key's container lacks changes, such as a new project's folder, only because it is in use. */
  keepsOldContainer(key: string): boolean {
    return this.#holder(key).keepsOldContainer(key);
  }

  /**
   * The node on which the key's next run would take place; null on this machine. `machine` is the option of `ensure`.
   */
  nextNode(key: string, machine?: string | null): Pick<NodeInfo, 'deviceId' | 'name'> | null {
    const connection = this.#nextNode(key, machine)?.connection;
    return connection ? { deviceId: connection.deviceId, name: connection.hello.name } : null;
  }

  /** The name of the node on which the key's next run would take place, if it does not forward model calls. */
  nodeWithoutModelCalls(key: string, machine?: string | null): string | null {
    const hello = this.#nextNode(key, machine)?.connection.hello;
    return hello && !hello.modelCalls ? hello.name : null;
  }

  /** The address at which containers on the key's node reach the daemon; null on this machine. */
  norvUrlFor(key: string): string | null {
    const node = this.#assignedNode(key);
    return node && `http://${CONTAINER_HOST}:${node.connection.hello.mcpPort}`;
  }

  /** The nodes on which a person's own computer can be operated. */
  computerUseDevices(owns: (deviceId: string) => boolean): ComputerUseDevice[] {
    const canOperate = ({ deviceId, hello }: NodeConnection) =>
      hello.capabilities.helper.running && owns(deviceId);
    return this.#connections().filter(canOperate);
  }

  /** The nodes that read a Mac's folders. */
  macFilesNodes(owns: (deviceId: string) => boolean): NodeConnection[] {
    return this.#connections().filter(({ deviceId, hello }) => hello.macFiles && owns(deviceId));
  }

  #connections(): NodeConnection[] {
    return [...this.#nodes.values()].map(({ connection }) => connection).filter(({ closed }) => !closed);
  }

  #signOut(entry: NodeEntry): void {
    const { connection, manager } = entry;
    manager.shutdown();
    if (this.#nodes.get(connection.deviceId) !== entry) return;
    this.#nodes.delete(connection.deviceId);
    for (const [key, deviceId] of this.#assignments) {
      if (deviceId !== connection.deviceId) continue;
      this.#assignments.delete(key);
      this.#lastNodes.set(key, deviceId);
      this.#options.emit({ type: 'computer.updated', computer: this.info(key) });
    }
    this.#announceNodes();
    this.#announceAvailability();
  }

  #announceNodes(): void {
    this.#options.emit({ type: 'nodes.updated', nodes: this.nodeList() });
  }

  #announceAvailability(): void {
    const { hint } = this.local.status();
    this.#options.emit({ type: 'computer.availability', available: this.available, hint });
  }

  /** Passes on an event of a node's manager if it concerns a computer that `status` shows. */
  #forward(node: NodeEntry, event: ServerEvent): void {
    if (event.type === 'computer.availability') return;
    if (event.type === 'computer.updated') {
      this.#assignAdopted(node, event.computer);
      if (!this.#isShown(node, event.computer, this.local.computer)) return;
    }
    this.#options.emit(event);
  }

  /**
   * Assigns a computer to a node on which it kept running while the node or this daemon was away, unless the computer
   * was placed somewhere else meanwhile.
   */
  #assignAdopted(node: NodeEntry, computer: Computer): void {
    const { deviceId } = node.connection;
    const key = infoKey(computer);
    const isAdopted = computer.status === 'running' && !this.#assignments.has(key);
    if (isAdopted && this.#nodes.get(deviceId) === node) this.#assignments.set(key, deviceId);
  }

  /** Whether to show a node's record of a computer. `others` has the keys for which other managers have a record. */
  #isShown(node: NodeEntry, computer: Computer, others: ReadonlyMap<string, unknown>): boolean {
    const key = infoKey(computer);
    return !others.has(key) || this.#assignedNode(key) === node;
  }

  /** Resets the computer on each machine where it may have worked, and rejects if one of them fails. */
  async #reset(key: string, reset: typeof resetComputerProfile): Promise<void> {
    const nodes = [...this.#nodes.values()].filter((node) => this.#canRun(node, key));
    const managers = new Set([this.#holder(key), ...nodes.map(({ manager }) => manager)]);
    // A server may have no Docker because all agents work on people's machines.
    if (this.local.available) managers.add(this.local);
    const results = await Promise.allSettled([...managers].map((manager) => reset(manager, key)));
    for (const result of results) if (result.status === 'rejected') throw result.reason;
  }

  /** Decides where a computer starts, and remembers it. */
  #place(key: string, machine?: string | null): ComputerManager {
    if (this.#pins.has(key) || isOutsideKey(key)) return this.local;
    const node = this.#nextNode(key, machine);
    this.#assignments.set(key, node?.connection.deviceId ?? LOCAL);
    return node?.manager ?? this.local;
  }

  /**
   * The node for the next start; null for this machine. A computer that is running or starting stays where it is, but
   * moves to the machine on which the next run belongs as soon as nothing uses it.
   */
  #nextNode(key: string, machine?: string | null): NodeEntry | null {
    if (this.#pins.has(key) || isOutsideKey(key)) return null;
    const needed = this.#neededNode(key, machine);
    if (needed !== undefined && isIdle(this.#holder(key), key)) return needed;
    const assigned = this.#assignedNode(key);
    const stays = this.#holder(key).info(key).status !== 'off' || assigned?.connection.hello.docker;
    if (stays) return assigned;
    return needed === undefined ? this.#ownNode(key) : needed;
  }

  /** The node on which the next run belongs; null for this machine. Undefined if it can take place anywhere. */
  #neededNode(key: string, machine?: string | null): NodeEntry | null | undefined {
    const location = this.#options.locationOf(key);
    if (location === 'server' || isOutsideKey(key)) return null;
    if (location === 'auto' && machine === ON_SERVER) return null;
    const named = machine ? this.#nodes.get(machine) : null;
    if (named && this.#takesRun(named, key)) return named;
    const own = location === 'mac' || machine === UNKNOWN_MACHINE ? this.#ownNode(key) : null;
    return own ?? undefined;
  }

  /** A connected node of the key's person, if possible the one that has the computer or had it last. */
  #ownNode(key: string): NodeEntry | null {
    const nodes = [...this.#nodes.values()].filter((entry) => this.#takesRun(entry, key));
    const entry = (deviceId?: string) => nodes.find(({ connection }) => connection.deviceId === deviceId);
    return entry(this.#assignments.get(key)) ?? entry(this.#lastNodes.get(key)) ?? nodes[0] ?? null;
  }

  /** Whether the key's next run can start on the node. If it can also start here, it waits for no download there. */
  #takesRun(node: NodeEntry, key: string): boolean {
    const canStartHere = this.local.available && this.#options.locationOf(key) === 'auto';
    return this.#canRun(node, key) && !(canStartHere && node.manager.lacksImage);
  }

  #canRun({ connection }: NodeEntry, key: string): boolean {
    return runsComputers(connection) && this.#owns(connection.deviceId, key);
  }

  #owns(deviceId: string, key: string): boolean {
    return this.#options.owns?.(deviceId, key) === true;
  }

  /** The manager that currently has the key's computer. */
  #holder(key: string): ComputerManager {
    if (this.#pins.has(key) || isOutsideKey(key)) return this.local;
    return this.#assignedNode(key)?.manager ?? this.local;
  }

  /** The key's node, if it is still connected and still belongs to the key's person. */
  #assignedNode(key: string): NodeEntry | null {
    const node = this.#nodes.get(this.#assignments.get(key) ?? LOCAL);
    return node && this.#owns(node.connection.deviceId, key) ? node : null;
  }

  #addPins(key: string, change: number): void {
    const count = (this.#pins.get(key) ?? 0) + change;
    if (count > 0) this.#pins.set(key, count);
    else this.#pins.delete(key);
  }
}

/** Whether neither a run nor a person uses the key's computer. */
function isIdle(manager: ComputerManager, key: string): boolean {
  const { status, control } = manager.info(key);
  return status !== 'starting' && control !== 'human' && !manager.inUse(key);
}
