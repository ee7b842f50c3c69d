import { thousands } from '@norv/shared/format';

export const CSV_PREVIEW_MAX_ROWS = 5000;

/** Maximum number of columns. A broken file can have a million separators in one line. */
const MAX_COLUMNS = 1000;

/** Maximum number of characters of a quoted field. A missing end quote makes the rest of the file one field. */
const MAX_QUOTED_LENGTH = 100_000;

/** The beginning of a file, in which its separator is searched for. */
const SEPARATOR_SEARCH_LENGTH = 100_000;

/**
 * The rows of a table, the header first and at most `CSV_PREVIEW_MAX_ROWS` after it. The separator is the one that
 * splits the first line with any of them into the most pieces, and a tab for files named ".tsv".
 */
export function parseCsv(source: string, name: string): string[][] {
  const text = source.startsWith('\uFEFF') ? source.slice(1) : source;
  const separator = /\.tsv$/i.test(name) ? '\t' : findSeparator(text);
  const endOfPlainText = new RegExp(`[${separator}\\r\\n]`, 'g');
  const rows: string[][] = [];
  let row: string[] = [];
  let position = 0;

  while (position < text.length && rows.length <= CSV_PREVIEW_MAX_ROWS) {
    let end: number;
    if (row.length < MAX_COLUMNS) {
      let field = '';
      if (text[position] === '"') {
        const quoted = readQuoted(text, position);
        field = quoted.field;
        position = quoted.end;
      }
      endOfPlainText.lastIndex = position;
      end = endOfPlainText.exec(text)?.index ?? text.length;
      row.push(field + text.slice(position, end));
    } else {
      end = endOfLine(text, position, separator);
    }

    position = end + 1;
    if (text[end] === separator) {
      // A separator at the end of the text is followed by one more, empty field.
      if (position === text.length && row.length < MAX_COLUMNS) row.push('');
      continue;
    }
    if (text[end] === '\r' && text[position] === '\n') position += 1;
    rows.push(row);
    row = [];
  }
  if (row.length > 0) rows.push(row);
  return rows;
}

/** Commas in quoted headings, as in "Name, Vorname", and titles of bank statements above the table do not count. */
function findSeparator(text: string): string {
  const unquoted = text.slice(0, SEPARATOR_SEARCH_LENGTH).replace(/"[^"]*(?:"|$)/g, '');
  const line = /^.*[,;\t].*$/m.exec(unquoted)?.[0] ?? '';
  let best = { separator: ',', count: -1 };
  for (const separator of [',', ';', '\t']) {
    const count = line.split(separator).length;
    if (count > best.count) best = { separator, count };
  }
  return best.separator;
}

/**
 * Reads a field that opens with a quote at `start`. Two quotes stand for one; a missing end quote ends with the text.
 */
function readQuoted(text: string, start: number): { field: string; end: number } {
  let quote = text.indexOf('"', start + 1);
  while (quote >= 0 && text[quote + 1] === '"') quote = text.indexOf('"', quote + 2);
  const end = quote < 0 ? text.length : quote;
  const field = text.slice(start + 1, Math.min(end, start + 1 + MAX_QUOTED_LENGTH)).replaceAll('""', '"');
  return { field, end: quote < 0 ? end : end + 1 };
}

/**
 * The end of the line whose next field starts at `start`. Line ends in quoted fields don't count. One pass over the
 * characters, because a broken file can have millions of fields in one line.
 */
function endOfLine(text: string, start: number, separator: string): number {
  const quote = 34;
  const separatorCode = separator.charCodeAt(0);
  let isFieldStart = true;
  let isQuoted = false;
  for (let at = start; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (isQuoted) {
      if (code !== quote) continue;
      if (text.charCodeAt(at + 1) === quote) at += 1;
      else isQuoted = false;
    } else if (code === 10 || code === 13) {
      return at;
    } else {
      isQuoted = isFieldStart && code === quote;
      isFieldStart = code === separatorCode;
    }
  }
  return text.length;
}

const DECIMAL_COMMA = /,\d{1,2}$/;
const GROUPED_BY_POINTS = /^-?\d{1,3}(\.\d{3})+$/;

/**
 * The number in a cell, or undefined. "1.234" is one thousand and more when the cell has a euro sign or
 * `isGerman` says that the column has decimal commas, and else 1.234.
 */
export function parseNumberCell(text: string, isGerman = false): number | undefined {
  if (text.length > 100) return undefined;
  const cell = text.replace(/[\s€%]/g, '');
  if (cell === '') return undefined;
  const plain = DECIMAL_COMMA.test(cell)
    ? cell.replaceAll('.', '').replace(',', '.')
    : (isGerman || text.includes('€')) && GROUPED_BY_POINTS.test(cell)
      ? cell.replaceAll('.', '')
      : cell.replaceAll(',', '');
  const value = Number(plain);
  return Number.isFinite(value) ? value : undefined;
}

export interface CsvSort {
  column: number;
  descending: boolean;
}

const collator = new Intl.Collator('de', { numeric: true, sensitivity: 'base' });

/** The rows ordered by one column: as numbers when every filled cell of it is one, with empty cells first. */
export function sortRows(rows: readonly string[][], { column, descending }: CsvSort): string[][] {
  const cells = rows.map((row) => row[column] ?? '');
  const isGerman = cells.some(
    (cell) => cell.length <= 100 && DECIMAL_COMMA.test(cell.replace(/[\s€%]/g, '')),
  );
  const numbers = cells.map((cell) =>
    cell.trim() === '' ? Number.NEGATIVE_INFINITY : parseNumberCell(cell, isGerman),
  );
  const compare = numbers.every((value) => value !== undefined)
    ? (a: number, b: number) => compareNumbers(numbers[a] ?? 0, numbers[b] ?? 0)
    : (a: number, b: number) => collator.compare(cells[a] ?? '', cells[b] ?? '');
  const order = rows.map((_, index) => index);
  order.sort((a, b) => (descending ? compare(b, a) : compare(a, b)));
  return order.flatMap((index) => (rows[index] ? [rows[index]] : []));
}

/** A difference would be NaN for two empty cells. */
function compareNumbers(a: number, b: number): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

/**
 * The order after a click on a column: first ascending, then descending, and with the third click the file's own
 * order.
 */
export function nextSort(sort: CsvSort | null, column: number): CsvSort | null {
  if (sort?.column !== column) return { column, descending: false };
  return sort.descending ? null : { column, descending: true };
}

/** "12 Zeilen · 3 Spalten" */
export function tableSizeText(rows: number, columns: number): string {
  return `${thousands(rows)} Zeilen · ${columns} Spalten`;
}
