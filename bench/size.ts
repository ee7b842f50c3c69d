/**
 * The size of the filled data folders, as a multiple of the busy year that the benchmarks' goals are for. For instance,
 * `BENCH_SIZE=10 npm run bench -- start state` shows how both grow with the data.
 */
export const SIZE = Number(process.env.BENCH_SIZE || 1);

/** Multiplies a number of rows by `SIZE`. */
export function scaled(rows: number): number {
  return Math.round(rows * SIZE);
}
