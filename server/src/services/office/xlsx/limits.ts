// The daemon imports this file for the agent tool. Keep it free of imports, so that the writer is not loaded with it.

export const COLUMN_FORMATS = ['number', 'integer', 'percent', 'currency_eur', 'date'] as const;

export type ColumnFormat = (typeof COLUMN_FORMATS)[number];

/** Input over a limit is refused, never cut. The largest allowed workbook fits into the heap of the office child. */
export const SPREADSHEET_LIMITS = {
  /** The JSON text, in UTF-8 bytes. The tool checks it before the child starts. */
  input: 4 * 1024 * 1024,
  sheets: 20,
  /** The rows of one sheet. */
  rows: 10_000,
  /** The cells of one row, and the entries of `widths` and `formats`. */
  cols: 100,
  /** The cell positions of the whole workbook, empty ones included. */
  cells: 200_000,
  /** The formula text of the whole workbook, in UTF-16 code units. */
  formulaTotal: 512 * 1024,
} as const;
