import { snapshotOfYear } from './snapshot.ts';
import { startToFirstAnswer } from './start.ts';

/** A figure is measured some times over; each measurement answers milliseconds. */
export interface Figure {
  name: string;
  times: number;
  measure(): Promise<number>;
}

const FIGURES: Figure[] = [startToFirstAnswer, snapshotOfYear];

const wanted = process.argv[2] ?? '';
const rows: Record<string, { median: string; spread: string }> = {};
for (const { name, times, measure } of FIGURES.filter((figure) => figure.name.includes(wanted))) {
  // The first time warms the disk's cache and doesn't count.
  await measure();
  const values: number[] = [];
  for (let i = 0; i < times; i++) values.push(await measure());
  values.sort((a, b) => a - b);
  rows[name] = { median: ms(at(values, 0.5)), spread: `${ms(at(values, 0.1))} to ${ms(at(values, 0.9))}` };
}
console.table(rows);

function at(sorted: number[], share: number): number {
  return sorted[Math.round((sorted.length - 1) * share)] ?? Number.NaN;
}

function ms(value: number): string {
  return `${value.toFixed(1)} ms`;
}
