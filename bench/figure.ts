/** Something that is measured. It starts what it needs; daemons and copies of data are cleared away after it. */
export interface Figure {
  /** What `npm run bench -- NAME` picks it by. */
  name: string;
  measure(): Promise<Reading[]>;
}

/** One line of the table. */
export interface Reading {
  name: string;
  unit: 'ms' | 'MB' | 'KB' | 'cores' | '%';
  /** Every single measurement. */
  values: number[];
  /** The same work done by `bare.ts` in the same run. */
  floor?: number[];
  /** What has to stay below which number. `ratio` is that of the medians of values and floor. */
  under?: { median?: number; p99?: number; max?: number; ratio?: number };
  /** A goal that is no such limit, like "nothing lost". */
  also?: { goal: string; met: boolean };
}

/** The value that this share of all values doesn't exceed. */
export function percentile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.max(0, Math.ceil(sorted.length * share) - 1)] ?? Number.NaN;
}

export function median(values: readonly number[]): number {
  return percentile(values, 0.5);
}

/** Measures the daemon and the floor in turns, so that whatever else the machine does hits both alike. */
export async function inTurns(
  times: number,
  own: () => Promise<number> | number,
  bare: () => Promise<number> | number,
): Promise<{ values: number[]; floor: number[] }> {
  const values: number[] = [];
  const floor: number[] = [];
  for (let i = 0; i < times; i++) {
    values.push(await own());
    floor.push(await bare());
  }
  return { values, floor };
}
