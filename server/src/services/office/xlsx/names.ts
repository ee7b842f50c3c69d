/** Matches an escape sequence that Excel replaces by one character, in texts, formulas and sheet names. */
export const XSTRING_ESCAPE = /_x[0-9a-f]{4}_/i;

/** The form of a sheet name for comparisons, which ignore case. */
export function fold(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

/** A sheet's name as it is written before the `!` of a reference. */
export function quoteSheetName(name: string): string {
  return `'${name.replaceAll("'", "''")}'`;
}
