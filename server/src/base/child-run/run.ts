/** Starts a child and follows it until its run has ended and its process is gone. */
import { type ChildProcess, type Serializable, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { errorText } from '@norv/shared/errors';
import { childEnv } from '#base/processes/child-env.ts';
import { type ChildEnd, type ChildExit, classifyExit, ErrorOutput, exitText, printable } from './classify.ts';
import { tsxChildOptions } from './entries.ts';
import { ANSWER_FD, ANSWER_MAX, type ChildLabel, FrameReader } from './frame.ts';
import { plainObject } from './shape.ts';

/** Replaces what a caller would start. It lifts no limit. */
export interface ChildTarget {
  entry?: URL;
  /** The executable that runs the entry, instead of the daemon's own. */
  execPath?: string;
}

export interface ChildRun extends ChildTarget {
  entry: URL;
  /** Plain values and byte arrays. */
  input: Serializable;
  heapMb: number;
  /** Counts from "ready" when `startMs` is given, and otherwise from the start. */
  timeoutMs: number;
  /** The limit for loading, until "ready". */
  startMs?: number;
  /** The limit for CPU time, where a minute is too short. */
  cpuSeconds?: number;
  signal?: AbortSignal;
  label: ChildLabel;
}

/** `done` and `exited` never reject, and settle in either order. */
export interface RunningChild {
  done: Promise<ChildEnd>;
  /** Settles when the process is gone or never came into being. */
  exited: Promise<void>;
  /** The end of the child's error output so far. */
  stderr(): string;
  /** The bytes read from the answer pipe so far, the header included. */
  answerBytes(): number;
}

/** Node's default of about 1 MB is too small for deeply nested documents. The system's stack has 8 MB. */
const STACK_KB = 3900;
/** How long a stream may stay open or silent after the child's exit. */
const CLOSE_GRACE_MS = 1000;
/** The longest time for which the answer pipe is read after the exit, since a grandchild could feed it for ever. */
const AFTER_EXIT_MS = 5 * CLOSE_GRACE_MS;
const CHILD_CPU_S = 60;
/**
 * The environment variables that a child gets. They are few, because after a crash they can end up in the system's
 * journal.
 */
const CHILD_ENV = ['PATH', 'TMPDIR', 'TMP', 'TEMP', 'TZ', 'LANG', 'LC_ALL', 'SystemRoot'];

const SHELL = '/bin/sh';
/**
 * Forbids core files, limits CPU time and becomes the program in `$0`. The soft limit comes first, because a hard
 * limit below it is refused. The hard limit is higher, because with equal limits the kernel sends SIGKILL instead of
 * SIGXCPU. Where a stricter limit was inherited, that one stays.
 */
const launcher = (cpuSeconds: number) =>
  [
    'ulimit -c 0 || exit',
    `{ ulimit -S -t ${cpuSeconds} && ulimit -H -t ${cpuSeconds + 5}; } 2>/dev/null`,
    'exec "$0" "$@"',
  ].join('; ');

const liveChildren = new Set<Supervisor>();

/** Starts the child within this call. Never throws: a failed start is the end `start`. */
export function runChild(run: ChildRun): RunningChild {
  try {
    return new Supervisor(run, startProcess(run));
  } catch (error) {
    return {
      done: Promise.resolve({ kind: 'start', why: errorText(error) }),
      exited: Promise.resolve(),
      stderr: () => '',
      answerBytes: () => 0,
    };
  }
}

/** Ends all live runs, or those of one label, as `aborted`. Their children get SIGKILL within this call. */
export function stopChildren(label?: ChildLabel): void {
  for (const child of childrenOf(label)) child.stop();
}

export function childCount(label?: ChildLabel): number {
  return childrenOf(label).length;
}

function childrenOf(label: ChildLabel | undefined): Supervisor[] {
  return [...liveChildren].filter((child) => label === undefined || child.label === label);
}

function startProcess({
  entry,
  execPath = process.execPath,
  heapMb,
  cpuSeconds = CHILD_CPU_S,
}: ChildRun): ChildProcess {
  const path = fileURLToPath(entry);
  const loader = path.endsWith('.ts') ? tsxChildOptions() : [];
  const args = [...loader, `--max-old-space-size=${heapMb}`, `--stack-size=${STACK_KB}`, path];
  const hasShell = process.platform === 'linux' && existsSync(SHELL);
  const env = childEnv();
  return spawn(
    hasShell ? SHELL : execPath,
    hasShell ? ['-c', launcher(cpuSeconds), execPath, ...args] : args,
    {
      // The daemon's current folder may briefly be an agent's, while `safe-fs` works in it.
      cwd: '/',
      env: Object.fromEntries(CHILD_ENV.filter((name) => env[name]).map((name) => [name, env[name]])),
      stdio: ['ignore', 'ignore', 'pipe', 'ipc', 'pipe'],
      serialization: 'advanced',
    },
  );
}

/** Follows one run to its end by `exit` and both streams: Node emits no `close` after the channel was closed. */
class Supervisor implements RunningChild {
  readonly label: ChildLabel;
  readonly done: Promise<ChildEnd>;
  readonly exited: Promise<void>;
  private resolveDone: (end: ChildEnd) => void = () => {};
  private resolveExited: () => void = () => {};

  private readonly run: ChildRun;
  private readonly child: ChildProcess;
  private readonly frame: FrameReader;
  private readonly errors = new ErrorOutput();
  private readonly timers = new Set<NodeJS.Timeout>();
  private exit: ChildExit | undefined;
  private isSettled = false;
  private isReady = false;
  private isDraining = false;
  private isPipeOpen = true;
  private isStderrOpen = true;

  constructor(run: ChildRun, child: ChildProcess) {
    this.run = run;
    this.child = child;
    this.label = run.label;
    this.frame = new FrameReader(ANSWER_MAX[run.label]);
    this.done = new Promise((resolve) => {
      this.resolveDone = resolve;
    });
    this.exited = new Promise((resolve) => {
      this.resolveExited = resolve;
    });
    liveChildren.add(this);

    child.on('error', (error) => this.onError(error));
    child.on('message', (message) => this.onMessage(message));
    child.on('exit', (code, signal) => this.onExit({ code, signal }));
    this.readAnswer();
    this.readErrors();

    if (run.startMs === undefined) this.setLimit('timeout', run.timeoutMs);
    else this.setLimit('start-timeout', run.startMs);
    if (run.signal?.aborted) this.stop();
    else run.signal?.addEventListener('abort', this.stop, { once: true });
  }

  readonly stderr = () => this.errors.tail;
  readonly answerBytes = () => this.frame.receivedBytes;
  readonly stop = () => this.finish({ kind: 'aborted' });

  /** Node creates no streams when it has run out of descriptors. */
  private get pipe() {
    return this.child.stdio?.[ANSWER_FD];
  }

  private readAnswer(): void {
    this.pipe?.on('data', (chunk: Buffer) => {
      if (this.isSettled) return;
      const why = this.frame.push(chunk);
      if (why !== undefined) this.unreadable(why);
    });
    this.pipe?.on('end', () => {
      this.isPipeOpen = false;
      // If the answer is incomplete, wait for the exit: the child may have crashed while writing.
      const result = this.isSettled ? undefined : this.frame.read();
      if (!result) return;
      if ('why' in result) this.unreadable(result.why);
      else this.finish({ kind: 'answer', message: result.message });
    });
    this.pipe?.on('close', () => {
      this.isPipeOpen = false;
      this.concludeIfClosed();
    });
    this.pipe?.on('error', () => {});
  }

  private readErrors(): void {
    this.child.stderr
      ?.setEncoding('utf8')
      .on('data', (chunk: string) => this.errors.append(chunk))
      .on('error', () => {})
      .on('close', () => {
        this.isStderrOpen = false;
        this.concludeIfClosed();
      });
  }

  private onMessage(message: unknown): void {
    if (this.isSettled || this.isReady || this.exit) return;
    if (!plainObject(message) || message.ready !== true) return;
    this.isReady = true;
    if (this.run.startMs !== undefined) this.setLimit('timeout', this.run.timeoutMs);
    try {
      // When the write fails later, the child has died and its exit decides.
      this.child.send(this.run.input, (error) => {
        if (!error && this.child.connected) this.child.disconnect();
      });
    } catch (error) {
      this.finish({ kind: 'start', why: errorText(error) });
    }
  }

  private onError(error: Error): void {
    // A process that exists reports its exit as well.
    if (this.child.pid !== undefined) return;
    this.finish({ kind: 'start', why: error.message });
    this.markGone();
  }

  private onExit(exit: ChildExit): void {
    this.clearTimers();
    this.markGone();
    this.exit = exit;
    if (this.isSettled) {
      this.closeStderrLater();
      return;
    }
    this.afterPendingInput(AFTER_EXIT_MS, () =>
      this.unreadable(`Antwort-Pipe ${AFTER_EXIT_MS / 1000} s nach dem Ende des Kinds noch offen`),
    );
    this.afterPendingInput(CLOSE_GRACE_MS, () => this.conclude());
    this.concludeIfClosed();
  }

  private markGone(): void {
    liveChildren.delete(this);
    this.resolveExited();
  }

  private concludeIfClosed(): void {
    if (!this.isPipeOpen && !this.isStderrOpen) this.conclude();
  }

  /** Ends a run whose child has exited without an answer. A frame that is still arriving is read to its end first. */
  private conclude(): void {
    if (this.isSettled || !this.exit) return;
    if (this.isPipeOpen && this.frame.receivedBytes > 0) {
      if (!this.isDraining) this.drain();
      return;
    }
    const line = this.errors.summary();
    console.warn(
      `[norvd] ${this.label}: Kindprozess beendet (${exitText(this.exit)}) ohne Antwort${line && ` — ${line}`}`,
    );
    this.finish(
      classifyExit(this.exit, {
        fatalLine: this.errors.fatalLine !== undefined,
        ready: this.isReady,
        answerBytes: this.frame.receivedBytes,
      }),
    );
  }

  /** Keeps reading while bytes arrive, and gives the pipe up after one silent period. */
  private drain(): void {
    this.isDraining = true;
    const bytesBefore = this.frame.receivedBytes;
    this.afterPendingInput(CLOSE_GRACE_MS, () => {
      if (this.isPipeOpen && this.frame.receivedBytes > bytesBefore) {
        this.drain();
        return;
      }
      this.isPipeOpen = false;
      this.conclude();
    });
  }

  private unreadable(why: string): void {
    console.warn(`[norvd] ${this.label}: Antwort des Kindprozesses unlesbar (${printable(why)}) — verworfen`);
    this.finish({ kind: 'unreadable', why });
  }

  private finish(end: ChildEnd): void {
    if (this.isSettled) return;
    this.isSettled = true;
    this.clearTimers();
    this.run.signal?.removeEventListener('abort', this.stop);
    this.frame.discard();
    this.pipe?.destroy();
    this.resolveDone(end);
    if (this.exit) this.closeStderrLater();
    else if (this.child.pid !== undefined) this.child.kill('SIGKILL');
  }

  /**
   * Closes the error output after a delay, in which the child's own last lines can arrive. A process that the child
   * started could otherwise keep writing to it.
   */
  private closeStderrLater(): void {
    setTimeout(() => this.child.stderr?.destroy(), CLOSE_GRACE_MS).unref();
  }

  private setLimit(kind: 'timeout' | 'start-timeout', ms: number): void {
    this.clearTimers();
    this.timers.add(setTimeout(() => this.finish({ kind }), ms));
  }

  /**
   * Calls `decide` after `ms`, unless the run has ended by then. Timers fire before pending input is read, so without
   * the `setImmediate` a daemon that was busy would take an unread answer for silence.
   */
  private afterPendingInput(ms: number, decide: () => void): void {
    const decideIfOpen = () => {
      if (!this.isSettled) decide();
    };
    this.timers.add(setTimeout(() => setImmediate(decideIfOpen), ms));
  }

  private clearTimers(): void {
    for (const timer of this.timers) clearTimeout(timer);
    this.timers.clear();
  }
}
