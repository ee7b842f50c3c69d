/**
 * Writes a list of sheets as an Excel workbook (.xlsx) with typed cells, formulas, number formats per column and a
 * header row that is bold, frozen and filtered.
 *
 * The whole input is validated first (`read.ts`), which includes compiling every formula against an allow-list
 * (`formula/`). Then simple formulas get cached values (`calc.ts`), and the sheets are written (`sheet.ts`) and packed
 * (`package.ts`). A text is never calculated, input over a limit is refused, and the same input gives the same bytes.
 * Only the office child may load this module; the daemon imports `limits.ts` alone.
 */
import { cellAddress, sizeText } from '@norv/shared/format';
import { DEFAULT_AUTHOR, FIXED_DATE } from '../ooxml/parts.ts';
import { zipFiles } from '../ooxml/zip.ts';
import { Calc } from './calc.ts';
import { dateSerial } from './cell.ts';
import { daysIn } from './days.ts';
import { refuseCell, SpreadsheetError } from './errors.ts';
import { packageEntries } from './package.ts';
import { readSheets, type Sheet } from './read.ts';

export { SpreadsheetError };

/** Larger numbers, such as a turnover, are rounded on purpose. */
const QUANTITY_MAX = 1000;
const ROUNDED_MAX = 3;

/**
 * Returns the complete .xlsx file for the sheets, given as JSON text or as a parsed list. Viewers that do not calculate
 * show the results of `today`, a day such as "2027-01-13". `rounded` receives the cells that `roundedHint` is about.
 * Throws `SpreadsheetError` for wrong input and for a file larger than `maxBytes`.
 */
export function spreadsheetToXlsx(
  input: unknown,
  meta: { title?: string; author?: string; maxBytes?: number; today?: string } = {},
  rounded: string[] = [],
): Uint8Array {
  const { title = '', author = DEFAULT_AUTHOR, maxBytes = Number.POSITIVE_INFINITY, today = '' } = meta;
  const sheets = readSheets(input);
  calculate(sheets, dateSerial(today));
  rounded.push(...sheets.flatMap(roundedQuantities).slice(0, ROUNDED_MAX + 1));
  const file = zipFiles(packageEntries(sheets, title, author), FIXED_DATE);
  if (file.length > maxBytes) {
    throw new SpreadsheetError(
      `Die Excel-Datei wäre zu groß (${sizeText(file.length)}, max. ${sizeText(maxBytes)}) — auf mehrere Dateien aufteilen.`,
    );
  }
  return file;
}

/** Returns a sentence for the agent about quantities that appear without their decimals. Empty if there are none. */
export function roundedHint(rounded: readonly string[]): string {
  if (rounded.length === 0) return '';
  const cells = rounded.slice(0, ROUNDED_MAX).join(', ');
  return `Als ganze Zahl erscheint wegen integer: ${cells}${rounded.length > ROUNDED_MAX ? ' …' : ''}. Muss man die Nachkommastellen sehen, etwa bei Mengen und Stunden einer Rechnung, nimm dort number und erstelle die Datei neu.`;
}

/** The cells of a sheet that show 2 for 1.5 hours, although the amount beside them is calculated with 1.5. */
function roundedQuantities({ name, rows, formats }: Sheet): string[] {
  return rows.flatMap((cells, row) =>
    cells.flatMap((cell, col) => {
      const value = cell?.t === 'num' ? cell.n : cell?.t === 'formula' ? cell.result : undefined;
      const isRounded = typeof value === 'number' && Math.abs(value - Math.round(value)) > 1e-9;
      if (formats[col] !== 'integer' || !isRounded || Math.abs(value) >= QUANTITY_MAX) return [];
      return [`„${name}“ ${cellAddress(col, row)} (${Number(value.toFixed(4))})`];
    }),
  );
}

function calculate(sheets: readonly Sheet[], today: number | undefined): void {
  const calc = new Calc(sheets, today);
  for (const [s, sheet] of sheets.entries()) {
    for (const cell of sheet.rows.flat()) {
      if (cell?.t !== 'formula') continue;
      calc.formula(cell, s);
      daysIn(cell, sheet, sheets);
    }
  }
  const { uncounted } = calc;
  if (uncounted?.isDay) {
    refuseCell(
      uncounted,
      `„${uncounted.text}“ ist Text, und eine Formel, die diese Zelle mit einem Tag vergleicht, ließe sie aus. Schreib den Tag wie "2026-01-15".`,
    );
  }
  if (uncounted) {
    refuseCell(
      uncounted,
      `„${uncounted.text}“ ist Text, und eine Formel, die mit dieser Zelle rechnet, ließe ihn aus oder zeigte einen Fehler. Schreib die Zahl als Zahl (1234.5; 7:30 Stunden als 7.5), das Aussehen bestimmt formats. Eine Einheit oder eine andere Währung als Euro steht in der Kopfzeile oder in einer eigenen Spalte.`,
    );
  }
}
