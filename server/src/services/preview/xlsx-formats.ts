/** Formats Excel's numbers for German readers: dates, times, durations, percentages and amounts in euro. */
import { fillColors, fontColor, themeColors } from './xlsx-colors.ts';
import { attr, elements, first } from './xml.ts';

export interface TimeFormat {
  date: boolean;
  time: boolean;
  seconds: boolean;
  /** The unit in which a duration keeps counting, such as hours beyond 24. */
  elapsed?: 'h' | 'm' | 's';
}

export interface NumberFormat {
  kind: 'plain' | 'percent' | 'eur';
  /** The sign or code of an amount that is not in euro, such as "CHF". */
  currency?: string;
  decimals: number;
  /** The number of decimals that are always shown, if the others may be missing, as in `0.00##`. */
  decimalsMin?: number;
  /** Whether there are points between the thousands. */
  grouped?: boolean;
  /** The number of digits before the comma that zeros fill up, as in the postal code 01067. */
  filled?: number;
  /** The text right before the digits, as in the invoice number RE-0123. */
  prefix?: string;
  /** The text right behind the digits, such as the unit in "12 Kartons". */
  suffix?: string;
}

export interface CellFormat {
  time?: TimeFormat;
  number?: NumberFormat;
  /** Whether the cell is crossed out. */
  isStruck?: true;
  /** The colours of the cell and of its text, in words. Missing if both are ordinary. */
  colors?: string[];
}

const DATE: CellFormat = { time: { date: true, time: false, seconds: false } };
const TIME: CellFormat = { time: { date: false, time: true, seconds: false } };
const TIME_WITH_SECONDS: CellFormat = { time: { date: false, time: true, seconds: true } };

/** The built-in formats, which files name only by id (ECMA-376 Part 1, 18.8.30). */
const BUILTIN = new Map<string, CellFormat>([
  ['1', { number: { kind: 'plain', decimals: 0, grouped: false } }],
  ['2', { number: { kind: 'plain', decimals: 2, grouped: false } }],
  ['3', { number: { kind: 'plain', decimals: 0 } }],
  ['4', { number: { kind: 'plain', decimals: 2 } }],
  ['9', { number: { kind: 'percent', decimals: 0 } }],
  ['10', { number: { kind: 'percent', decimals: 2 } }],
  ['14', DATE],
  ['15', DATE],
  ['16', DATE],
  ['17', DATE],
  ['18', TIME],
  ['19', TIME_WITH_SECONDS],
  ['20', TIME],
  ['21', TIME_WITH_SECONDS],
  ['22', { time: { date: true, time: true, seconds: false } }],
  ['45', TIME_WITH_SECONDS],
  ['46', { time: { date: false, time: true, seconds: true, elapsed: 'h' } }],
  ['47', TIME_WITH_SECONDS],
]);

/** A currency, also in thousands or millions, or for a unit, as in "T€", "Mio. €", "€/m²" and "€/Std.". */
const CURRENCY =
  /(?:(?<!\p{L})(?:[Tk]|(?:Tsd|Mio|Mrd)\.?) ?)?(?:€|\$|£|(?:CHF|EUR|GBP|USD)\b)(?: ?\/ ?\p{L}[\p{L}²³.]*)?/u;
const DECIMALS_MAX = 4;
/** The most digits before the comma that `Intl.NumberFormat` fills up. */
const FILLED_MAX = 21;
/** The number of characters to which Excel rounds a number without a format. */
const GENERAL_LENGTH_MAX = 11;
const DAY_S = 86_400;
const DAY_MS = DAY_S * 1000;
/** The serial number of 1 January 1970. */
const UNIX_EPOCH_DAY = 25_569;
/** The number of days between the start of the 1900 date system and that of the 1904 one. */
const DAYS_TO_1904 = 1462;
/** The serial number of 29 February 1900, which Excel counts although that year had no such day. */
const FALSE_LEAP_DAY = 60;

/**
 * The formats of the part `xl/styles.xml`, with the colours of the part `xl/theme/theme1.xml`. The attribute `s` of a
 * cell is the index of its format.
 */
