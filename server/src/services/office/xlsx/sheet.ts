import { cellAddress } from '@norv/shared/format';
import { wrappedLines } from '../ooxml/measure.ts';
import { REL } from '../ooxml/parts.ts';
import { esc } from '../ooxml/text.ts';
import { round15 } from './calc.ts';
import type { Cell } from './cell.ts';
import { lastFilteredRow } from './filter.ts';
import type { Sheet } from './read.ts';
import type { Strings } from './strings.ts';
import { FORMAT_ID, NS_MAIN, type Styles } from './styles.ts';
import { autoWidth, fittingWidth, shownLength } from './widths.ts';

/** The tables that all sheets of a workbook fill while they are written. */
interface SharedTables {
  styles: Styles;
  strings: Strings;
}

/** Matches a text that Excel would treat as a formula when a person edits the cell. Includes full-width signs. */
const FORMULA_LIKE = /^(?:[\t\r\n]|[\s\u200B]*[=+\-@\uFF1D\uFF0B\uFF0D\uFF20])/;

/** Columns that are wider together are printed in landscape format, where they stay readable. */
const PORTRAIT_CHARACTERS = 125;

/** The width of a digit relative to its height. Columns are measured in digits. */
const DIGIT_WIDTH = 0.5;
/** The height of a line in points. */
const LINE_HEIGHT = 15;
/** The largest height of a row in points. */
const HEIGHT_MAX = 409;

const FROZEN_HEADER =
  '<pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/>' +
  '<selection pane="bottomLeft" activeCell="A2" sqref="A2"/>';

/** The markup of one sheet's part. The format prescribes the order of its elements. */
export function sheetXml(sheet: Sheet, isFirst: boolean, tables: SharedTables): string {
  const formatIds = Array.from({ length: sheet.cols }, (_, col) => columnFormatId(sheet, col));
  const widths = columnWidths(sheet, formatIds);
  const isWide = widths.reduce((sum, width) => sum + width, 0) > PORTRAIT_CHARACTERS;
  const view = `<sheetView${isFirst ? ' tabSelected="1"' : ''} workbookViewId="0"`;
  const rows = sheet.rows.map((_, row) => rowXml(sheet, row, { formatIds, widths }, tables)).join('');
  const filter = filterRange(sheet);
  return [
    `<worksheet xmlns="${NS_MAIN}" xmlns:r="${REL}">`,
    // On paper, a sheet is as wide as the page, and as long as it needs.
    '<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>',
    `<dimension ref="${usedRange(sheet) ?? 'A1'}"/>`,
    `<sheetViews>${hasHeader(sheet) ? `${view}>${FROZEN_HEADER}</sheetView>` : `${view}/>`}</sheetViews>`,
    `<sheetFormatPr defaultRowHeight="${LINE_HEIGHT}"/>`,
    columnsXml(widths),
    rows ? `<sheetData>${rows}</sheetData>` : '<sheetData/>',
    filter ? `<autoFilter ref="${filter}"/>` : '',
    '<pageMargins left="0.5" right="0.5" top="0.75" bottom="0.75" header="0.3" footer="0.3"/>',
    `<pageSetup paperSize="9"${isWide ? ' orientation="landscape"' : ''} fitToHeight="0"/>`,
    '</worksheet>',
  ].join('');
}

/** The range of the sheet's filter, such as "A1:C10", or undefined if it has none. */
export function filterRange(sheet: Sheet): string | undefined {
  const { cols } = sheet;
  if (!hasHeader(sheet) || cols === 0) return undefined;
  return `A1:${cellAddress(cols - 1, lastFilteredRow(sheet))}`;
}

/** The rows that are repeated on each printed page, or undefined if the sheet has no header. */
export function printTitles(sheet: Sheet): string | undefined {
  return hasHeader(sheet) && sheet.rows.length > 1 ? '$1:$1' : undefined;
}

function usedRange({ cols, rows }: Sheet): string | undefined {
  return cols > 0 ? `A1:${cellAddress(cols - 1, rows.length - 1)}` : undefined;
}

function hasHeader({ header, rows }: Sheet): boolean {
  return header && rows.length > 0;
}

function isHeaderRow({ header }: Sheet, row: number): boolean {
  return header && row === 0;
}

function columnFormatId(sheet: Sheet, col: number): number {
  const format = sheet.formats[col] ?? 'general';
  const needsDecimals =
    format === 'percent' &&
    sheet.rows.some((cells, row) => !isHeaderRow(sheet, row) && isFractionalPercent(cells[col]));
  return needsDecimals ? FORMAT_ID.finePercent : FORMAT_ID[format];
}

function isFractionalPercent(cell: Cell | null | undefined): boolean {
  const value = cell?.t === 'num' ? cell.n : cell?.t === 'formula' ? cell.result : undefined;
  return typeof value === 'number' && Math.abs(value * 100 - Math.round(value * 100)) > 1e-9;
}

