/** Reads the visible sheets of an Excel workbook as texts, with the values that Excel calculated when it was saved. */

import { cellAddress, colIndex, columnLetters } from '@norv/shared/format';
import type { XlsxPreview } from '@norv/shared/records/files';
import { cutWithEllipsis, raiseDigits } from '@norv/shared/text';
import { OutputBudget } from './output.ts';
import { isOfType, OfficePackage } from './package.ts';
import { ColoredCells } from './xlsx-colors.ts';
import {
  type CellFormat,
  cellFormats,
  exactNumber,
  excelTime,
  formatNumber,
  hasStrike,
  plainNumber,
} from './xlsx-formats.ts';
import { filledFormula } from './xlsx-formulas.ts';
import { attr, decode, elements, first, RAW_FACTOR, without, type XmlElement } from './xml.ts';
import { ZipError } from './zip.ts';

const MIB = 1024 * 1024;
const XLSX_UNPACKED_MAX = 100 * MIB;
/** About 1.4 million cells. With it, a child needs about 550 MB at most. */
const XLSX_PART_MAX = 48 * MIB;
const XLSX_OUTPUT_MAX = 5 * MIB;
const SHEETS_MAX = 20;
const ROWS_MAX = 1000;
const COLS_MAX = 50;
/** The most characters that Excel takes in a cell, so that agents read whole notes and answers. */
const CELL_MAX = 32_767;
const NOTES_MAX = 200;
/** The column XFD, the last one that Excel has. */
const LAST_COLUMN = 16_383;
const RAW_MAX = CELL_MAX * RAW_FACTOR;
/** Matches a formula whose result depends on the present day. */
const DAY_FUNCTION = /\b(?:TODAY|NOW)\(/;

/** The estimated bytes of quotes, commas and brackets per text in the JSON answer. */
const TEXT_OVERHEAD = 4;
const POSITION_BYTES = 12;
const FILLER_BYTES = 3;

type Sheet = XlsxPreview['sheets'][number];

interface Workbook {
  is1904: boolean;
  sharedText: (index: number, isStruck: boolean) => CellText;
  formats: CellFormat[];
  budget: OutputBudget;
}

interface CellText {
  text: string;
  /** Whether the whole text is crossed out. */
  isStruck: boolean;
}

/** The first formula of a group of cells that share it, and the place of the cell that has it. */
interface SharedFormula {
  formula: string;
  row: number;
  column: number;
}

export function renderXlsx(
  data: Buffer,
  unpackedMax = XLSX_UNPACKED_MAX,
  outputMax = XLSX_OUTPUT_MAX,
): Omit<XlsxPreview, 'kind'> {
  const parts = new OfficePackage(data, {
    unpackedMax,
    partMax: XLSX_PART_MAX,
    exhausted: 'Tabelle entpackt zu groß',
  });
  const xml = parts.read('xl/workbook.xml');
  if (!xml) throw new ZipError('invalid', 'Keine Excel-Arbeitsmappe (xl/workbook.xml fehlt)');
  const date1904 = attr(first(xml, 'workbookPr')?.tag ?? '', 'date1904', true);
  const sheetPaths = relationshipPaths(parts.read('xl/_rels/workbook.xml.rels') ?? '');
  const budget = new OutputBudget(outputMax);
  const workbook: Workbook = {
    is1904: date1904 === '1' || date1904 === 'true',
    sharedText: sharedTexts(parts.read('xl/sharedStrings.xml') ?? ''),
    formats: cellFormats(parts.read('xl/styles.xml') ?? '', parts.read('xl/theme/theme1.xml') ?? ''),
    budget,
  };

  const sheets: Sheet[] = [];
  const hiddenSheets: string[] = [];
  let truncated = false;
  for (const { tag } of elements(xml, 'sheet')) {
    const name = cutWithEllipsis(attr(tag, 'name', true) ?? `Blatt ${sheets.length + 1}`, CELL_MAX);
    if (['hidden', 'veryHidden'].includes(attr(tag, 'state', true) ?? '')) {
      if (budget.spend(name, TEXT_OVERHEAD)) hiddenSheets.push(name);
      continue;
    }
    const path = sheetPaths.get(attr(tag, 'id', true) ?? '');
    const part = readSheetPart(parts, path);
    if (!part) continue;
    truncated = sheets.length === SHEETS_MAX || !budget.spend(name, TEXT_OVERHEAD);
    if (truncated) break;
    const sheet: Sheet = { name, rows: [], formulas: {}, truncated: part.cut };
    sheets.push(sheet);
    const columns = hiddenColumns(part.xml);
    if (columns.length > 0) sheet.hidden = columns;
    const colored = new ColoredCells();
    fillSheet(sheet, part.xml, workbook, colored);
    const colors = colored.lines().filter((line) => budget.spend(line, TEXT_OVERHEAD));
    if (colors.length > 0) sheet.colors = colors;
    const merged = mergedRanges(part.xml).filter(([, range]) => budget.spend(range, POSITION_BYTES));
    if (merged.length > 0) sheet.merged = Object.fromEntries(merged);
    const notes = cellNotes(parts, part.xml, path ?? '').filter((note) => budget.spend(note, TEXT_OVERHEAD));
    if (notes.length > 0) sheet.notes = notes;
  }
  if (sheets.length === 0) throw new ZipError('invalid', 'Keine Tabellenblätter gefunden');
  return { sheets, truncated, ...(hiddenSheets.length > 0 && { hiddenSheets }) };
}

function relationshipPaths(xml: string): Map<string, string> {
  const paths = new Map<string, string>();
  for (const { tag } of elements(xml, 'Relationship')) {
    const [id, target] = [attr(tag, 'Id', true), attr(tag, 'Target', true)];
    if (id && target) paths.set(id, target.startsWith('/') ? target.slice(1) : `xl/${target}`);
  }
  return paths;
}

/**
 * Reads a sheet. If the part is cut, the last incomplete row is left out, because half a cell would show a wrong
 * number.
 */
function readSheetPart(
  parts: OfficePackage,
  path: string | undefined,
): { xml: string; cut: boolean } | undefined {
  const part = path === undefined ? undefined : parts.readBeginning(path);
  if (!part?.xml) return undefined;
  if (!part.cut) return part;
  const lastRowEnd = part.xml.lastIndexOf('</row>');
  if (lastRowEnd < 0) throw new ZipError('too-large', `${path}: entpackt zu groß`);
  return { xml: part.xml.slice(0, lastRowEnd + '</row>'.length), cut: true };
}

/** The ranges of merged cells, each behind the position of its first cell, which alone has a value. */
function mergedRanges(xml: string): [position: string, range: string][] {
  return Array.from(elements(first(xml, 'mergeCells')?.body ?? '', 'mergeCell'), ({ tag }) => {
    const range = attr(tag, 'ref', true) ?? '';
    return [`${Number(/\d+/.exec(range)?.[0]) - 1}:${columnOf(range)}`, range];
  });
}

/** The letters of the columns that Excel does not show. */
function hiddenColumns(xml: string): string[] {
  return [...elements(first(xml, 'cols')?.body ?? '', 'col')].filter(isHidden).flatMap(({ tag }) => {
    const start = Number(attr(tag, 'min', true)) - 1;
    const end = Math.min(Number(attr(tag, 'max', true)), COLS_MAX);
    return Array.from({ length: Math.max(0, end - start) || 0 }, (_, index) => columnLetters(start + index));
  });
}

function isHidden({ tag }: XmlElement): boolean {
  return ['1', 'true'].includes(attr(tag, 'hidden', true) ?? '');
}

/**
 * The notes that people have put on cells, and the text boxes and tick boxes over them, each after the name of its
 * cell.
 */
function cellNotes(parts: OfficePackage, sheet: string, sheetPath: string): string[] {
  const related = parts.relationships(sheetPath);
  const readRelated = (type: string) => {
    const part = [...related.values()].find(isOfType(type));
    return (part && parts.read(part.path)) ?? '';
  };
  const comments = Array.from(elements(readRelated('comments'), 'comment'), ({ tag, body }) => ({
    cell: attr(tag, 'ref', true),
    text: richText(body).text,
  }));
  const drawing = readRelated('drawing');
  const ticks = new Map<string | null, string>();
  for (const { tag } of [...elements(sheet, 'control')].slice(0, NOTES_MAX)) {
    const path = related.get(attr(tag, 'id') ?? '')?.path;
    const control = first((path && parts.read(path)) ?? '', 'formControlPr')?.tag ?? '';
    if (!['CheckBox', 'Radio'].includes(attr(control, 'objectType') ?? '')) continue;
    ticks.set(attr(tag, 'shapeId'), attr(control, 'checked') === 'Checked' ? '☒ ' : '☐ ');
  }
  const boxes = ['twoCellAnchor', 'oneCellAnchor'].flatMap((anchor) =>
    Array.from(elements(drawing, anchor), ({ body }) => {
      const [column = 0, row = 0] = ['col', 'row'].map((side) => Number(first(body, side)?.body) || 0);
      const tick = ticks.get(attr(first(body, 'cNvPr')?.tag ?? '', 'id')) ?? '';
      const lines = Array.from(elements(body, 'p'), (paragraph) => richText(paragraph.body).text);
      return { cell: cellAddress(Math.min(column, LAST_COLUMN), row), text: (tick + lines.join(' ')).trim() };
    }),
  );
  return [...comments, ...boxes.filter(({ text }) => text !== '')]
    .slice(0, NOTES_MAX)
    .map(({ cell, text }) => `${cell}: ${cutWithEllipsis(text, CELL_MAX)}`);
}

/**
 * Returns a function that reads a shared text on first use. A workbook can have a million of them and show only a
 * few.
 */
function sharedTexts(xml: string): Workbook['sharedText'] {
  const bodies = Array.from(elements(xml, 'si'), ({ body }) => body);
  const texts = { struck: new Map<number, CellText>(), plain: new Map<number, CellText>() };
  return (index, isStruck) => {
    const known = isStruck ? texts.struck : texts.plain;
    const text = known.get(index) ?? richText(bodies[index] ?? '', isStruck);
    known.set(index, text);
    return text;
  };
}

/**
 * Joins the runs of a text, without the phonetic hints for Japanese. Marks a part that is crossed out, as in
 * "~~12~~ 6", and keeps raised digits apart from a number before them. `isStruck` says whether the cell's format
 * crosses out its text, which holds for runs without a format of their own.
 */
function richText(xml: string, isStruck = false): CellText {
  const plain = without(xml, 'rPh');
  const runs = first(plain, 'r') ? elements(plain, 'r') : [{ body: plain }];
  const parts: CellText[] = [];
  let length = 0;
  for (const { body } of runs) {
    const format = first(body, 'rPr')?.body;
    const raw = Array.from(elements(body, 't'), ({ body }) => decode(body.slice(0, RAW_MAX), true)).join('');
    const isRaised = format?.includes('"superscript"');
    parts.push({
      text: isRaised ? raiseDigits(raw) : raw,
      isStruck: format === undefined ? isStruck : hasStrike(format),
    });
    length += raw.length;
    if (length > CELL_MAX) break;
  }
  const written = parts.filter(({ text }) => text.trim() !== '');
  const isWhole = written.every((part) => part.isStruck === written[0]?.isStruck);
  const texts = parts.map((part) => (part.isStruck && !isWhole ? `~~${part.text}~~` : part.text));
  return {
    text: texts.join('').replaceAll('~~~~', ''),
    isStruck: isWhole && (written[0]?.isStruck ?? false),
  };
}

/** Adds the rows to the sheet, until the sheet ends or a limit is reached. */
function fillSheet(sheet: Sheet, xml: string, workbook: Workbook, colored: ColoredCells): void {
  const { budget } = workbook;
  const { rows, formulas } = sheet;
  const shared = new Map<string, SharedFormula>();
  let rowIndex = -1;
  for (const row of elements(xml, 'row')) {
    rowIndex = rowIndexOf(row.tag) ?? rowIndex + 1;
    if (rowIndex >= ROWS_MAX) {
      sheet.truncated = true;
      return;
    }
    const cells: string[] = [];
    let columnIndex = -1;
    for (const cell of elements(row.body, 'c')) {
      const reference = attr(cell.tag, 'r', true);
      const column = reference === null ? columnIndex + 1 : columnOf(reference);
      if (column === undefined) continue;
      columnIndex = column;
      if (column >= COLS_MAX) {
        sheet.truncated = true;
        continue;
      }
      const format = workbook.formats[Number(attr(cell.tag, 's', true) ?? Number.NaN)];
      for (const color of format?.colors ?? []) colored.add(color, rowIndex, column);
      const { value, isStruck, exact, formula } = readCell(
        cell,
        format,
        [rowIndex, column],
        shared,
        workbook,
      );
      const hasRoom =
        budget.spend(value, TEXT_OVERHEAD + (isStruck ? POSITION_BYTES : 0)) &&
        [exact, formula].every(
          (text) => text === undefined || budget.spend(text, TEXT_OVERHEAD + POSITION_BYTES),
        );
      if (!hasRoom) break;
      fillUpTo(cells, column, () => '', budget);
      cells[column] = value;
      if (formula !== undefined) formulas[`${rowIndex}:${column}`] = formula;
      if (formula && DAY_FUNCTION.test(formula)) sheet.dependsOnDay = true;
      if (exact !== undefined) {
        sheet.exact ??= {};
        sheet.exact[`${rowIndex}:${column}`] = exact;
      }
      if (isStruck) {
        sheet.struck ??= {};
        sheet.struck[`${rowIndex}:${column}`] = true;
      }
    }
    fillUpTo(rows, rowIndex, () => [], budget);
    rows[rowIndex] = cells;
    if (cells.length > 0 && isHidden(row)) {
      sheet.hidden ??= [];
      sheet.hidden.push(String(rowIndex + 1));
    }
    if (budget.isExhausted) {
      sheet.truncated = true;
      return;
    }
  }
}

function fillUpTo<T>(list: T[], length: number, createFiller: () => T, budget: OutputBudget): void {
  while (list.length < length) {
    list.push(createFiller());
    budget.spend('', FILLER_BYTES);
  }
}

function rowIndexOf(tag: string): number | undefined {
  const row = Number(attr(tag, 'r', true) ?? 0);
  return Number.isInteger(row) && row >= 1 ? row - 1 : undefined;
}

/** The column index in a reference such as "AB12". */
function columnOf(reference: string): number | undefined {
  const letters = /^[a-z]+/i.exec(reference)?.[0];
  return letters ? colIndex(letters) : undefined;
}

function readCell(
  { tag, body }: XmlElement,
  format: CellFormat | undefined,
  place: [row: number, column: number],
  shared: Map<string, SharedFormula>,
  workbook: Workbook,
): { value: string; isStruck: boolean; exact?: string; formula?: string } {
  const type = attr(tag, 't', true);
  let stored = first(body, 'v')?.body;
  // Some programs write an empty value for each formula that they did not calculate.
  if (stored === '' && type !== 'str') stored = undefined;
  const { text: value, isStruck } = cellText(type, stored, format, body, workbook);
  const formula = cellFormula(first(body, 'f'), place, shared);
  if (formula !== undefined && stored === undefined && value === '')
    return { value: formula, isStruck, formula };
  // A new version of the file gets the formula itself, which calculates the exact number again.
  const isNumber = formula === undefined && stored !== undefined && (type ?? 'n') === 'n';
  const exact = isNumber && format?.number ? exactNumber(Number(stored), format.number) : undefined;
  return { value: cutWithEllipsis(value, CELL_MAX), isStruck: isStruck && value !== '', exact, formula };
}

function cellText(
  type: string | null,
  stored: string | undefined,
  format: CellFormat | undefined,
  body: string,
  { sharedText, is1904 }: Workbook,
): CellText {
  const isStruck = format?.isStruck === true;
  if (type === 'inlineStr') return richText(body, isStruck);
  if (type === 's' && stored !== undefined) return sharedText(Number(stored), isStruck);
  return { text: cellValue(type, stored, format, is1904), isStruck };
}

function cellValue(
  type: string | null,
  stored: string | undefined,
  format: CellFormat | undefined,
  is1904: boolean,
): string {
  if (type === 'b') return stored === '1' ? 'WAHR' : 'FALSCH';
  if (stored === undefined) return '';
  const text = decode(stored.slice(0, RAW_MAX), true);
  const number = Number(text);
  if (type === 'str' || type === 'e' || text.trim() === '' || !Number.isFinite(number)) return text;
  if (format?.time) return excelTime(number, format.time, is1904);
  return format?.number ? formatNumber(number, format.number) : plainNumber(text);
}

function cellFormula(
  element: XmlElement | undefined,
  [row, column]: [row: number, column: number],
  shared: Map<string, SharedFormula>,
): string | undefined {
  if (!element) return undefined;
  const group = attr(element.tag, 'si', true);
  const text = decode(element.body.slice(0, RAW_MAX), true);
  if (text.trim() !== '') {
    // Remove the prefixes of newer functions, which Excel itself does not show.
    const formula = cutWithEllipsis(`=${text.replace(/_xlfn\.(?:_xlws\.)?/gi, '')}`, CELL_MAX);
    if (group !== null) shared.set(group, { formula, row, column });
    return formula;
  }
  const start = group === null ? undefined : shared.get(group);
  return (
    start && cutWithEllipsis(filledFormula(start.formula, column - start.column, row - start.row), CELL_MAX)
  );
}
