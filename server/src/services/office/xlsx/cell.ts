import { thousands } from '@norv/shared/format';
import { isRecord } from '@norv/shared/json';
import { clean } from '../ooxml/text.ts';
import { type CellPosition, refuseCell } from './errors.ts';
import { type FormulaCell, prepareSource } from './formula/index.ts';

/** A cell with content. An empty cell is null. The `n` of a date is its serial number. */
export type Cell =
  { t: 'num' | 'date'; n: number } | { t: 'str'; s: string } | { t: 'bool'; b: boolean } | FormulaCell;

/** Excel's limit for the characters of one cell. */
const TEXT_MAX = 32_767;

const DATE = /^(\d{4})-(\d{2})-(\d{2})$/;
/** A date as Germans write it, and as agents read it in people's files. As a text, it would never be overdue. */
const GERMAN_DATE = /^(\d{1,2})\.(\d{1,2})\.(\d{4})$/;
const DAY_MS = 24 * 60 * 60 * 1000;
const SERIAL_EPOCH = Date.UTC(1899, 11, 30);
const MARCH_1900 = Date.UTC(1900, 2, 1);

/** Turns one JSON value into a cell. A formula is not compiled yet. Throws `SpreadsheetError`. */
export function readCell(value: unknown, position: CellPosition): Cell | null {
  if (value === null || value === undefined) return null;
  if (typeof value === 'boolean') return { t: 'bool', b: value };
  if (typeof value === 'string') return readText(clean(value), position);
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) refuseCell(position, `Zahl ist ungültig (${value}).`);
    return { t: 'num', n: value === 0 ? 0 : value };
  }
  if (isRecord(value) && typeof value.formula === 'string') {
    return { t: 'formula', source: prepareSource(value.formula, position), ast: undefined, text: '' };
  }
  refuseCell(
    position,
    'unbekannter Zellwert — erlaubt sind Zahl, Text, true/false, null oder { "formula": "SUM(B2:B9)" }.',
  );
}

function readText(text: string, position: CellPosition): Cell | null {
  if (!text) return null;
  if (text.length > TEXT_MAX) {
    refuseCell(
      position,
      `Text zu lang (${thousands(text.length)} Zeichen, höchstens ${thousands(TEXT_MAX)} — Grenze von Excel).`,
    );
  }
  const serial = dateSerial(text);
  return serial === undefined ? { t: 'str', s: text } : { t: 'date', n: serial };
}

/** The serial number of a text that is a calendar day from 1900 on, or undefined for any other text. */
export function dateSerial(text: string): number | undefined {
  const parts = DATE.exec(text)?.slice(1) ?? GERMAN_DATE.exec(text)?.slice(1).reverse();
  if (!parts) return undefined;
  const [year = 0, month = 0, day = 0] = parts.map(Number);
  const time = Date.UTC(year, month - 1, day);
  // `Date.UTC` moves a day that does not exist, such as 30 February, into another month.
  if (year < 1900 || new Date(time).getUTCMonth() !== month - 1) return undefined;
  // Excel counts 29 February 1900, although that day never existed.
  return (time - SERIAL_EPOCH) / DAY_MS - (time < MARCH_1900 ? 1 : 0);
}

/**
 * The serial number of the same day so many months later, or of that month's last day if it is shorter or `isEnd` is
 * set. Undefined for the first days of 1900, which Excel counts differently, and beyond the year 9999.
 */
export function monthsLater(serial: number, months: number, isEnd = false): number | undefined {
  const date = new Date(SERIAL_EPOCH + Math.trunc(serial) * DAY_MS);
  const month = date.getUTCMonth() + Math.trunc(months);
  const end = new Date(Date.UTC(date.getUTCFullYear(), month + 1, 0));
  const day = isEnd ? end.getUTCDate() : Math.min(date.getUTCDate(), end.getUTCDate());
  const later = (end.setUTCDate(day) - SERIAL_EPOCH) / DAY_MS;
  return [serial, later].every((one) => one > 60 && one < 2_958_466) ? later : undefined;
}
