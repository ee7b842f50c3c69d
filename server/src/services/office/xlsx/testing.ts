import { SpreadsheetError, spreadsheetToXlsx } from './index.ts';

/**
 * Returns the message with which the writer refuses the input. Fails if the input is accepted or if anything else is
 * thrown.
 */
export function refusalOf(input: unknown, meta?: Parameters<typeof spreadsheetToXlsx>[1]): string {
  try {
    spreadsheetToXlsx(input, meta);
  } catch (error) {
    if (error instanceof SpreadsheetError) return error.message;
    throw error;
  }
  throw new Error('The workbook was accepted');
}
