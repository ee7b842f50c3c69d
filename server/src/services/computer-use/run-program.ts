import { execFileSync } from 'node:child_process';
import { childEnv } from '#base/processes/child-env.ts';

/** Runs a small program of the operating system and returns its output. Throws if it fails or takes too long. */
export type RunProgram = (
  file: string,
  args: readonly string[],
  options: { limitMs: number; input?: string },
) => string;

/** Runs a program synchronously. This blocks the event loop, so use it only while the daemon starts. */
export const runProgram: RunProgram = (file, args, { limitMs, input }) =>
  execFileSync(file, args, {
    encoding: 'utf8',
    env: childEnv(),
    timeout: limitMs,
    ...(input === undefined ? {} : { input }),
    stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'ignore'],
  });
