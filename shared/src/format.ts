/**
 * Formats an amount in euro with two decimals and a comma, without a thousands separator: "1234,50 €". A cost that would
 * round to nothing becomes "< 0,01 €".
 */
export function fmtEur(amount: number): string {
  if (amount > 0 && amount < 0.005) return '< 0,01 €';
  return `${amount.toFixed(2).replace('.', ',')} €`;
}

const KB = 1024;
const MB = 1024 * KB;

/** Formats a size in bytes, whole kilobytes or megabytes with one decimal: "512 B", "24 KB", "4,3 MB". */
export function sizeText(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < MB) return `${Math.round(bytes / KB)} KB`;
  return `${(bytes / MB).toFixed(1).replace('.', ',')} MB`;
}

/** Formats an integer, or its digits, with a dot between groups of three: "20", "8.192", "200.000". */
export function thousands(n: number | string): string {
  return String(n).replace(/\B(?=(\d{3})+$)/g, '.');
}

/** Formats a duration as minutes and seconds, even beyond an hour: "0:07", "62:05". */
export function durationText(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** Returns "gerade eben", "vor 5 min" or "vor 3 h", and null from six hours on. */
export function recentAge(time: string, now: number): string | null {
  const seconds = Math.max(0, (now - Date.parse(time)) / 1000);
  if (seconds < 60) return 'gerade eben';
  if (seconds < 3600) return `vor ${Math.floor(seconds / 60)} min`;
  return seconds < 6 * 3600 ? `vor ${Math.floor(seconds / 3600)} h` : null;
}

/** The letters of a spreadsheet's column: 0 is A, 25 is Z, 26 is AA. */
export function columnLetters(index: number): string {
  const letter = String.fromCharCode(65 + (index % 26));
  return index < 26 ? letter : columnLetters(Math.floor(index / 26) - 1) + letter;
}

/** The 0-based index of a column from its ASCII letters, in either case: "AB" gives 27. */
export function colIndex(letters: string): number {
  let number = 0;
  for (const letter of letters.toUpperCase()) number = number * 26 + letter.charCodeAt(0) - 64;
  return number - 1;
}

/** The address of a cell from its 0-based column and row, such as "B3". */
export function cellAddress(col: number, row: number): string {
  return `${columnLetters(col)}${row + 1}`;
}