export function cellFormats(styles: string, theme: string): CellFormat[] {
  const custom = new Map<string | null, CellFormat>();
  // Read only this element, because conditional formatting declares formats with the same ids elsewhere.
  for (const { tag } of elements(first(styles, 'numFmts')?.body ?? '', 'numFmt')) {
    custom.set(attr(tag, 'numFmtId', true), customFormat(attr(tag, 'formatCode', true) ?? ''));
  }
  const design = themeColors(theme);
  const fills = fillColors(styles, design);
  const fonts = Array.from(elements(first(styles, 'fonts')?.body ?? '', 'font'), ({ body }) => ({
    isStruck: hasStrike(body),
    color: fontColor(body, design),
  }));
  return Array.from(elements(first(styles, 'cellXfs')?.body ?? '', 'xf'), ({ tag }) => {
    const id = attr(tag, 'numFmtId', true) ?? '0';
    const font = fonts[Number(attr(tag, 'fontId', true) ?? 0)];
    const colors = [fills[Number(attr(tag, 'fillId', true) ?? 0)], font?.color].flatMap(
      (color) => color ?? [],
    );
    return {
      ...(custom.get(id) ?? BUILTIN.get(id)),
      ...(font?.isStruck && { isStruck: true }),
      ...(colors.length > 0 && { colors }),
    };
  });
}

/** Whether the properties of a font cross out its text. */
export function hasStrike(font: string): boolean {
  const strike = first(font, 'strike');
  return strike !== undefined && !['0', 'false'].includes(attr(strike.tag, 'val', true) ?? '');
}

