import { sizeText, thousands } from '@norv/shared/format';
import { type Fields, isRecord, parseJson } from '@norv/shared/json';
import { cutWithEllipsis } from '@norv/shared/text';
import { clean } from '../ooxml/text.ts';
import { type Cell, readCell } from './cell.ts';
import { refuse } from './errors.ts';
import { compileFormula } from './formula/index.ts';
import { COLUMN_FORMATS, type ColumnFormat, SPREADSHEET_LIMITS as LIMITS } from './limits.ts';
import { fold, XSTRING_ESCAPE } from './names.ts';

/** A validated sheet with its final name. */
export interface Sheet {
  name: string;
  rows: (Cell | null)[][];
  header: boolean;
  /** Per column. Null, like a missing entry, means an automatic width or no format. */
  widths: (number | null)[];
  formats: (ColumnFormat | null)[];
  /** The length of the longest row, including its trailing empty cells. */
  cols: number;
}

/** The totals so far, for limits that apply to the whole workbook. */
interface Totals {
  cells: number;
  formulaLength: number;
}

const SHEET_NAME_MAX = 31;
const RESERVED_NAMES = ['history', 'verlauf'];
const WIDTH_MAX = 255;
const EXCERPT_MAX = 40;

/**
 * Validates the agent's sheets, given as JSON text or as a parsed list, and compiles their formulas. The first fault
 * throws `SpreadsheetError`.
 */
export function readSheets(input: unknown): Sheet[] {
  const given = sheetObjects(input);
  const totals: Totals = { cells: 0, formulaLength: 0 };
  const sheets = sheetNames(given).map((name, index) => readSheet(given[index] ?? {}, name, totals));
  if (!sheets.some(({ rows }) => rows.some((row) => row.some(Boolean)))) {
    refuse('Die Tabelle ist leer — rows enthält keine Zelle mit Inhalt.');
  }
  compileFormulas(sheets);
  return sheets;
}

function sheetObjects(input: unknown): Fields[] {
  const list = typeof input === 'string' ? parseJson(input) : input;
  if (typeof input === 'string' && list === undefined) refuse('sheets ist kein gültiges JSON.');
  if (!Array.isArray(list) || list.length === 0) {
    refuse('sheets fehlt — mindestens ein Blatt mit rows angeben.');
  }
  if (list.length > LIMITS.sheets) refuse(`Zu viele Blätter ${overLimit(list.length, LIMITS.sheets)}.`);
  return Array.from(list, (sheet, index) =>
    isRecord(sheet) ? sheet : refuse(`Blatt ${index + 1} ist kein Objekt mit rows.`),
  );
}

/**
 * Returns the final name of every sheet. One without a name gets the next free name of "Tabelle1", "Tabelle2" and so
 * on.
 */
function sheetNames(sheets: readonly Fields[]): string[] {
  const names = sheets.map(({ name }, index) => givenName(name, index));
  const taken = new Set<string>();
  for (const name of names.filter(Boolean)) {
    if (taken.has(fold(name))) {
      refuse(`Blattname „${name}“ kommt doppelt vor (Groß-/Kleinschreibung zählt nicht).`);
    }
    taken.add(fold(name));
  }
  let counter = 1;
  return names.map((name) => {
    if (name) return name;
    while (taken.has(fold(`Tabelle${counter}`))) counter++;
    return `Tabelle${counter++}`;
  });
}

/** The checked name of a sheet, or an empty text if it has none. */
function givenName(value: unknown, index: number): string {
  if (value === null || value === undefined) return '';
  if (typeof value !== 'string') refuse(`Blatt ${index + 1}: name muss Text sein.`);
  const name = clean(value.normalize('NFC'))
    .replace(/[\t\n\r\x7f]/g, '')
    .trim();
  const fault = nameFault(name);
  if (fault) refuse(`Blattname „${name}“ ${fault}.`);
  return name;
}

function nameFault(name: string): string | undefined {
  if (name.length > SHEET_NAME_MAX)
    return `ist zu lang (${name.length} Zeichen, höchstens ${SHEET_NAME_MAX})`;
  if (/[[\]:*?/\\]/.test(name)) return 'enthält ein Zeichen, das Excel nicht erlaubt ([ ] : * ? / \\)';
  if (name.startsWith("'") || name.endsWith("'")) return "darf nicht mit ' beginnen oder enden";
  if (RESERVED_NAMES.includes(fold(name))) return 'ist in Excel reserviert';
  // The name is also used in formulas, where the sequence could hide the "[" of a reference to another file.
  if (XSTRING_ESCAPE.test(name)) return 'darf kein „_xHHHH_“ enthalten — Excel liest es als Zeichencode';
  return undefined;
}

