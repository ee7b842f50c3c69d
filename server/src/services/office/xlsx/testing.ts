import { SpreadsheetError, spreadsheetToXlsx } from './index.ts';

/** The message with which the writer refuses the input. Fails if it accepts the input or throws anything else. */
export function refusalOf(input: unknown, meta?: { maxBytes: number }): string {
  try {
    spreadsheetToXlsx(input, meta);
  } catch (error) {
    if (error instanceof SpreadsheetError) return error.message;
    throw error;
  }
  throw new Error('The workbook was accepted');
}
