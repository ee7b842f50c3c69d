import { colIndex, columnLetters } from '@norv/shared/format';

/**
 * Matches texts, quoted sheet names and columns of tables, which stay as they are, or a cell, whole columns and whole
 * rows. Names of functions and sheets are not matched, as in `LOG10(` and `Kasse1!`.
 */
const REFERENCE =
  /"[^"]*"|'[^']*'|\[[^[\]]*\]|(?<![\p{L}\p{N}_.$\\])(?:\$?[A-Z]{1,3}\$?\d+|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\p{L}\p{N}_.$(!])/gu;
/** The columns and rows of a reference that no "$" keeps in place. */
const MOVING = /(?<![$A-Z])[A-Z]+|(?<![$\d])\d+/g;

/** The formula as Excel fills it into another cell, so many columns to the right and rows down. */
export function filledFormula(formula: string, columns: number, rows: number): string {
  return formula.replace(REFERENCE, (reference) =>
    /^["'[]/.test(reference)
      ? reference
      : reference.replace(MOVING, (place) =>
          /\d/.test(place) ? String(Number(place) + rows) : columnLetters(colIndex(place) + columns),
        ),
  );
}
