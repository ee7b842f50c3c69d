const count = new Intl.NumberFormat('de-DE', { maximumFractionDigits: 0, useGrouping: 'always' });

/** Formats a number such as "4.000". */
export function formatCount(value: number): string {
  return count.format(value);
}
