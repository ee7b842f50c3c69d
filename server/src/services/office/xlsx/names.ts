import { columnLetters } from '@norv/shared/format';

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
