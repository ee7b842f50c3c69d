import { fields } from '@norv/shared/json';
import { readText, writeText } from '#db/text-files.ts';
import type { RunUsage } from '../adapter.ts';
import { count } from '../output.ts';
import type { PriceList, TokenCounts } from '../prices.ts';

/** The tokens of a thread so far. `input` excludes those read from the cache. */
export type TokenTotals = Pick<TokenCounts, 'input' | 'cache' | 'output'>;

/** Codex includes the cached tokens in the input, so subtract them. */
export function tokenTotals(input: unknown, cached: unknown, output: unknown): TokenTotals {
  return { input: Math.max(0, count(input) - count(cached)), cache: count(cached), output: count(output) };
}

const NOTHING: TokenTotals = { input: 0, cache: 0, output: 0 };

/**
 * Calculates the costs of Codex turns. Codex reports only the total tokens of a thread, so the last booked totals are
 * stored by thread and survive a restart.
 */
export class CodexUsage {
  readonly #prices: PriceList;
  readonly #file: string | null;
  #booked: Map<string, TokenTotals> | null = null;

  constructor(prices: PriceList, file: string | null = null) {
    this.#prices = prices;
    this.#file = file;
  }

  /**
   * Returns the usage of the turn that has just ended, and stores the thread's new totals. `totals` is null if Codex
   * has reported none.
   */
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
    // The totals are smaller than before, so Codex has started to count anew.
    if (totals.input + totals.cache < before.input + before.cache) return totals;
    return {
      input: totals.input - before.input,
      cache: totals.cache - before.cache,
      output: Math.max(0, totals.output - before.output),
    };
  }

  /**
   * Reads the stored totals. If the file is unreadable, the next turn of a resumed thread books its whole total again.
   */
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
      // Continue with the totals in memory.
    }
  }
}
