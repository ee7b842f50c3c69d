import { EventEmitter } from 'node:events';
import { PassThrough, Writable } from 'node:stream';
import { errorText } from '@norv/shared/errors';
import type { TargetProcess } from '#services/computers/manager/docker.ts';
import { syncFailed } from './sync/lines.ts';

/** The part of a connection that one process uses. */
export interface ProcessLink {
  send(message: { t: string; [field: string]: unknown }, bytes?: Uint8Array): void;
  /** Resolves once the connection takes more data without delaying the live views. */
  drained(): Promise<void>;
  syncToNode(folder: string, options: { notice(line: string): void; signal: AbortSignal }): Promise<void>;
  syncFromNode(folder: string, options: { notice(line: string): void }): Promise<void>;
}

export interface ProcessStart {
  args: string[];
  env: NodeJS.ProcessEnv;
  /** Synced to the node before the start, and back after the end. */
  folders: readonly string[];
}

/**
 * A docker client on a node. The process ends for its caller only once the run's files are back on the hub. Ends with an
 * "error" and no exit code if a sync before the start fails, or if the connection is lost before the node reports the end.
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
  /** Resolves when input may go out: after the start, or once it is of no use any more. */
  readonly #started: Promise<void>;
  #markStarted = () => {};

  constructor(link: ProcessLink, { args, env, folders }: ProcessStart) {
    super();
    // Callers that only wait for "close" must not end the daemon.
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

  /** The node reports that the process is over. */
  async ended(code: number | null): Promise<void> {
    if (this.#state !== 'running') return;
    this.#state = 'returning';
    for (const folder of this.#folders) {
      try {
        await this.#link.syncFromNode(folder, { notice: (line) => this.#notice(line) });
      } catch (error) {
        this.#notice(syncFailed(errorText(error)));
      }
    }
    this.#finish(code);
  }

  /** Does nothing after the end: the way back notices the loss by itself. */
  connectionLost(error: Error): void {
    if (this.#state === 'syncing' || this.#state === 'running') this.#fail(error);
  }

  /** Before the start, ends the process at once. After the end, the way back goes on. */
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
      // Gives the caller time to listen.
      await Promise.resolve();
      for (const folder of this.#folders) {
        await this.#link.syncToNode(folder, { signal, notice: (line) => this.#notice(line) });
      }
    } catch (error) {
      return this.#fail(error instanceof Error ? error : new Error(String(error)));
    }
    if (this.#state !== 'syncing') return;
    this.#link.send({ t: 'start', args, env });
    this.#state = 'running';
    this.#markStarted();
  }

  /** Input waits for the start, and is dropped after the end. */
  async #input(message: { t: 'in' | 'in-end' }, bytes?: Buffer): Promise<void> {
    await this.#started;
    if (this.#state !== 'running') return;
    this.#link.send(message, bytes);
    await this.#link.drained();
  }

  /** Adapters show the error output only of a failed run, so the daemon's log gets the line as well. */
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

/** The variables that the arguments name after "-e". No other variable of the daemon leaves this machine. */
function namedVariables(args: readonly string[], env: NodeJS.ProcessEnv): Record<string, string> {
  const variables: Record<string, string> = {};
  for (const [index, name] of args.entries()) {
    const value = args[index - 1] === '-e' ? env[name] : undefined;
    if (value !== undefined) variables[name] = value;
  }
  return variables;
}
