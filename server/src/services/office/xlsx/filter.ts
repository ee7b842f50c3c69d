import type { Cell } from './cell.ts';
import { type FormulaCell, references } from './formula/index.ts';
import type { RefNode } from './formula/syntax.ts';
import type { Sheet } from './read.ts';

/**
 * Returns the last row of the sheet's filter, which ends above the first total. Sorting would move a total into the
 * range that it adds up. What stands below the first total is left out as well, because it may depend on it, such as a
 * discount, a tax or the total of several subtotals.
 */
export function lastFilteredRow(sheet: Sheet): number {
  // The filter needs at least one row below the header.
  const total = sheet.rows.findIndex((cells, row) => row > 1 && isTotal(sheet, cells, row));
  return total > 0 ? total - 1 : sheet.rows.length - 1;
}

/**
 * Whether a row adds up others above it. Entries calculate with cells of their own row, such as quantity times price. A
 * total may do that beside its sums, for example for a margin.
 */
function isTotal(sheet: Sheet, cells: readonly (Cell | null)[], row: number): boolean {
  const formulas = cells.filter((cell) => cell?.t === 'formula').map((cell) => ownReferences(sheet, cell));
  const touches = (refs: readonly RefNode[]) => refs.some(({ ref }) => ref.r1 <= row && row <= ref.r2);
  const others = formulas.filter((refs) => refs.some(({ ref }) => ref.r2 < row) && !touches(refs));
  if (others.length === 0) return false;
  return !formulas.some(touches) || others.some((refs) => refs.some(isRange));
}

/** Whether a reference was written as a range, even if that has only one cell yet. */
const isRange = ({ text }: RefNode): boolean => text.includes(':');

/** Returns the references of a formula to its own sheet. */
function ownReferences({ name }: Sheet, cell: FormulaCell): RefNode[] {
  return references(cell).filter(({ sheet }) => sheet === null || sheet === name);
}