export function customFormat(formatCode: string): CellFormat {
  // Remove literal text, escaped characters, `_x` (a gap as wide as x) and `*x` (fills the cell with x).
  const raw = formatCode.replace(/"[^"]*(?:"|$)|[\\_*]./gsu, '');
  const elapsed = /\[(h+|m+|s+)\]/i.exec(raw)?.[1]?.charAt(0).toLowerCase() as TimeFormat['elapsed'];
  // Remove colours, conditions, currencies and durations.
  const code = raw.replace(/\[[^\]]*(?:\]|$)/g, '');

  // A single or double "m" may mean minutes, but "mmm" and "mmmm" are always months.
  const date = /[dy]|mmm/i.test(code);
  const time = elapsed !== undefined || /[hs]/i.test(code);
  if (date || time) {
    return { time: { date, time, seconds: /s/i.test(code) || /\[s+\]/i.test(raw), elapsed } };
  }
  const shown = (formatCode.split(';')[0] ?? '')
    .replace(/("[^"]*(?:"|$)|\\.)|[_*]./gsu, '$1')
    // A currency with its language is written as in [$CHF-807].
    .replace(/\[\$([^\]-]*)/g, ' $1 ')
    .replace(/["\\]/g, '');
  const digits = code.split(';')[0] ?? '';
  // As many decimals as the number has, as in `General" €"`.
  if (/general/i.test(digits)) return {};
  const places = /\.([0#?]+)/.exec(digits)?.[1] ?? '';
  const decimals = places.length;
  // Amounts always show their cents.
  const decimalsMin = Math.max(2, places.lastIndexOf('0') + 1);
  // Negative numbers can have words or a sign of their own, as in `0" H";0" S"` and `\+0;\-0`. Those are no unit.
  const sections = formatCode.split(';', 2).filter(Boolean);
  const common = ([first = '', ...others]: string[]) =>
    others.every((other) => other === first) ? first : '';
  const unit = common(sections.map(wordsBehind));
  const currency = CURRENCY.test(unit)
    ? unit.trim()
    : (CURRENCY.exec(shown)?.[0] ?? taggedCurrency(formatCode));
  if (currency === '€') {
    return { number: { kind: 'eur', decimals, ...(decimals > decimalsMin && { decimalsMin }) } };
  }
  if (digits.includes('%')) return { number: { kind: 'percent', decimals } };
  // Fractions, exponents, scaled numbers and digits that may be missing are left to the plain form.
  const [, zeros] = /^[ #,]*(0*)(?:\.0+)?[ -]*$/.exec(digits) ?? [];
  if (zeros === undefined || !digits.includes('0') || /,[ -]*$/.test(digits)) return {};
  const filled = zeros.length > 1 ? Math.min(zeros.length, FILLED_MAX) : undefined;
  const grouped = /[#0],[#0]/.test(digits);
  const prefix = common(sections.map(wordsBefore));
  const words = currency ? { currency } : { ...(prefix && { prefix }), ...(unit && { suffix: unit }) };
  return { number: { kind: 'plain', decimals, grouped, filled, ...words } };
}

/** The currency that Excel's own list of currencies writes into a format, such as "zł" in `0.00\ [$zł-415]`. */
function taggedCurrency(formatCode: string): string | undefined {
  return /^[^;]*?\[\$([^\]-]+)/.exec(formatCode)?.[1]?.trim();
}

/** The text right before the digits of a format's section. Empty if there is none. */
function wordsBefore(section: string): string {
  return /^((?:"[^"]*"|\\.)+)[#0]/.exec(section)?.[1]?.replace(/["\\]/g, '') ?? '';
}

/** The text right behind the digits of a format's section. Empty if there is none. */
function wordsBehind(section: string): string {
  const words = /[#0]((?: |"[^"]*"|\\.)+)(?:_.|\))*$/.exec(section)?.[1]?.replace(/["\\]/g, '') ?? '';
  return words.trim() && words;
}

/**
 * Shows a number without a format: as stored, with a decimal comma, and no longer than in Excel. Excel stores small
 * numbers with an exponent, such as 0.05 as "5.0000000000000003E-2".
 */
export function plainNumber(stored: string): string {
  const text = /e/i.test(stored) ? String(Number(stored)) : stored;
  const [whole = '', decimals = ''] = text.split('.');
  const room = Math.max(0, GENERAL_LENGTH_MAX - 1 - whole.replace('-', '').length);
  if (text.includes('e') || decimals.length <= room) return text.replace('.', ',');
  return String(Number(Number(text).toFixed(room))).replace('.', ',');
}

/**
 * The number with all its decimals if the format shows fewer. Excel itself knows 15 digits of a number, but other
 * programs store longer order and card numbers, which have no decimals to hide.
 */
export function exactNumber(value: number, { kind, decimals }: NumberFormat): string | undefined {
  if (Number.isInteger(value)) return undefined;
  const exact = Number(value.toPrecision(15));
  const digits = Math.min(decimals, DECIMALS_MAX) + (kind === 'percent' ? 2 : 0);
  const isRounded = Number.isFinite(exact) && Number(value.toFixed(digits)) !== exact;
  return isRounded ? String(exact).replace('.', ',') : undefined;
}

/** Cache the formatters: creating one takes much longer than using it, and thousands of cells share a format. */
const formatters = new Map<string, Intl.NumberFormat>();

export function formatNumber(
  value: number,
  {
    kind,
    currency = kind === 'eur' ? '€' : '',
    decimals,
    decimalsMin = decimals,
    grouped = true,
    filled = 1,
    prefix = '',
    suffix = '',
  }: NumberFormat,
): string {
  const digits = Math.min(decimals, DECIMALS_MAX);
  const key = `${kind} ${digits} ${decimalsMin} ${grouped} ${filled}`;
  let formatter = formatters.get(key);
  if (!formatter) {
    formatter = new Intl.NumberFormat('de-DE', {
      style: kind === 'percent' ? 'percent' : 'decimal',
      minimumIntegerDigits: filled,
      minimumFractionDigits: Math.min(decimalsMin, digits),
      maximumFractionDigits: digits,
      useGrouping: grouped,
    });
    formatters.set(key, formatter);
  }
  // The formatter puts a no-break space before the percent sign.
  const text = formatter.format(value).replace('\u00a0', ' ');
  return currency ? `${text} ${currency}` : prefix + text + suffix;
}

/** Formats a date or time. `serial` is a number of days, with the time as its fraction. */
export function excelTime(serial: number, format: TimeFormat, is1904: boolean): string {
  if (format.elapsed) return duration(serial, format.elapsed, format.seconds);
  const isFalseLeapDay = !is1904 && Math.floor(serial) === FALSE_LEAP_DAY;
  const moment = new Date(Math.round((dayNumber(serial, is1904) - UNIX_EPOCH_DAY) * DAY_MS));
  if (Number.isNaN(moment.getTime())) return String(serial);
  const day = isFalseLeapDay
    ? '29.02.1900'
    : [pad(moment.getUTCDate()), pad(moment.getUTCMonth() + 1), moment.getUTCFullYear()].join('.');
  const fields = [moment.getUTCHours(), moment.getUTCMinutes()];
  if (format.seconds) fields.push(moment.getUTCSeconds());
  const time = fields.map(pad).join(':');
  if (!format.date) return time;
  return format.time ? `${day} ${time}` : day;
}

function dayNumber(serial: number, is1904: boolean): number {
  if (is1904) return serial + DAYS_TO_1904;
  return serial < FALSE_LEAP_DAY ? serial + 1 : serial;
}

function duration(days: number, unit: 'h' | 'm' | 's', hasSeconds: boolean): string {
  const sign = days < 0 ? '-' : '';
  const total = Math.round(Math.abs(days) * DAY_S);
  const seconds = pad(total % 60);
  const minutes = Math.floor(total / 60);
  if (unit === 's') return `${sign}${total}`;
  if (unit === 'm') return `${sign}${hasSeconds ? `${minutes}:${seconds}` : Math.round(total / 60)}`;
  const clock = `${Math.floor(minutes / 60)}:${pad(minutes % 60)}`;
  return `${sign}${clock}${hasSeconds ? `:${seconds}` : ''}`;
}

function pad(value: number): string {
  return String(value).padStart(2, '0');
}
