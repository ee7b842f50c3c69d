import { randomBytes } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { normalizeCapabilities } from '@norv/shared/computer-use/capabilities';
import { errorText, UNKNOWN_OUTCOME } from '@norv/shared/errors';
import { type Fields, textOf } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import type { RawData, WebSocket } from 'ws';
import { withTimeout } from '#base/async/with-timeout.ts';
import { endSilentSocket } from '#base/end-silent-socket.ts';
import {
  type ComputerUseDevice,
  callUnlessStopped,
  failedAnswer,
  type HelperAnswer,
  safeHelperAnswer,
} from '#services/computer-use/device.ts';
import type { HelperCommand } from '#services/computer-use/helper/protocol.ts';
import type { DockerTarget } from '#services/computers/manager/docker.ts';
import { type Manifest, readManifest } from '../folders/index.ts';
import { answeredRequest, decodeFrame, encodeFrame, type FrameLimits, SHORT_FRAME } from '../frames.ts';
import {
  type HttpAnswer,
  type NodeHello,
  REQUEST_MS,
  type RequestType,
  readNodeMessage,
  TRANSFER_MS,
} from '../messages.ts';
import type {
  Checkout,
  DeviceManifest,
  FastForward,
  FolderInfo,
  FolderList,
  FolderRequests,
  WriteEntry,
  WriteResult,
} from '../project-folders/types.ts';
import { drained, isBusy, PING_MS, SILENCE_MS } from '../socket.ts';
import * as answers from './answers.ts';
import type { RelayedCall } from './relay.ts';
import { RemoteProcess } from './remote-process.ts';
import type { Conflict, LargeFiles } from './run-files.ts';
import {
  readOnNode,
  type SyncLink,
  type SyncOptions,
  syncDuringRun,
  syncFromNode,
  syncToNode,
} from './sync/index.ts';
import { Tunnels } from './tunnels.ts';

/** How much longer the hub waits for an answer than the time limit that the node got. */
const ANSWER_MS = 5_000;
/** More than a machine that only answers pings sends in `TRANSFER_MS`. */
const FLOWING_BYTES = 1024 * 1024;
/** The limits of the answers to `LONG_ANSWERS`. Lists of large folders are far smaller. */
const LONG_FRAME: FrameLimits = { bytes: 64 * 1024 * 1024, parts: 3_000_000 };
/** The requests whose answers are lists of files, or contain a picture as text. */
const LONG_ANSWERS: ReadonlySet<RequestType> = new Set<RequestType>([
  'manifest',
  'unpack',
  'mirror-manifest',
  'mirror-write',
  'git-manifest',
  'helper-call',
]);
/** The most calls that a node can make at once. Many of them may wait for a person's decision on a card. */
const CALLS_MAX = 256;
const ERROR_MAX = 4_000;
/** The words with which programs on a machine say that its disk is full. */
const DISK_FULL = /no space left on device|disk quota exceeded/i;

/** A laptop whose line comes and goes, or that wakes for a moment at night, must not start work each time. */
export const SETTLED_MS = 30_000;

const LOST = 'Mac-Verbindung getrennt';
const NOT_CONNECTED = 'Mac nicht verbunden';
const UNREADABLE = 'Die Antwort vom Mac ist unlesbar oder zu groß';

/**
 * Remembers which runs have files on the node, and reports files that were changed on both sides, are too large to
 * travel or delay a run.
 */
export interface RunFiles {
  begins(runId: string, folders: readonly string[]): void;
  returned(runId: string): void;
  /** Whether runs may have changed something in the folder that has not come back yet. */
  areLeft(folder: string): boolean;
  inConflict(conflict: Conflict): void;
  tooLarge(files: LargeFiles): void;
  /** Called before files are sent to the node, with their total size in bytes. */
  sending(runId: string | undefined, bytes: number): void;
}

export interface NodeConnectionOptions {
  /** The id of the paired device, or "local" for a node that connected over this machine's loopback interface. */
  deviceId: string;
  hello: NodeHello;
  dataDir: string;
  /** Identifies this installation, so that the node keeps its files apart from those of other servers. */
  serverId?: string;
  /** Returns how many bytes were received from the node. */
  bytesRead(): number;
  /** Whether only people may change the file with this absolute path, such as a project's briefing. */
  isProtected(path: string): boolean;
  runFiles?: RunFiles;
  /**
   * Forwards a container's call to the daemon's endpoint and passes the answer to `answer`. Stops when the signal is
   * aborted. Never rejects.
   */
  relay(call: RelayedCall, signal: AbortSignal, answer: (answer: Omit<HttpAnswer, 'id'>) => void): unknown;
}

