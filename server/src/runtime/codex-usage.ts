import { fields } from '@norv/shared/json';
import { readText, writeText } from '#db/text-files.ts';
import type { RunUsage } from './adapter.ts';
import { count } from './output.ts';
import type { PriceList, TokenCounts } from './prices.ts';

/** `input` without what came from the cache. */
export type TokenTotals = Pick<TokenCounts, 'input' | 'cache' | 'output'>;

/** Codex counts the cached tokens among the input. */
export function tokenTotals(input: unknown, cached: unknown, output: unknown): TokenTotals {
  return { input: Math.max(0, count(input) - count(cached)), cache: count(cached), output: count(output) };
}

const NOTHING: TokenTotals = { input: 0, cache: 0, output: 0 };

/**
 * What the turns of Codex cost. It reports only what a thread has used in all, so the totals that were booked last
 * are kept by thread, also beyond the end of the daemon.
 */
export class CodexUsage {
  readonly #prices: PriceList;
  readonly #file: string | null;
  #booked: Map<string, TokenTotals> | null = null;

  constructor(prices: PriceList, file: string | null = null) {
    this.#prices = prices;
    this.#file = file;
  }

  /** The share of the turn that has just ended. `totals` is null where Codex has reported none. */
  book(thread: string | null, totals: TokenTotals | null, model: string): RunUsage {
    const { input, cache, output } = totals ? this.#share(thread, totals) : NOTHING;
    const cacheRead = Math.max(0, cache);
    return {
      tokensIn: input + cache,
      tokensOut: output,
      usd: this.#prices.estimate(model, { input: Math.max(0, input), cache: cacheRead, output }),
      model,
      estimated: true,
      ...(totals && { cacheRead }),
    };
  }

  #share(thread: string | null, totals: TokenTotals): TokenTotals {
    this.#booked ??= this.#load();
    const before = this.#booked.get(thread ?? '') ?? NOTHING;
    if (thread !== null) {
      this.#booked.set(thread, totals);
      this.#save(this.#booked);
    }
    // They have shrunk: the thread counts anew.
    if (totals.input + totals.cache < before.input + before.cache) return totals;
    return {
      input: totals.input - before.input,
      cache: totals.cache - before.cache,
      output: Math.max(0, totals.output - before.output),
    };
  }

  /** Empty without a readable file: then a resumed thread counts whole once more. */
  #load(): Map<string, TokenTotals> {
    if (this.#file === null) return new Map();
    try {
      const stored = Object.entries(fields(JSON.parse(readText(this.#file))));
      return new Map(
        stored.map(([thread, totals]) => {
          const { input, cache, output } = fields(totals);
          return [thread, { input: count(input), cache: count(cache), output: count(output) }];
        }),
      );
    } catch {
      return new Map();
    }
  }

  #save(booked: Map<string, TokenTotals>): void {
    if (this.#file === null) return;
    try {
      writeText(this.#file, JSON.stringify(Object.fromEntries(booked)));
    } catch {
      // What is kept in memory goes on counting.
    }
  }
}
