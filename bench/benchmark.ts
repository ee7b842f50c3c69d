/** One benchmark. It starts what it needs. Its daemons and its copies of data are removed afterwards. */
export interface Benchmark {
  /** The NAME in `npm run bench -- NAME`. */
  name: string;
  measure(): Promise<Reading[]>;
}

/** One line of the table. */
export interface Reading {
  name: string;
  unit: 'ms' | 'MB' | 'KB' | 'cores' | '%';
  /** Every single measurement. */
  values: number[];
  /** The same work done by `baseline.ts` in the same run. */
  baseline?: number[];
  /** Upper limits. `ratio` is the median of `values` divided by the median of `baseline`. */
  under?: { median?: number; p99?: number; max?: number; ratio?: number };
  /** A goal that is not an upper limit, such as "nothing lost". */
  also?: { goal: string; met: boolean };
}

/** The percentile: the smallest of the values that at least this share of them doesn't exceed. */
export function percentile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.max(0, Math.ceil(sorted.length * share) - 1)] ?? Number.NaN;
}

export function median(values: readonly number[]): number {
  return percentile(values, 0.5);
}

/** Measures the daemon and the baseline alternately, so that other load on the machine affects both alike. */
export async function alternate(
  times: number,
  measureDaemon: () => Promise<number> | number,
  measureBaseline: () => Promise<number> | number,
): Promise<{ values: number[]; baseline: number[] }> {
  const values: number[] = [];
  const baseline: number[] = [];
  for (let i = 0; i < times; i++) {
    values.push(await measureDaemon());
    baseline.push(await measureBaseline());
  }
  return { values, baseline };
}
