import { FormulaError } from '../errors.ts';
import type { Node } from './syntax.ts';

/** The smallest and the largest number of arguments. */
type Arity = readonly [min: number, max: number];

/**
 * The functions that a formula may call, together with `XLFN`. None of them reaches outside the workbook or builds a
 * reference from text. Never add one that does, such as HYPERLINK, WEBSERVICE or INDIRECT.
 */
export const FUNCTIONS = arities({
  // Mathematics
  SUM: [1, 255],
  SUMIF: [2, 3],
  SUMIFS: [3, 255],
  SUMPRODUCT: [1, 255],
  PRODUCT: [1, 255],
  ROUND: 2,
  ROUNDUP: 2,
  ROUNDDOWN: 2,
  MROUND: 2,
  INT: 1,
  TRUNC: [1, 2],
  MOD: 2,
  ABS: 1,
  SIGN: 1,
  SQRT: 1,
  POWER: 2,
  EXP: 1,
  LN: 1,
  LOG: [1, 2],
  LOG10: 1,
  PI: 0,
  CEILING: 2,
  FLOOR: 2,
  // Statistics
  AVERAGE: [1, 255],
  AVERAGEIF: [2, 3],
  AVERAGEIFS: [3, 255],
  MIN: [1, 255],
  MAX: [1, 255],
  MEDIAN: [1, 255],
  COUNT: [1, 255],
  COUNTA: [1, 255],
  COUNTBLANK: 1,
  COUNTIF: 2,
  COUNTIFS: [2, 254],
  LARGE: 2,
  SMALL: 2,
  RANK: [2, 3],
  STDEV: [1, 255],
  VAR: [1, 255],
  // Logic
  IF: [2, 3],
  AND: [1, 255],
  OR: [1, 255],
  NOT: 1,
  IFERROR: 2,
  TRUE: 0,
  FALSE: 0,
  // Text
  CONCATENATE: [1, 255],
  LEFT: [1, 2],
  RIGHT: [1, 2],
  MID: 3,
  LEN: 1,
  LOWER: 1,
  UPPER: 1,
  PROPER: 1,
  TRIM: 1,
  CLEAN: 1,
  TEXT: 2,
  VALUE: 1,
  SUBSTITUTE: [3, 4],
  REPLACE: 4,
  FIND: [2, 3],
  SEARCH: [2, 3],
  REPT: 2,
  EXACT: 2,
  CHAR: 1,
  FIXED: [1, 3],
  // Date and time
  DATE: 3,
  DATEVALUE: 1,
  TODAY: 0,
  NOW: 0,
  YEAR: 1,
  MONTH: 1,
  DAY: 1,
  WEEKDAY: [1, 2],
  WEEKNUM: [1, 2],
  EDATE: 2,
  EOMONTH: 2,
  DATEDIF: 3,
  NETWORKDAYS: [2, 3],
  WORKDAY: [2, 3],
  YEARFRAC: [2, 3],
  TIME: 3,
  HOUR: 1,
  MINUTE: 1,
  SECOND: 1,
  // Lookup
  VLOOKUP: [3, 4],
  HLOOKUP: [3, 4],
  LOOKUP: [2, 3],
  INDEX: [2, 4],
  MATCH: [2, 3],
  CHOOSE: [2, 255],
  ROW: [0, 1],
  COLUMN: [0, 1],
  ROWS: 1,
  COLUMNS: 1,
  // Information
  ISBLANK: 1,
  ISNUMBER: 1,
  ISTEXT: 1,
  ISERROR: 1,
  ISNA: 1,
  NA: 0,
  // Finance
  PMT: [3, 5],
  PV: [3, 5],
  FV: [3, 5],
  NPV: [2, 255],
  IRR: [1, 2],
});

/** Allowed functions that are newer than the file format. In the file their names carry the prefix `_xlfn.`. */
export const XLFN = arities({
  IFS: [2, 254],
  IFNA: 2,
  XLOOKUP: [3, 6],
  CONCAT: [1, 254],
  TEXTJOIN: [3, 252],
  MAXIFS: [3, 254],
  MINIFS: [3, 254],
  SWITCH: [3, 254],
  DAYS: 2,
});

/** German function names that agents tend to write. Their refusal tells the agent to use the English name. */
export const GERMAN: ReadonlySet<string> = new Set(
  `SUMME SUMMEWENN SUMMEWENNS SUMMENPRODUKT PRODUKT MITTELWERT MITTELWERTWENN ANZAHL ANZAHL2 ANZAHLLEEREZELLEN
  ZÄHLENWENN ZÄHLENWENNS WENN WENNS WENNFEHLER WENNNV UND ODER NICHT WAHR FALSCH RUNDEN AUFRUNDEN ABRUNDEN GANZZAHL
  KÜRZEN REST WURZEL POTENZ SVERWEIS WVERWEIS XVERWEIS VERWEIS VERGLEICH WAHL ZEILE SPALTE ZEILEN SPALTEN VERKETTEN
  TEXTKETTE LINKS RECHTS TEIL LÄNGE KLEIN GROSS GROSS2 GLÄTTEN SÄUBERN WECHSELN ERSETZEN FINDEN SUCHEN WIEDERHOLEN
  IDENTISCH WERT DATUM HEUTE JETZT JAHR MONAT TAG TAGE WOCHENTAG KALENDERWOCHE EDATUM MONATSENDE NETTOARBEITSTAGE
  ARBEITSTAG STUNDE SEKUNDE ZEIT ISTLEER ISTZAHL ISTTEXT ISTFEHLER ISTNV RMZ BW ZW NBW IKV KGRÖSSTE KKLEINSTE RANG
  STABW MAXWENNS MINWENNS`.split(/\s+/),
);

/** Throws `FormulaError` unless the upper-case name is that of an allowed function. */
export function assertAllowed(name: string): void {
  arityOf(name);
}

/** Throws `FormulaError` unless the function takes this many arguments. */
export function assertArgumentCount(name: string, given: number): void {
  const [min, max] = arityOf(name);
  if (given >= min && given <= max) return;
  const count = min === max ? min : `${min} bis ${max}`;
  throw new FormulaError(`${name} braucht ${count} ${max === 1 ? 'Argument' : 'Argumente'}, nicht ${given}`);
}

/** Days and years, thousands and decimals as only an English Excel reads them. */
const ENGLISH_FORMAT = /[dy]|,#|0\.0{1,2}(?!0)/i;

/**
 * Throws `FormulaError` for a format of `TEXT` that depends on the language of the application. In a German one,
 * "dd.mm.yyyy" gives "dd.12.yyyy".
 */
export function assertTextFormat(format: Node | null | undefined): void {
  if (format?.t !== 'str' || !ENGLISH_FORMAT.test(format.v.replace(/"[^"]*"|\\./g, ''))) return;
  throw new FormulaError(
    `ein deutsches Excel versteht „${format.v}“ in TEXT nicht. Gib dem Wert eine eigene Zelle, oder nimm für Zahlen ` +
      'FIXED(A1,2) und für ein Datum TEXT(DAY(A1),"00")&"."&TEXT(MONTH(A1),"00")&"."&YEAR(A1)',
  );
}

function arityOf(name: string): Arity {
  const arity = FUNCTIONS.get(name) ?? XLFN.get(name);
  if (!arity) throw new FormulaError(`Funktion ${name} ist in Formeln nicht erlaubt`);
  return arity;
}

function arities(table: Record<string, number | Arity>): ReadonlyMap<string, Arity> {
  return new Map(
    Object.entries(table).map(([name, count]) => [name, typeof count === 'number' ? [count, count] : count]),
  );
}
