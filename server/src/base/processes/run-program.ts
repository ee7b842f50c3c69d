import { execFile } from 'node:child_process';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { childEnv } from './child-env.ts';

export interface ProgramResult {
  /** The exit code; 1 also when the program could not be started, was killed or printed too much. */
  code: number;
  out: string;
  err: string;
  /** False when there is no such program. */
  found: boolean;
}

export interface RunOptions {
  timeout?: number;
  /** Ends the program at its time limit. Only `SIGKILL` ends one that waits for a network drive. */
  killSignal?: NodeJS.Signals;
  env?: NodeJS.ProcessEnv;
  cwd?: string;
  /** The program's input. Each piece is asked for when the program has read most of the earlier ones. */
  input?: Iterable<Buffer>;
  /**
   * Ends the program. `run` then resolves once the program and its children have ended, so that none of them writes
   * any more.
   */
  signal?: AbortSignal;
}

const MAX_OUTPUT = 32 * 1024 * 1024;

/** Runs an outside program without a shell and captures its output. Never rejects. */
export function run(
  command: string,
  args: readonly string[],
  { timeout = 60_000, killSignal = 'SIGTERM', env = childEnv(), cwd, input, signal }: RunOptions = {},
): Promise<ProgramResult> {
  return new Promise((resolve) => {
    const options = { timeout, killSignal, env, cwd, maxBuffer: MAX_OUTPUT, encoding: 'utf8' } as const;
    const child = execFile(command, args, options, (error, out, err) => {
      signal?.removeEventListener('abort', stop);
      const code = error ? (typeof error.code === 'number' && error.code) || 1 : 0;
      resolve({ code, out, err, found: error?.code !== 'ENOENT' && error?.code !== 'EACCES' });
    });
    const stop = () => void child.kill();
    signal?.addEventListener('abort', stop);
    if (signal?.aborted) stop();
    if (!child.stdin) return;
    // If the input fails, the program must not take the part that it has for the whole.
    if (input) pipeline(Readable.from(input), child.stdin).catch(() => child.kill());
    // Close the input, so that a program that asks a question does not wait forever.
    else child.stdin.end();
  });
}
