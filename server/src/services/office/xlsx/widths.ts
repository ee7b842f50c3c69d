import type { Cell } from './cell.ts';
import { FORMAT_ID } from './styles.ts';

const AUTO_WIDTH_MIN = 8;
const AUTO_WIDTH_MAX = 60;

const BOOLEAN_LENGTH = 6;
const DATE_LENGTH = 10;

/** Excel rounds a number without a format to this many characters. */
const GENERAL_LENGTH_MAX = 11;

/**
 * The amount that is assumed for a formula without a cached value. Excel shows "###" if a formatted number does not
 * fit, and a summary column often contains only references to other sheets.
 */
const UNKNOWN_AMOUNT = 1_000_000;
const AMOUNT_FORMATS: readonly number[] = [FORMAT_ID.integer, FORMAT_ID.number, FORMAT_ID.currency_eur];

/** The width of a column, in characters, from the largest `shownLength` of its cells. */
export function autoWidth(length: number): number {
  return Math.max(AUTO_WIDTH_MIN, fittingWidth(length));
}

/** The smallest width in which a cell of this `shownLength` fits. */
export function fittingWidth(length: number): number {
  return Math.min(AUTO_WIDTH_MAX, Math.ceil(length * 1.1) + 1);
}

/** Estimates how many characters a cell shows with this number format. */
export function shownLength(cell: Cell, formatId: number): number {
  switch (cell.t) {
    case 'str':
      return cell.s.split(/\r?\n/).reduce((longest, line) => Math.max(longest, line.length), 0);
    case 'bool':
      return BOOLEAN_LENGTH;
    case 'date':
      return DATE_LENGTH;
    case 'num':
      return numberLength(cell.n, formatId);
    case 'formula':
      if (typeof cell.result === 'string') return cell.result.length;
      if (typeof cell.result === 'boolean') return BOOLEAN_LENGTH;
      return numberLength(cell.result ?? (AMOUNT_FORMATS.includes(formatId) ? UNKNOWN_AMOUNT : 0), formatId);
  }
}

function numberLength(n: number, formatId: number): number {
  switch (formatId) {
    case FORMAT_ID.date:
      return DATE_LENGTH;
    case FORMAT_ID.currency_eur:
      return groupedLength(n, 2) + 2;
    case FORMAT_ID.number:
      return groupedLength(n, 2);
    case FORMAT_ID.fineEur:
      return groupedLength(n, 4) + 2;
    case FORMAT_ID.fineNumber:
      return groupedLength(n, 4);
    case FORMAT_ID.integer:
      return groupedLength(n, 0);
    case FORMAT_ID.percent:
      return groupedLength(100 * n, 0) + 2;
    case FORMAT_ID.finePercent:
      return groupedLength(100 * n, 2) + 2;
    case FORMAT_ID.digits:
      return String(n).length;
    default:
      return Math.min(String(n).length, GENERAL_LENGTH_MAX);
  }
}

/** The length of a number with sign, thousands separators and decimals. `Intl` would be too slow for every cell. */
function groupedLength(n: number, decimals: number): number {
  const rounded = Math.round(Math.abs(n) * 10 ** decimals) / 10 ** decimals;
  const digits = rounded < 1 ? 1 : Math.floor(Math.log10(rounded)) + 1;
  return digits + Math.floor((digits - 1) / 3) + (decimals > 0 ? decimals + 1 : 0) + (n < 0 ? 1 : 0);
}
