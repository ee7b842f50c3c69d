import type { Cell } from './cell.ts';
import { type FormulaCell, references } from './formula/index.ts';
import type { RefNode } from './formula/syntax.ts';
import type { Sheet } from './read.ts';

/**
 * Returns the last row of the sheet's filter. Totals at the end of the sheet are left out, because sorting would move
 * them into the range that they add up.
 */
export function lastFilteredRow(sheet: Sheet): number {
  const last = sheet.rows.length - 1;
  let end = last;
  for (let row = last; row > 0; row--) {
    const cells = (sheet.rows[row] ?? []).filter((cell) => cell !== null);
    if (isTotal(sheet, cells, row)) end = row - 1;
    else if (!isPassed(sheet, cells)) break;
  }
  return end > 0 ? end : last;
}

/**
 * Whether a row adds up others. Entries calculate with cells of their own row, such as quantity times price. A total may
 * do that beside its sums, for example for a margin.
 */
function isTotal(sheet: Sheet, cells: readonly Cell[], row: number): boolean {
  const formulas = cells.filter((cell) => cell.t === 'formula').map((cell) => ownReferences(sheet, cell));
  const touches = (refs: readonly RefNode[]) => refs.some(({ ref }) => ref.r1 <= row && row <= ref.r2);
  const others = formulas.filter((refs) => refs.length > 0 && !touches(refs));
  if (others.length === 0) return false;
  return !formulas.some(touches) || others.some((refs) => refs.some(isRange));
}

/** Whether a row below the entries can be skipped: it is empty, has only texts, or takes values from elsewhere. */
function isPassed(sheet: Sheet, cells: readonly Cell[]): boolean {
  return cells.every(
    (cell) => cell.t !== 'num' && (cell.t !== 'formula' || ownReferences(sheet, cell).length === 0),
  );
}

/** Whether a reference was written as a range, even if that has only one cell yet. */
const isRange = ({ text }: RefNode): boolean => text.includes(':');

/** Returns the references of a formula to its own sheet. */
function ownReferences({ name }: Sheet, cell: FormulaCell): RefNode[] {
  return references(cell).filter(({ sheet }) => sheet === null || sheet === name);
}
