import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import type { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import type { ClipboardContent, Pasted, PasteKind } from '@norv/server/services/computers/control/types';
import type { Computer } from '@norv/shared/records/computer';
import type { NodeInfo } from '@norv/shared/records/devices';
import type { Execution, RuntimeProcess } from '../../server/src/runtime/adapter.ts';
import { hostSecretFile, withSecretPath } from '../../server/src/runtime/secret-file.ts';
import type { ComputerUseDevice } from '../../server/src/services/computer-use/device.ts';
import { ComputerRefusedError } from '../../server/src/services/computers/errors.ts';
import type { Computers } from '../../server/src/services/computers/index.ts';
import { isOutsideKey, keyAgent, keyUser } from '../../server/src/services/computers/keys.ts';
import type { MacFolderProbe } from '../../server/src/services/computers/mac-folders.ts';
import type { EnsureOptions, StdioTarget } from '../../server/src/services/computers/manager/types.ts';
import type { NodeConnection } from '../../server/src/services/node/hub/connection.ts';
import { ON_SERVER } from '../../server/src/services/node/last-machines.ts';

/**
 * Computers without Docker. Commands start on this machine, and report "container" as their place. A test can delay
 * or refuse a start, and can hand a computer over to a person.
 */
export class FakeComputers implements Computers {
  available = true;
  ready = Promise.resolve();
  hint: string | null = null;
  /** Every call that changes something, as "<what> <key>". */
  readonly log: string[] = [];
  /** The error with which `ensure` fails. Null lets computers start. */
  failure: Error | null = null;
  /** The name of the node on which a computer runs, by the computer's key. */
  readonly onNodes = new Map<string, string>();
  /** Whether the nodes are of a version that does not forward model calls. */
  hasOldNodes = false;
  /** The files that runs on nodes see, by path. */
  readonly nodeFiles = new Map<string, Buffer>();
  readonly nodes: (NodeConnection & { computerUse?: ComputerUseDevice })[] = [];
  /** The result of a container's check whether it can read a folder. */
  probe: MacFolderProbe | null = { readable: true };
  browser = true;
  /**
   * Whether the computers have a real image. Without one, the daemon doesn't check the command lines of Codex and
   * Grok, and both count as ready.
   */
  image = false;
  /** The port and the secret of every computer's live view. */
  port: number | null = null;
  secret: string | null = 'vnc-secret';
  /** The class of the window in front, on every computer. */
  window = 'Chromium';
  /** Called with the new state of a computer, as the daemon's event reports it. */
  onChange: (computer: Computer) => void = () => {};
  /** The result of every snapshot and screenshot. */
  picture: Buffer | null = null;

  readonly #computers = new Map<string, Computer>();
  readonly #uses = new Map<string, number>();
  readonly #clipboards = new Map<string, { content: ClipboardContent; stamp: number }>();
  readonly #handBacks = new Set<() => void>();
  #starting: Promise<void> | null = null;

  /** From now on every start waits until the returned function is called. */
  hold(): () => void {
    let open = () => {};
    this.#starting = new Promise((resolve) => {
      open = resolve;
    });
    return () => {
      this.#starting = null;
      open();
    };
  }

  refuse(reason: string): void {
    this.failure = new ComputerRefusedError(reason);
  }

  /** How many runs hold the computer, pins included: 0 lets it stop when it is idle. */
  inUse(key: string): number {
    return this.#uses.get(key) ?? 0;
  }

  takeOver(key: string, userId: string | null = null): Computer {
    return this.#set(key, { control: 'human', controlledBy: userId });
  }

  handBack(key: string): Computer {
    const computer = this.#set(key, { control: 'agent', controlledBy: null });
    for (const wake of this.#handBacks) wake();
    return computer;
  }

  status() {
    return { available: this.available, hint: this.hint, list: [...this.#computers.values()] };
  }

  info(key: string): Computer {
    return (
      this.#computers.get(key) ?? {
        agentId: keyAgent(key),
        userId: keyUser(key),
        status: 'off',
        control: 'agent',
        hint: null,
        since: null,
      }
    );
  }

  async imagePresent(): Promise<boolean> {
    return this.image;
  }

  async init(): Promise<void> {}

  shutdown(): void {}

  async ensure(key: string, { machine }: EnsureOptions = {}): Promise<Computer> {
    this.log.push(`ensure ${key}`);
    await this.#starting;
    if (this.failure) throw this.failure;
    const node = this.nextNode(key, machine);
    if (node) this.onNodes.set(key, node.name);
    else this.onNodes.delete(key);
    return this.#set(key, { status: 'running', since: new Date().toISOString() });
  }

  use(key: string): () => void {
    return this.#hold(key, 'use', 'free');
  }

  async keepLocal(key: string): Promise<(() => void) | null> {
    return this.onNodes.has(key) ? null : this.#hold(key, 'pin', 'unpin');
  }

  async stop(key: string): Promise<void> {
    this.log.push(`stop ${key}`);
    this.#set(key, { status: 'off', since: null });
  }

  async remove(key: string): Promise<void> {
    this.log.push(`remove ${key}`);
    this.#computers.delete(key);
  }

  async resetProfile(key: string): Promise<void> {
    this.log.push(`resetProfile ${key}`);
  }

  async resetFiles(key: string): Promise<void> {
    this.log.push(`resetFiles ${key}`);
  }

  execution(_key: string, login: Record<string, string>): Execution {
    return localContainer(login);
  }

  oneTimeExecution(_folder: string, login: Record<string, string>): Execution {
    return localContainer(login);
  }

  async oneTime([bin = 'true', ...args]: string[]): Promise<RuntimeProcess> {
    return localContainer({}).start(bin, args, { cwd: process.cwd(), env: {} });
  }

  stdioTarget(_key: string, command: string, args: string[]): StdioTarget {
    return { transport: 'stdio', command, args, env: {} };
  }

  sharesRead(key: string): boolean {
    return !isOutsideKey(key) && !this.onNodes.has(key);
  }

  async lacksFolder(): Promise<boolean> {
    return this.hasOldFolders;
  }

  keepsOldContainer(): boolean {
    return this.hasOldFolders;
  }

  downloadsFolder(key: string): string {
    return `/work/${key}/Downloads`;
  }

  async snapshot(): Promise<Buffer | null> {
    return this.picture;
  }

  async screenshot(): Promise<Buffer | null> {
    return this.picture;
  }

  onNode(key: string): string | null {
    return this.onNodes.get(key) ?? null;
  }

  nextNode(key: string, machine?: string | null): Pick<NodeInfo, 'deviceId' | 'name'> | null {
    if (machine === ON_SERVER) return null;
    const id = this.inUse(key) > 0 ? null : this.neededNode(key, machine);
    const needed = this.nodes.find(({ deviceId }) => deviceId === id);
    const name = needed?.hello.name ?? this.onNode(key);
    const node = this.nodes.find(({ hello }) => hello?.name === name);
    return name === null ? null : { deviceId: node?.deviceId ?? name, name };
  }

  /** The output of one-time commands on nodes. */
  nodeOutput: string | null = null;

  async oneTimeOnNode(): Promise<string | null> {
    return this.nodeOutput;
  }

  async syncFiles(key: string): Promise<boolean> {
    if (this.onNodes.has(key)) this.log.push(`sync ${key}`);
    return true;
  }

  async readOnNode(_key: string, path: string): Promise<Buffer | null> {
    return this.nodeFiles.get(path) ?? null;
  }

  /** Where the agents work, according to their settings. */
  location: 'auto' | 'mac' = 'auto';

  neededNode(_key: string, machine?: string | null): string | null {
    const named = this.nodes.find(({ deviceId }) => deviceId === machine);
    return (named ?? (this.location === 'mac' ? this.nodes[0] : undefined))?.deviceId ?? null;
  }

  isHeld(key: string, machine?: string | null): boolean {
    const needed = this.neededNode(key, machine);
    return needed !== null && this.nextNode(key, machine)?.deviceId !== needed;
  }

  /** Whether other runs keep a container that lacks new folders. */
  hasOldFolders = false;

  /** Whether this machine has Docker. Without it, computers run only on nodes. */
  hasLocalDocker = true;

  get local() {
    return {
      available: this.available && this.hasLocalDocker,
      probeReadable: async () => this.probe,
    };
  }

  nodeWithoutModelCalls(key: string): string | null {
    return this.hasOldNodes ? this.onNode(key) : null;
  }

  norvUrlFor(key: string): string | null {
    return this.onNodes.has(key) ? 'http://host.docker.internal:4318' : null;
  }

  async browserReady(key: string): Promise<boolean> {
    return this.cdpUrl(key) !== null;
  }

  cdpUrl(key: string): string | null {
    return this.browser && this.info(key).status === 'running' ? 'http://127.0.0.1:9223' : null;
  }

  cdpHeaders(): Record<string, string> {
    return {};
  }

  async waitOnControl(key: string, signal: AbortSignal, ms: number): Promise<'ok' | 'timeout' | 'aborted'> {
    if (signal.aborted) return 'aborted';
    if (this.info(key).control === 'agent') return 'ok';
    return new Promise((resolve) => {
      const end = (result: 'ok' | 'timeout' | 'aborted') => {
        clearTimeout(timer);
        signal.removeEventListener('abort', abort);
        this.#handBacks.delete(back);
        resolve(result);
      };
      const back = () => this.info(key).control === 'agent' && end('ok');
      const abort = () => end('aborted');
      const timer = setTimeout(end, ms, 'timeout');
      signal.addEventListener('abort', abort);
      this.#handBacks.add(back);
    });
  }

  vncPort(): number | null {
    return this.port;
  }

  vncSecret(): string | null {
    return this.port === null ? null : this.secret;
  }

  async paste(key: string, kind: PasteKind, name: string, content: Readable): Promise<Pasted> {
    const data = await buffer(content);
    this.log.push(`paste ${key} ${kind} ${name} ${data.length}`);
    if (kind === 'text') this.#copy(key, { kind: 'text', text: data.toString() });
    if (kind === 'image') this.#copy(key, { kind: 'image', type: 'image/png', b64: data.toString('base64') });
    const path = kind === 'file' ? `/home/norv/Downloads/Eingefügt/${name}` : null;
    if (path) this.#copy(key, { kind: 'text', text: path });
    return { windowClass: this.window, path };
  }

  async clipboard(key: string, text?: string): Promise<string> {
    if (text !== undefined) this.copy(key, text);
    const content = await this.clipboardContent(key);
    return content.kind === 'text' ? content.text : '';
  }

  /** Copies a text to the clipboard, as a person at the computer does. */
  copy(key: string, text: string): void {
    this.#copy(key, text ? { kind: 'text', text } : { kind: 'empty' });
  }

  async clipboardContent(key: string): Promise<ClipboardContent> {
    return this.#clipboards.get(key)?.content ?? { kind: 'empty' };
  }

  async clipboardStamp(key: string): Promise<string> {
    return String(this.#clipboards.get(key)?.stamp ?? 0);
  }

  async windowClass(): Promise<string> {
    return this.window;
  }

  signInNode(node: NodeConnection): void {
    this.nodes.push(node);
  }

  node(deviceId: string): NodeConnection | null {
    return this.nodes.find((node) => node.deviceId === deviceId) ?? null;
  }

  /** Whether the nodes still download the image. */
  isPreparing(): boolean {
    return false;
  }

  nodeList(): NodeInfo[] {
    return [];
  }

  nodeListFor(): NodeInfo[] {
    return [];
  }

  computerUseDevices(owns: (deviceId: string) => boolean): ComputerUseDevice[] {
    return this.nodes.flatMap(({ deviceId, computerUse }) =>
      computerUse && owns(deviceId) ? computerUse : [],
    );
  }

  macFilesNodes(owns: (deviceId: string) => boolean): NodeConnection[] {
    return this.nodes.filter((node) => owns(node.deviceId));
  }

  #set(key: string, change: Partial<Computer>): Computer {
    const computer = { ...this.info(key), ...change };
    this.#computers.set(key, computer);
    this.onChange(computer);
    return computer;
  }

  #copy(key: string, content: ClipboardContent): void {
    const stamp = (this.#clipboards.get(key)?.stamp ?? 0) + 1;
    this.#clipboards.set(key, { content, stamp });
  }

  #hold(key: string, begin: string, end: string): () => void {
    this.log.push(`${begin} ${key}`);
    this.#uses.set(key, this.inUse(key) + 1);
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      this.log.push(`${end} ${key}`);
      this.#uses.set(key, this.inUse(key) - 1);
    };
  }
}

/** Starts on this machine what a container would run. */
export function localContainer(login: Record<string, string> = {}): Execution {
  return {
    location: 'container',
    start(bin, args, { cwd, env, secretFile }) {
      mkdirSync(cwd, { recursive: true });
      const secret = secretFile === undefined ? null : hostSecretFile(secretFile);
      const child = spawn(bin, withSecretPath(args, secret?.path ?? null), {
        cwd,
        env: { ...process.env, ...login, ...env },
        stdio: ['pipe', 'pipe', 'pipe'],
      });
      for (const event of ['close', 'error']) child.once(event, () => secret?.remove());
      // Ignore errors of the input. A caller notices the end of the process by its exit.
      child.stdin.on('error', () => {});
      return Object.assign(child, {
        cancel() {
          child.kill('SIGINT');
          setTimeout(() => child.exitCode === null && child.kill('SIGKILL'), 3000).unref();
        },
      });
    },
  };
}
