/** An amount in euro with two decimals and a comma, without thousands separator: "1234,50 €". */
export function fmtEur(amount: number): string {
  return `${amount.toFixed(2).replace('.', ',')} €`;
}

const KB = 1024;
const MB = 1024 * KB;

/** A size in bytes, whole kilobytes or megabytes with one decimal: "512 B", "24 KB", "4,3 MB". */
export function sizeText(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < MB) return `${Math.round(bytes / KB)} KB`;
  return `${(bytes / MB).toFixed(1).replace('.', ',')} MB`;
}

/** An integer with a dot between groups of three digits: "20", "8.192", "200.000". */
export function thousands(n: number): string {
  return String(n).replace(/\B(?=(\d{3})+$)/g, '.');
}

/** "09:05", in the zone of whoever formats it. */
export const clockFormat = new Intl.DateTimeFormat('de-DE', { hour: '2-digit', minute: '2-digit' });

/** "Do., 05.03., 09:05" */
export const momentFormat = new Intl.DateTimeFormat('de-DE', {
  weekday: 'short',
  day: '2-digit',
  month: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});
