import { statSync } from 'node:fs';
import { type ProgramResult, type RunOptions, run } from '#base/processes/run-program.ts';

const LOOK_MS = 1000;

interface GrowthOptions extends Omit<RunOptions, 'timeout'> {
  signal: AbortSignal;
  /** The file into which the program writes. */
  file: string;
  /** How long the file may stay as it is. */
  limitMs: number;
}

/**
 * Runs a program that writes a file, however long that takes, and ends it when the file has stopped growing. `stalled`
 * says whether that has happened.
 */
export async function runWhileGrowing(
  command: string,
  args: readonly string[],
  { signal, file, limitMs, ...options }: GrowthOptions,
): Promise<ProgramResult & { stalled: boolean }> {
  const stall = new AbortController();
  let size = -1;
  // Count looks instead of comparing times, because the machine may sleep meanwhile.
  let unchangedMs = 0;
  const watch = setInterval(() => {
    const present = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    unchangedMs = present === size ? unchangedMs + LOOK_MS : 0;
    size = present;
    if (unchangedMs >= limitMs) stall.abort();
  }, LOOK_MS);
  try {
    const result = await run(command, args, {
      ...options,
      timeout: 0,
      signal: AbortSignal.any([signal, stall.signal]),
    });
    return { ...result, stalled: stall.signal.aborted };
  } finally {
    clearInterval(watch);
  }
}
