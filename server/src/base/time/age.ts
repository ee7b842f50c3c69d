const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** A rounded duration in the nominative: "40 Minuten", "1 Stunde", "3 Tage". */
export function roughDuration(ms: number): string {
  if (ms < 90 * MINUTE) return counted(ms / MINUTE, 'Minute', 'Minuten');
  if (ms < 36 * HOUR) return counted(ms / HOUR, 'Stunde', 'Stunden');
  return counted(ms / DAY, 'Tag', 'Tage');
}

function counted(amount: number, one: string, many: string): string {
  const count = Math.max(1, Math.round(amount));
  return `${count} ${count === 1 ? one : many}`;
}