function readSheet(sheet: Fields, name: string, totals: Totals): Sheet {
  const at = `Blatt „${name}“`;
  if (!Array.isArray(sheet.rows))
    refuse(`${at}: rows fehlt (Liste von Zeilen, jede Zeile eine Liste von Zellen).`);
  if (sheet.rows.length > LIMITS.rows) {
    refuse(
      `${at}: zu viele Zeilen ${overLimit(sheet.rows.length, LIMITS.rows)} — auf mehrere Blätter oder Dateien aufteilen.`,
    );
  }
  const rows = Array.from(sheet.rows, (values, row) => readRow(values ?? [], name, row, totals));
  const { header = true } = sheet;
  if (typeof header !== 'boolean') refuse(`${at}: header muss true oder false sein.`);
  return {
    name,
    rows,
    header,
    widths: readPerColumn(sheet.widths, `${at}: widths`, readWidth),
    formats: readPerColumn(sheet.formats, `${at}: formats`, readFormat),
    cols: rows.reduce((longest, row) => Math.max(longest, row.length), 0),
  };
}

function readRow(values: unknown, sheet: string, row: number, totals: Totals): (Cell | null)[] {
  const at = `Blatt „${sheet}“, Zeile ${row + 1}`;
  if (!Array.isArray(values)) refuse(`${at}: keine Liste von Zellen.`);
  if (values.length > LIMITS.cols)
    refuse(`${at}: zu viele Spalten ${overLimit(values.length, LIMITS.cols)}.`);
  totals.cells += values.length;
  if (totals.cells > LIMITS.cells) {
    refuse(`Zu viele Zellen (mehr als ${thousands(LIMITS.cells)}) — auf mehrere Dateien aufteilen.`);
  }
  return Array.from(values, (value, col) => {
    const cell = readCell(value, { sheet, col, row });
    if (cell?.t === 'formula') totals.formulaLength += cell.source.length;
    if (totals.formulaLength > LIMITS.formulaTotal) {
      refuse(
        `Zu viel Formeltext (mehr als ${sizeText(LIMITS.formulaTotal)} insgesamt) — auf mehrere Dateien aufteilen oder Formeln kürzer fassen.`,
      );
    }
    return cell;
  });
}

/** Reads a list with one optional entry per column. `place` names the sheet and the field in messages. */
function readPerColumn<T>(
  list: unknown,
  place: string,
  readEntry: (entry: unknown, place: string) => T,
): (T | null)[] {
  if (list === null || list === undefined) return [];
  if (!Array.isArray(list)) refuse(`${place} muss eine Liste je Spalte sein.`);
  if (list.length > LIMITS.cols) refuse(`${place} hat mehr als ${thousands(LIMITS.cols)} Spalten.`);
  return Array.from(list, (entry, index) =>
    entry === null || entry === undefined ? null : readEntry(entry, `${place}[${index}]`),
  );
}

function readWidth(width: unknown, place: string): number {
  if (typeof width === 'number' && width >= 1 && width <= WIDTH_MAX) return width;
  refuse(`${place} muss zwischen 1 und ${WIDTH_MAX} (Zeichen) liegen oder null sein.`);
}

function readFormat(value: unknown, place: string): ColumnFormat {
  const format = COLUMN_FORMATS.find((name) => name === value);
  if (format) return format;
  const shown = typeof value === 'object' ? jsonExcerpt(value) : String(value);
  refuse(`${place} „${shown}“ unbekannt — erlaubt: ${COLUMN_FORMATS.join(', ')} oder null.`);
}

function jsonExcerpt(value: unknown): string {
  // Leave out values that cannot be part of the excerpt. This also prevents deeply nested input from overflowing the
  // stack.
  let visited = 0;
  const json = JSON.stringify(value, (_, inner) => (visited++ > EXCERPT_MAX ? null : inner));
  return cutWithEllipsis(json, EXCERPT_MAX);
}

function overLimit(count: number, limit: number): string {
  return `(${thousands(count)}, höchstens ${thousands(limit)})`;
}

function compileFormulas(sheets: readonly Sheet[]): void {
  const names = new Map(sheets.map(({ name }) => [fold(name), name]));
  for (const { name, rows } of sheets) {
    for (const [row, cells] of rows.entries()) {
      for (const [col, cell] of cells.entries()) {
        if (cell?.t === 'formula') compileFormula(cell, names, { sheet: name, col, row });
      }
    }
  }
}