function cellFormatId(cell: Cell, isHeader: boolean, columnFormat: number = FORMAT_ID.general): number {
  if (cell.t === 'date' || (cell.t === 'formula' && cell.days === 1)) return FORMAT_ID.date;
  const format = !isHeader && (cell.t === 'num' || cell.t === 'formula') ? columnFormat : FORMAT_ID.general;
  if (format === FORMAT_ID.currency_eur && isUnitPrice(cell)) return FORMAT_ID.fineEur;
  if (format === FORMAT_ID.number && isUnitPrice(cell)) return FORMAT_ID.fineNumber;
  const isLong = format === FORMAT_ID.general && cell.t === 'num' && /^\d{12,15}$/.test(String(cell.n));
  return isLong ? FORMAT_ID.digits : format;
}

/**
 * Whether a cell holds a small number of three or four decimals, such as the price of a word or a kilowatt hour, which
 * two decimals would change. A calculated amount does not count, but one that was looked up in a list of prices does.
 */
function isUnitPrice(cell: Cell): boolean {
  const isCopy = cell.t === 'formula' && (cell.ast?.t === 'ref' || /^=?VLOOKUP\([^()]*\)$/.test(cell.text));
  const value = cell.t === 'num' ? cell.n : isCopy ? cell.result : undefined;
  if (typeof value !== 'number' || Math.abs(value) >= 10) return false;
  return Number(value.toFixed(2)) !== value && Number(value.toFixed(4)) === value;
}

function columnWidths(sheet: Sheet, formatIds: readonly number[]): number[] {
  return Array.from({ length: Math.max(sheet.cols, sheet.widths.length) }, (_, col) => {
    const given = sheet.widths[col];
    if (!given) return autoWidth(longestCell(sheet, col, formatIds[col]));
    // A text that is too long wraps, but a number or a date appears as "########".
    return Math.max(given, fittingWidth(longestCell(sheet, col, formatIds[col], (cell) => !isText(cell))));
  });
}

function isText(cell: Cell): boolean {
  return cell.t === 'str' || (cell.t === 'formula' && typeof cell.result === 'string');
}

function columnsXml(widths: readonly number[]): string {
  const columns = widths.map(
    (width, col) => `<col min="${col + 1}" max="${col + 1}" width="${width}" customWidth="1"/>`,
  );
  return columns.length > 0 ? `<cols>${columns.join('')}</cols>` : '';
}

function longestCell(
  sheet: Sheet,
  col: number,
  columnFormat: number | undefined,
  counts: (cell: Cell) => boolean = () => true,
): number {
  return sheet.rows.reduce((longest, cells, row) => {
    const cell = cells[col];
    if (!cell || !counts(cell)) return longest;
    return Math.max(longest, shownLength(cell, cellFormatId(cell, isHeaderRow(sheet, row), columnFormat)));
  }, 0);
}

/** Returns the XML of a row. Empty if the row has no content. */
function rowXml(
  sheet: Sheet,
  row: number,
  { formatIds, widths }: { formatIds: readonly number[]; widths: readonly number[] },
  tables: SharedTables,
): string {
  const isHeader = isHeaderRow(sheet, row);
  const given = sheet.rows[row] ?? [];
  const lines = linesOf(given, widths);
  const cells = given.map((cell, col) => {
    if (!cell) return '';
    const hasQuotePrefix = cell.t === 'str' && FORMULA_LIKE.test(cell.s);
    const style = tables.styles.indexOf(
      isHeader,
      cellFormatId(cell, isHeader, formatIds[col]),
      hasQuotePrefix,
      lines > 1,
    );
    return cellXml(cell, `r="${cellAddress(col, row)}"${style ? ` s="${style}"` : ''}`, tables.strings);
  });
  const content = cells.join('');
  // Not every application makes a row as high as its texts.
  const height = lines > 1 ? ` ht="${Math.min(LINE_HEIGHT * lines, HEIGHT_MAX)}"` : '';
  return content && `<row r="${row + 1}"${height}>${content}</row>`;
}

/**
 * The number of lines that a row needs so that the next cell cuts off no text. A title that stands alone runs on over the
 * empty cells beside it.
 */
function linesOf(cells: Sheet['rows'][number], widths: readonly number[]): number {
  const isTitle = cells.filter(Boolean).length === 1;
  const lines = cells.map((cell, col) => {
    if (cell?.t !== 'str') return 1;
    const width = isTitle ? Number.POSITIVE_INFINITY : (widths[col] ?? 0);
    return cell.s
      .split('\n')
      .reduce((sum, line) => sum + (line.length > width ? wrappedLines(line, width * DIGIT_WIDTH) : 1), 0);
  });
  return Math.max(...lines);
}

function cellXml(cell: Cell, attributes: string, strings: Strings): string {
  switch (cell.t) {
    case 'num':
    case 'date':
      return `<c ${attributes}><v>${cell.n}</v></c>`;
    case 'bool':
      return `<c ${attributes} t="b"><v>${cell.b ? 1 : 0}</v></c>`;
    case 'str':
      return `<c ${attributes} t="s"><v>${strings.indexOf(cell.s)}</v></c>`;
    case 'formula': {
      const formula = `<f>${esc(cell.text)}</f>`;
      const { result } = cell;
      if (typeof result === 'string') return `<c ${attributes} t="str">${formula}<v>${esc(result)}</v></c>`;
      if (typeof result === 'boolean') return `<c ${attributes} t="b">${formula}<v>${result ? 1 : 0}</v></c>`;
      return `<c ${attributes}>${formula}${result === undefined ? '' : `<v>${round15(result)}</v>`}</c>`;
    }
  }
}
