/** Refuses wrong input. The message reaches the agent word for word. */
export class SpreadsheetError extends Error {
  override name = 'SpreadsheetError';
}

/** Refuses one formula. The message has no full stop: it becomes part of a `SpreadsheetError` that names the cell. */
export class FormulaError extends Error {
  override name = 'FormulaError';
}
