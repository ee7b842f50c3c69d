/**
 * The length of the stamina tests, and their random choices. `npm test` is the short run with a fixed seed, and `npm
 * run stamina` the long one with a new seed. `STAMINA_SEED=123` repeats the choices of either.
 */
import { randomInt } from 'node:crypto';
import { onTestFailed } from 'vitest';

export const LONG_RUN = process.env.STAMINA === 'long';

export const SEED = Number(process.env.STAMINA_SEED || (LONG_RUN ? randomInt(2 ** 31) : 1));

export interface Random {
  /** Returns a number from 0 to 1, excluding 1. */
  fraction(): number;
  /** Returns a whole number from `least` to `most`, both included. */
  between(least: number, most: number): number;
  pick<T>(choices: readonly T[]): T;
  /** Returns `count` different choices. */
  some<T>(choices: readonly T[], count: number): T[];
}

const reported = new WeakSet<object>();

/**
 * Returns random choices for the running test, and prints their seed if it fails. Another `stream` gives another
 * sequence.
 */
export function seededRandom(stream = 0): Random {
  onTestFailed(({ task }) => {
    if (!reported.has(task)) console.error(`To repeat this run: STAMINA_SEED=${SEED}`);
    reported.add(task);
  });
  let state = SEED + Math.imul(stream, 0x9e3779b9);
  // Mulberry32.
  const fraction = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  const between = (least: number, most: number) => least + Math.floor(fraction() * (most - least + 1));
  return {
    fraction,
    between,
    pick(choices) {
      const choice = choices[between(0, choices.length - 1)];
      if (choice === undefined) throw new Error('Nothing to pick from');
      return choice;
    },
    some(choices, count) {
      const left = [...choices];
      return Array.from({ length: count }, () => left.splice(between(0, left.length - 1), 1)).flat();
    },
  };
}
