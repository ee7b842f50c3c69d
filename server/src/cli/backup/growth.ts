import { statSync } from 'node:fs';
import { type ProgramResult, type RunOptions, run } from '#base/processes/run-program.ts';

const LOOK_MS = 100;

interface GrowthOptions extends Omit<RunOptions, 'timeout'> {
  signal: AbortSignal;
  /** The file into which the program writes. */
  file: string;
  /** How long the file may stay as it is. */
  limitMs: number;
  /** Whether there is room for more. The program is ended once there is none. */
  hasRoom: () => boolean;
}

/**
 * Runs a program that writes a file, however long that takes, and ends it when the file has stopped growing or the disk
 * has no room left. `ended` says which of them has happened.
 */
export async function runWhileGrowing(
  command: string,
  args: readonly string[],
  { signal, file, limitMs, hasRoom, ...options }: GrowthOptions,
): Promise<ProgramResult & { ended: 'stalled' | 'full' | null }> {
  const stop = new AbortController();
  let ended: 'stalled' | 'full' | null = null;
  let size = -1;
  // Count looks instead of comparing times, because the machine may sleep meanwhile.
  let unchangedMs = 0;
  const watch = setInterval(() => {
    const present = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    unchangedMs = present === size ? unchangedMs + LOOK_MS : 0;
    size = present;
    if (unchangedMs >= limitMs) ended ??= 'stalled';
    else if (!hasRoom()) ended ??= 'full';
    if (ended) stop.abort();
  }, LOOK_MS);
  try {
    const result = await run(command, args, {
      ...options,
      timeout: 0,
      signal: AbortSignal.any([signal, stop.signal]),
    });
    return { ...result, ended };
  } finally {
    clearInterval(watch);
  }
}