export interface NodeAnswer {
  fields: Fields;
  bytes?: Buffer;
}

/** A request that the node refused, with the node's error code if it sent one. */
class NodeError extends Error {
  readonly code?: string;

  constructor(message: string, code?: string) {
    super(message);
    if (code !== undefined) this.code = code;
  }
}

interface PendingRequest {
  type: RequestType;
  resolve(answer: NodeAnswer): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

interface NodeEvents {
  docker: [available: boolean];
  capabilities: [];
  'folder-changed': [path: string, isOngoing?: boolean];
  closed: [];
}

/**
 * The connection to a person's machine that works as a node. The daemon uses it as a Docker host (`target`), as a
 * computer that agents operate, and as the location of project folders. All answers are checked and limited here.
 *
 * A request rejects with the node's message, at its time limit, or when the connection is lost. A node that reconnects
 * gets a new object.
 */
export class NodeConnection
  extends EventEmitter<NodeEvents>
  implements ComputerUseDevice, FolderRequests, SyncLink
{
  readonly deviceId: string;
  /** The node's description of itself. `docker` and `capabilities` are kept up to date. */
  readonly hello: NodeHello;
  readonly dataDir: string;
  /** True while the files that earlier runs have left on the machine are being fetched. */
  isFetching = false;
  readonly #since = Date.now();
  readonly #socket: WebSocket;
  readonly #options: NodeConnectionOptions;
  readonly #pending = new Map<string, PendingRequest>();
  readonly #processes = new Map<string, RemoteProcess>();
  /** The runs that work over this connection, or are bringing their files back. */
  readonly #runs = new Set<string>();
  readonly #tunnels: Tunnels;
  /** The forwarded calls that have no complete answer yet. */
  readonly #calls = new Map<string, AbortController>();
  readonly #gone = new AbortController();
  readonly #stopPings: () => void;

  constructor(socket: WebSocket, options: NodeConnectionOptions) {
    super();
    this.setMaxListeners(0);
    this.#socket = socket;
    this.#options = options;
    this.deviceId = options.deviceId;
    this.hello = options.hello;
    this.dataDir = options.dataDir;
    this.#tunnels = new Tunnels({
      send: (message, bytes) => this.#send(message, bytes),
      isBusy: () => isBusy(socket),
      drained: () => drained(socket),
    });
    socket.on('message', (data) => {
      try {
        this.#receive(data);
      } catch (error) {
        // Catch everything, because neither a message nor a failing listener may crash the daemon.
        console.warn(`[norvd] Nachricht von ${this.hello.name} nicht verarbeitet: ${errorText(error)}`);
      }
    });
    socket.on('close', () => this.close());
    socket.on('error', () => this.close());
    this.#stopPings = endSilentSocket(socket, options.bytesRead, {
      pingMs: PING_MS,
      silenceMs: SILENCE_MS,
      onSilent: () => this.close(),
    });
    this.#send({ t: 'welcome', dataDir: options.dataDir, server: options.serverId });
  }

  isProtected(path: string): boolean {
    return this.#options.isProtected(path);
  }

  get closed(): boolean {
    return this.#gone.signal.aborted;
  }

  get isWorking(): boolean {
    return this.#runs.size > 0;
  }

  hasLeftFiles(folder: string): boolean {
    return this.#options.runFiles?.areLeft(folder) ?? false;
  }

  /**
   * Whether the machine has been there for long enough to start work that has waited for it, and has handed out the files
   * of earlier runs. Their agents have to read first which of these files were changed on both sides.
   */
  get isSettled(): boolean {
    if (this.closed || this.isFetching) return false;
    // The clock may have been set back since.
    return Math.abs(Date.now() - this.#since) >= SETTLED_MS;
  }

  /**
   * Closes the connection and ends everything that uses it. Can be called repeatedly. The node gets the code and the
   * reason, if there are any.
   */
  close(code?: number, reason?: string): void {
    if (this.closed) return;
    this.#gone.abort();
    this.#stopPings();
    const lost = new Error(LOST);
    for (const id of [...this.#pending.keys()]) this.#settle(id)?.reject(lost);
    for (const process of this.#processes.values()) process.connectionLost(lost);
    this.#tunnels.close();
    try {
      this.#socket.close(code, reason);
      // A sleeping machine never confirms the close, so terminate the connection after a while.
      setTimeout(() => this.#socket.terminate(), ANSWER_MS).unref();
    } catch {
      // The socket was closed already.
    }
    this.emit('closed');
  }

  /**
   * Calls back once the connection has ended, unless the machine has sent anything since this call. A sleeping machine
   * counts as connected for a while, but no run goes on there.
   */
  ifAsleep(callback: () => void): void {
    if (this.closed) {
      callback();
      return;
    }
    const { bytesRead } = this.#options;
    const before = bytesRead();
    // A machine that is awake answers at once.
    this.#socket.ping();
    this.once('closed', () => {
      if (bytesRead() === before) callback();
    });
  }

  /**
   * Whether the machine answers. For a sleeping one, which counts as connected for a while, this resolves only once the
   * connection has ended.
   */
  isAwake(): Promise<boolean> {
    if (this.closed) return Promise.resolve(false);
    return new Promise((resolve) => {
      this.#socket.once('pong', () => resolve(true));
      this.once('closed', () => resolve(false));
      this.#socket.ping();
    });
  }

  /** Whether the machine answers within this time, or is still sending a large file, behind which its answer waits. */
  async answersWithin(ms: number): Promise<boolean> {
    const { bytesRead } = this.#options;
    const before = bytesRead();
    return (await withTimeout(ms, this.isAwake())) ?? bytesRead() > before;
  }

  request(
    message: { t: RequestType; [field: string]: unknown },
    { bytes, timeoutMs = REQUEST_MS[message.t] }: { bytes?: Uint8Array; timeoutMs?: number } = {},
  ): Promise<NodeAnswer> {
    if (this.closed) return Promise.reject(new Error(NOT_CONNECTED));
    const { bytesRead } = this.#options;
    return new Promise((resolve, reject) => {
      const id = newId();
      const startTimer = (): NodeJS.Timeout => {
        const before = bytesRead();
        const wasSending = isBusy(this.#socket);
        return setTimeout(() => {
          const request = this.#pending.get(id);
          const hasFlowed = wasSending || bytesRead() - before > FLOWING_BYTES;
          if (request && hasFlowed && timeoutMs === TRANSFER_MS) request.timer = startTimer();
          else this.#settle(id)?.reject(new Error(`Mac antwortet nicht (${message.t})`));
        }, timeoutMs);
      };
      this.#send({ ...message, id }, bytes);
      this.#pending.set(id, { type: message.t, resolve, reject, timer: startTimer() });
    });
  }

  // Docker

  /** Returns the node's Docker for a computer manager. */
  target(): DockerTarget {
    return {
      local: false,
      exec: async (args, timeout) => {
        const { fields } = await this.request(
          { t: 'docker', args, timeout },
          { timeoutMs: timeout + ANSWER_MS },
        );
        return textOf(fields.out);
      },
      start: (args, env, { folder: folders = [], runId } = {}) =>
        this.#startProcess(args, env, folders, runId),
      hostPort: (port) => this.#tunnels.localPort(port),
      sync: async (folders) => {
        for (const folder of folders) {
          const notice = (line: string) => console.warn(line);
          await syncDuringRun(this, folder, { notice, ...this.reports({ folder, isEarlier: true }) });
        }
      },
      readFile: (folder, name) => readOnNode(this, folder, name),
    };
  }

  // A person's own computer

  helperCall(tool: string, args: Fields, signal?: AbortSignal, timeoutMs = 60_000): Promise<HelperAnswer> {
    return callUnlessStopped(signal, async () => {
      if (this.closed) return failedAnswer(NOT_CONNECTED);
      try {
        const message = { t: 'helper-call', tool, args, timeout: timeoutMs } as const;
        const { fields } = await this.request(message, { timeoutMs: timeoutMs + ANSWER_MS });
        return safeHelperAnswer(fields);
      } catch (error) {
        return failedAnswer(`${errorText(error)}. ${UNKNOWN_OUTCOME}`);
      }
    });
  }

  async helperControl(action: HelperCommand, { run }: { run?: string } = {}): Promise<boolean> {
    const message = { t: 'helper-control', action, ...(run !== undefined && { run }) } as const;
    const answer = await this.request(message).catch(() => null);
    return answer?.fields.done === true;
  }

  /** Lists a Mac's folder or fetches one file. Rejects with a text for the agent if the Mac refuses. */
  async macFiles(
    request: { op: 'list' | 'fetch'; folder: string; path?: string },
    timeoutMs?: number,
  ): Promise<answers.MacFilesAnswer> {
    const { fields, bytes } = await this.request({ t: 'mac-files', ...request }, { timeoutMs });
    const answer = answers.macFilesFrom(fields, bytes);
    if (!answer) throw new Error('unerwartete Antwort vom Mac.');
    return answer;
  }

  // Project folders

  async folderInfo(path: string): Promise<FolderInfo> {
    return answers.folderInfoFrom((await this.request({ t: 'folder-info', path })).fields.info);
  }

  async folderList(path: string | null): Promise<FolderList> {
    return answers.folderListFrom((await this.request({ t: 'folder-list', path })).fields.list);
  }

  async mirrorManifest(path: string): Promise<Omit<DeviceManifest, 'path'>> {
    return answers.mirrorManifestFrom((await this.request({ t: 'mirror-manifest', path })).fields);
  }

  mirrorPack(path: string, files: readonly string[]): Promise<Buffer> {
    return this.#archive({ t: 'mirror-pack', path, files });
  }

  async mirrorWrite(path: string, entries: readonly WriteEntry[]): Promise<WriteResult> {
    return answers.writeResultFrom((await this.request({ t: 'mirror-write', path, entries })).fields);
  }

  async gitManifest(path: string): Promise<Manifest> {
    const { fields } = await this.request({ t: 'git-manifest', path });
    return readManifest(fields.manifest) ?? Object.create(null);
  }

  gitPack(path: string, files: readonly string[]): Promise<Buffer> {
    return this.#archive({ t: 'git-pack', path, files });
  }

  async gitFastForward(path: string): Promise<FastForward> {
    return answers.fastForwardFrom((await this.request({ t: 'git-ff', path })).fields);
  }

  async gitCheckout(path: string, branch: string): Promise<Checkout> {
    return answers.checkoutFrom((await this.request({ t: 'git-checkout', path, branch })).fields);
  }

  async watch(folders: readonly string[]): Promise<void> {
    await this.request({ t: 'watch', folders }).catch(() => {});
  }

  async #archive(message: { t: 'mirror-pack' | 'git-pack'; path: string; files: readonly string[] }) {
    return (await this.request(message)).bytes ?? Buffer.alloc(0);
  }

  /** Whether this run works over this connection, or is bringing its files back. */
  hasRun(runId: string): boolean {
    return this.#runs.has(runId);
  }

  /** The calls with which a sync of this folder reports what people have to know of a run's files. */
  reports(
    { folder, isEarlier }: Pick<Conflict, 'folder' | 'isEarlier'>,
    runId?: string,
  ): Pick<SyncOptions, 'onConflict' | 'onTooLarge' | 'onSending'> {
    const { runFiles } = this.#options;
    return {
      onConflict: (copies) => runFiles?.inConflict({ runId, isEarlier, folder, copies }),
      onTooLarge: (names, side) => runFiles?.tooLarge({ runId, folder, names, side }),
      onSending: (bytes) => runFiles?.sending(runId, bytes),
    };
  }

  #startProcess(
    args: string[],
    env: NodeJS.ProcessEnv,
    folders: readonly string[],
    runId: string | undefined,
  ): RemoteProcess {
    const id = newId();
    const { runFiles } = this.#options;
    const link = {
      send: (message: { t: string }, bytes?: Uint8Array) => this.#send({ ...message, id }, bytes),
      drained: () => drained(this.#socket),
      syncToNode: (folder: string, options: SyncOptions) =>
        syncToNode(this, folder, { ...options, ...this.reports({ folder, isEarlier: true }, runId) }),
      syncFromNode: (folder: string, options: SyncOptions) =>
        syncFromNode(this, folder, { ...options, ...this.reports({ folder, isEarlier: false }, runId) }),
      begins: () => {
        if (runId === undefined || folders.length === 0) return;
        this.#runs.add(runId);
        runFiles?.begins(runId, folders);
      },
      returned: () => {
        if (runId !== undefined) runFiles?.returned(runId);
      },
    };
    const process = new RemoteProcess(link, { args, env, folders });
    this.#processes.set(id, process);
    process.on('close', () => {
      this.#processes.delete(id);
      if (runId !== undefined) this.#runs.delete(runId);
    });
    // Report the error later, because the caller has not added its listeners yet.
    if (this.closed) queueMicrotask(() => process.connectionLost(new Error(NOT_CONNECTED)));
    return process;
  }

  #receive(data: RawData): void {
    const received = asBuffer(data);
    const answeredId = answeredRequest(received);
    const asked = answeredId === null ? undefined : this.#pending.get(answeredId)?.type;
    const frame = decodeFrame(received, asked && LONG_ANSWERS.has(asked) ? LONG_FRAME : SHORT_FRAME);
    // The request would otherwise wait until its time limit.
    if (!frame && answeredId !== null) this.#settle(answeredId)?.reject(new Error(UNREADABLE));
    const message = frame && readNodeMessage(frame);
    if (!message || this.closed) return;
    switch (message.t) {
      case 'response':
        this.#answered(message.id, message);
        break;
      case 'out':
        this.#processes.get(message.id)?.output(message.stream, message.bytes);
        break;
      case 'end':
        void this.#processes.get(message.id)?.ended(message.code);
        break;
      case 'tcp-data':
        this.#tunnels.data(message.id, message.bytes);
        break;
      case 'tcp-close':
        this.#tunnels.closed(message.id);
        break;
      case 'status':
        if (message.docker === this.hello.docker) break;
        this.hello.docker = message.docker;
        this.emit('docker', message.docker);
        break;
      case 'capabilities':
        this.hello.capabilities = normalizeCapabilities(message.capabilities, this.hello.platform);
        this.emit('capabilities');
        break;
      case 'folder-changed':
        this.emit('folder-changed', message.path, message.ongoing);
        break;
      case 'http':
        this.#relay(message);
        break;
      case 'http-close':
        this.#calls.get(message.id)?.abort();
    }
  }

  #relay(call: RelayedCall): void {
    const { id } = call;
    if (this.#calls.size >= CALLS_MAX || this.#calls.has(id)) {
      this.#send({ t: 'http-response', id, status: 503, headers: {} }, Buffer.alloc(0));
      return;
    }
    const closed = new AbortController();
    this.#calls.set(id, closed);
    const signal = AbortSignal.any([this.#gone.signal, closed.signal]);
    this.#options.relay(call, signal, ({ bytes, ...answer }) => {
      if (answer.t === 'http-response') this.#calls.delete(id);
      this.#send({ ...answer, id }, bytes);
    });
  }

  #answered(id: string, { fields, bytes }: NodeAnswer): void {
    const request = this.#settle(id);
    if (!request) return;
    const { ok, error, code } = fields;
    // A refused checkout is a normal answer with a reason instead of an error.
    const isRefusal =
      request.type === 'git-checkout' && error === undefined && typeof fields.reason === 'string';
    if (ok === true || isRefusal) {
      request.resolve({ fields, ...(bytes && { bytes }) });
      return;
    }
    const given = typeof error === 'string' && error !== '' ? cut(error, ERROR_MAX) : 'Fehler auf dem Mac';
    const text = DISK_FULL.test(given) ? `Auf ${this.hello.name} ist kein Platz mehr.` : given;
    request.reject(new NodeError(text, typeof code === 'string' ? cut(code, 100) : undefined));
  }

  /** Removes a request from the pending ones. Returns undefined if it was answered already or has timed out. */
  #settle(id: string): PendingRequest | undefined {
    const request = this.#pending.get(id);
    this.#pending.delete(id);
    clearTimeout(request?.timer);
    return request;
  }

  #send(message: { t: string; [field: string]: unknown }, bytes?: Uint8Array): void {
    if (this.#socket.readyState !== this.#socket.OPEN) return;
    this.#socket.send(encodeFrame(message, bytes), { binary: false }, () => {});
  }
}

function newId(): string {
  return randomBytes(8).toString('hex');
}

function asBuffer(data: RawData): Buffer {
  if (Array.isArray(data)) return Buffer.concat(data);
  return Buffer.isBuffer(data) ? data : Buffer.from(data);
}
