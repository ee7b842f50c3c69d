import { EventEmitter } from 'node:events';
import { PassThrough, Writable } from 'node:stream';
import { errorText } from '@norv/shared/errors';
import type { TargetProcess } from '#services/computers/manager/docker.ts';
import { syncFailed } from './sync/lines.ts';

/** The functions of a connection that a process needs. */
export interface ProcessLink {
  send(message: { t: string; [field: string]: unknown }, bytes?: Uint8Array): void;
  /** Resolves when more data can be sent without delaying the live views. */
  drained(): Promise<void>;
  syncToNode(folder: string, options: { notice(line: string): void; signal: AbortSignal }): Promise<void>;
  syncFromNode(folder: string, options: { notice(line: string): void }): Promise<void>;
  /** Called when the folders are on the node, right before the command starts. */
  begins(): void;
  /** Called when all folders are back. */
  returned(): void;
}

export interface ProcessStart {
  args: string[];
  env: NodeJS.ProcessEnv;
  /** Folders that are synced to the node before the start, and back to the hub after the end. */
  folders: readonly string[];
}

/**
 * A docker process on a node. `close` is emitted only after the run's files were synced back to the hub. If a sync
 * before the start fails, or the connection is lost during the process, it emits `error` and ends without an exit code.
 */
export class RemoteProcess
  extends EventEmitter<{ error: [Error]; close: [number | null] }>
  implements TargetProcess
{
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly stdin: Writable;
  exitCode: number | null = null;
  readonly #link: ProcessLink;
  readonly #folders: readonly string[];
  readonly #stop = new AbortController();
  #state: 'syncing' | 'running' | 'returning' | 'finished' = 'syncing';
  /** Resolves when input can be sent, or when the process has ended and input is dropped. */
  readonly #started: Promise<void>;
  #markStarted = () => {};

  constructor(link: ProcessLink, { args, env, folders }: ProcessStart) {
    super();
    // An `error` event without a listener would crash the daemon, and some callers listen only to `close`.
    this.on('error', () => {});
    this.#link = link;
    this.#folders = folders;
    this.#started = new Promise((resolve) => {
      this.#markStarted = resolve;
    });
    this.stdin = new Writable({
      write: (chunk: Buffer, _encoding, done) => void this.#input({ t: 'in' }, chunk).then(() => done()),
      final: (done) => void this.#input({ t: 'in-end' }).then(() => done()),
    });
    void this.#start(args, namedVariables(args, env));
  }

  output(stream: 'stdout' | 'stderr', bytes: Buffer): void {
    if (this.#state === 'running') this[stream].write(bytes);
  }

  /** Call when the node reports the end of the process. */
  async ended(code: number | null): Promise<void> {
    if (this.#state !== 'running') return;
    this.#state = 'returning';
    let isComplete = true;
    for (const folder of this.#folders) {
      try {
        await this.#link.syncFromNode(folder, { notice: (line) => this.#notice(line) });
      } catch (error) {
        isComplete = false;
        this.#notice(syncFailed(errorText(error)));
      }
    }
    if (isComplete) this.#link.returned();
    this.#finish(code);
  }

  /**
   * Call when the connection is lost. Has no effect after the end of the process, because the sync back fails by
   * itself.
   */
  connectionLost(error: Error): void {
    if (this.#state === 'syncing' || this.#state === 'running') this.#fail(error);
  }

  /** Sends a signal. A process that has not started yet ends at once. After its end, the sync back continues. */
  kill(signal: NodeJS.Signals = 'SIGTERM'): boolean {
    if (!this.endBeforeStart() && this.#state === 'running') this.#link.send({ t: 'signal', sig: signal });
    return true;
  }

  endBeforeStart(): boolean {
    if (this.#state !== 'syncing') return false;
    this.#finish(null);
    return true;
  }

  async #start(args: string[], env: Record<string, string>): Promise<void> {
    const { signal } = this.#stop;
    try {
      // Wait a moment, so that the caller can add its listeners first.
      await Promise.resolve();
      for (const folder of this.#folders) {
        await this.#link.syncToNode(folder, { signal, notice: (line) => this.#notice(line) });
      }
      if (this.#state === 'syncing') this.#link.begins();
    } catch (error) {
      return this.#fail(error instanceof Error ? error : new Error(String(error)));
    }
    if (this.#state !== 'syncing') return;
    this.#link.send({ t: 'start', args, env });
    this.#state = 'running';
    this.#markStarted();
  }

  /** Sends input after the process has started. Input after its end is dropped. */
  async #input(message: { t: 'in' | 'in-end' }, bytes?: Buffer): Promise<void> {
    await this.#started;
    if (this.#state !== 'running') return;
    this.#link.send(message, bytes);
    await this.#link.drained();
  }

  /** Logs the line as well, because harness adapters show the error output only if a run fails. */
  #notice(line: string): void {
    console.warn(line);
    if (this.#state !== 'finished') this.stderr.write(`${line}\n`);
  }

  #fail(error: Error): void {
    if (this.#state === 'finished') return;
    this.emit('error', error);
    this.#finish(null);
  }

  #finish(code: number | null): void {
    if (this.#state === 'finished') return;
    this.#state = 'finished';
    this.exitCode = code;
    this.#stop.abort();
    this.#markStarted();
    this.stdout.end();
    this.stderr.end();
    setImmediate(() => this.emit('close', code));
  }
}

/** Returns the variables that the arguments name after "-e". No other variable of the daemon is sent to the node. */
function namedVariables(args: readonly string[], env: NodeJS.ProcessEnv): Record<string, string> {
  const variables: Record<string, string> = {};
  for (const [index, name] of args.entries()) {
    const value = args[index - 1] === '-e' ? env[name] : undefined;
    if (value !== undefined) variables[name] = value;
  }
  return variables;
}
