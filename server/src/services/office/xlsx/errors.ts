import { cellAddress } from '@norv/shared/format';

/** The error for wrong input. The agent gets the message unchanged. */
export class SpreadsheetError extends Error {
  override name = 'SpreadsheetError';
}

/**
 * The error for one formula. Write its message without a full stop, because it becomes part of a `SpreadsheetError`
 * that names the cell.
 */
export class FormulaError extends Error {
  override name = 'FormulaError';
}

/** The name of a cell's sheet in the file, and the cell's 0-based column and row. */
export interface CellPosition {
  sheet: string;
  col: number;
  row: number;
}

export function refuse(message: string): never {
  throw new SpreadsheetError(message);
}

export function refuseCell({ sheet, col, row }: CellPosition, message: string): never {
  refuse(`Blatt „${sheet}“, Zelle ${cellAddress(col, row)}: ${message}`);
}
