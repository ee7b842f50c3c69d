import { counted } from '@norv/shared/text';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** A rounded duration in the nominative: "40 Minuten", "1 Stunde", "3 Tage". */
export function roughDuration(ms: number): string {
  if (ms < 90 * MINUTE) return counted(rounded(ms / MINUTE), 'Minute', 'Minuten');
  if (ms < 36 * HOUR) return counted(rounded(ms / HOUR), 'Stunde', 'Stunden');
  return counted(rounded(ms / DAY), 'Tag', 'Tage');
}

/** The nearest whole number, but at least 1. */
function rounded(amount: number): number {
  return Math.max(1, Math.round(amount));
}
