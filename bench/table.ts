/*
 * Turns readings into the lines of a Markdown table. `cells` computes the figures of one reading
 * and compares them with its goals, and `table` then pads the columns to a common width. The cells
 * must keep the order of `HEAD`, because they are matched by position.
 */
import { median, percentile, type Reading } from './benchmark.ts';

const HEAD = ['benchmark', 'median', '99th percentile', 'baseline', 'ratio', 'goal', 'met'];

/** The readings as a Markdown table that also reads well in a terminal. */
export function table(readings: readonly Reading[]): string {
  const rows = readings.map(cells);
  const widths = HEAD.map((title, i) => Math.max(title.length, ...rows.map((row) => row[i]?.length ?? 0)));
  return [HEAD, widths.map((width) => '-'.repeat(width)), ...rows]
    .map((row) => `| ${row.map((cell, i) => cell.padEnd(widths[i] ?? 0)).join(' | ')} |`)
    .join('\n');
}

function cells({ name, unit, values, baseline, under = {}, also }: Reading): string[] {
  const amount = (value: number) => `${rounded(value)} ${unit}`;
  const single = values.length === 1;
  const middle = median(values);
  const p99 = percentile(values, 0.99);
  // Without a baseline this is NaN, which is below no limit, so a ratio goal would then count as
  // missed.
  const ratio = baseline ? middle / median(baseline) : Number.NaN;
  const limits = [
    { what: single ? '' : 'median ', value: middle, limit: under.median, unit },
    { what: '99th ', value: p99, limit: under.p99, unit },
    { what: single ? '' : 'always ', value: percentile(values, 1), limit: under.max, unit },
    { what: '', value: ratio, limit: under.ratio, unit: '× baseline' },
  ];
  // A limit that isn't set makes no goal. A value equal to its limit misses it: 25 doesn't meet `<
  // 25`.
  const goals = limits.flatMap(({ what, value, limit, unit }) =>
    limit === undefined
      ? []
      : [
          {
            goal: `${what}< ${limit} ${unit}`,
            met: value < limit,
            found: `${what}${rounded(value)} ${unit}`,
          },
        ],
  );
  if (also) goals.push({ ...also, found: `not "${also.goal}"` });
  const missed = goals.filter(({ met }) => !met).map(({ found }) => found);
  return [
    name,
    amount(middle),
    single ? '' : amount(p99),
    baseline ? amount(median(baseline)) : '',
    baseline ? `${ratio.toFixed(1)} ×` : '',
    goals.map(({ goal }) => goal).join(', '),
    missed.length > 0 ? `NO: ${missed.join(', ')}` : goals.length > 0 ? 'yes' : '',
  ];
}

function rounded(value: number): string {
  // Keeps about three digits: 123.4 becomes 123, 12.34 becomes 12.3 and 1.234 becomes 1.23.
  const size = Math.abs(value);
  return value.toFixed(size >= 100 ? 0 : size >= 10 ? 1 : 2);
}
