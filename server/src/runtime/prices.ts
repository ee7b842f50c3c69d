import { readFileSync, statSync } from 'node:fs';
import { errorText } from '@norv/shared/errors';

/** Prices in US dollars per million tokens. */
export interface Price {
  input: number;
  /** The price of input from the prompt cache; missing: a tenth of `input`. */
  cache?: number;
  output: number;
}

export interface TokenCounts {
  /** Input tokens that were neither read from the cache nor written to it. */
  input: number;
  /** Read from the prompt cache. */
  cache: number;
  /** Newly written to the prompt cache. */
  write?: number;
  output: number;
}

/**
 * Prices by model; a key that ends in `*` is a prefix. They are rather too high, so that a cost limit takes effect too
 * early rather than too late. Each name that `modelFits` accepts has a price, because a free model would never reach a
 * limit; an unknown one has the highest price of its harness. Those of Claude's present models must be close to what its
 * command line reports, because the model proxy books a large difference as requests that no run has reported.
 */
const BUILT_IN: Record<string, Price> = {
  'claude-fable-*': { input: 10, cache: 1, output: 50 },
  'fable*': { input: 10, cache: 1, output: 50 },
  'claude-opus-*': { input: 5, cache: 0.5, output: 25 },
  'opus*': { input: 5, cache: 0.5, output: 25 },
  'claude-sonnet-5-*': { input: 2.5, cache: 0.25, output: 12.5 },
  'claude-sonnet-*': { input: 3, cache: 0.3, output: 15 },
  'sonnet*': { input: 3, cache: 0.3, output: 15 },
  'claude-haiku-5-*': { input: 0.125, cache: 0.0125, output: 0.625 },
  'claude-haiku-*': { input: 1, cache: 0.1, output: 5 },
  'haiku*': { input: 1, cache: 0.1, output: 5 },
  'claude-*': { input: 10, cache: 1, output: 50 },
  'gpt-6-astra': { input: 5, cache: 0.5, output: 40 },
  'gpt-6-luna': { input: 0.4, cache: 0.04, output: 3.2 },
  'gpt-*': { input: 1.5, cache: 0.15, output: 12 },
  'codex-*': { input: 5, cache: 0.5, output: 40 },
  'o*': { input: 5, cache: 0.5, output: 40 },
  'grok-*': { input: 3, cache: 0.75, output: 15 },
};

/** Estimates the costs of tokens. The owner can change and add prices in a file, whose changes take effect at once. */
export class PriceList {
  readonly #file: string | null;
  #prices = new Map(Object.entries(BUILT_IN));
  /** The modification time of the file when it was last read. */
  #changed = 0;

  constructor(file: string | null = null) {
    this.#file = file;
  }

  price(model: string | null | undefined): Price | null {
    this.#load();
    const name = model ?? '';
    const exact = this.#prices.get(name);
    if (exact) return exact;
    let best: string | null = null;
    for (const key of this.#prices.keys()) {
      if (key.endsWith('*') && key.length > (best?.length ?? 0) && name.startsWith(key.slice(0, -1)))
        best = key;
    }
    return best === null ? null : (this.#prices.get(best) ?? null);
  }

  /** Estimates the costs in US dollars. Returns 0 for a model without a price. */
  estimate(model: string | null | undefined, { input, cache, write = 0, output }: TokenCounts): number {
    const price = this.price(model);
    if (!price) return 0;
    const cached = price.cache ?? price.input * 0.1;
    return (
      (input * price.input + write * price.input * 1.25 + cache * cached + output * price.output) / 1_000_000
    );
  }

  /** Reads the file if it has changed. If it is unreadable, the previous prices stay in effect. */
  #load(): void {
    if (this.#file === null) return;
    try {
      const changed = statSync(this.#file, { throwIfNoEntry: false })?.mtimeMs;
      if (changed === undefined || changed === this.#changed) return;
      // Set this before parsing, so that an invalid file is reported once and not read again until it changes.
      this.#changed = changed;
      const own = readPrices(JSON.parse(readFileSync(this.#file, 'utf8')));
      this.#prices = new Map([...Object.entries(BUILT_IN), ...own]);
    } catch (error) {
      console.warn(`[norvd] prices.json unlesbar: ${errorText(error)}`);
    }
  }
}

function readPrices(file: unknown): [string, Price][] {
  return Object.entries(file ?? {}).flatMap(([key, entry]): [string, Price][] => {
    const { input, cache, output }: Record<string, unknown> = entry ?? {};
    if (!isNumber(input) || !isNumber(output)) return [];
    return [[key, isNumber(cache) ? { input, cache, output } : { input, output }]];
  });
}

function isNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}
