/** Comparisons as Excel makes them, for `IF` and `COUNTIF`. */

/** The value of a cell or an expression. Null is an empty cell. */
export type CellValue = number | string | boolean | null;

const COMPARISONS = new Map<string, (order: number) => boolean>([
  ['=', (order) => order === 0],
  ['<>', (order) => order !== 0],
  ['<', (order) => order < 0],
  ['>', (order) => order > 0],
  ['<=', (order) => order <= 0],
  ['>=', (order) => order >= 0],
]);

export function isComparison(operator: string): boolean {
  return COMPARISONS.has(operator);
}

/** Differences below this share of a number count as 0, because they are rounding errors of binary fractions. */
const ROUNDING_ERROR = 2 ** -48;

/** Subtracts as spreadsheet applications do: 30.3 - 10.1 - 20.2 is 0, so that nobody owes the rest of a paid bill. */
export function subtract(a: number, b: number): number {
  const difference = a - b;
  return Math.abs(difference) < Math.abs(a) * ROUNDING_ERROR ? 0 : difference;
}

/** Numbers come before texts, and texts before truth values. An empty cell equals 0, "" and FALSE. */
export function compare(a: CellValue, operator: string, b: CellValue): boolean {
  const [left, right] = [a ?? emptyLike(b), b ?? emptyLike(a)];
  const order =
    typeof left === 'string' && typeof right === 'string'
      ? left.localeCompare(right, 'de', { sensitivity: 'accent' })
      : rankOf(left) - rankOf(right) || subtract(Number(left), Number(right));
  return COMPARISONS.get(operator)?.(order) ?? false;
}

function emptyLike(other: CellValue): Exclude<CellValue, null> {
  return typeof other === 'string' ? '' : typeof other === 'boolean' ? false : 0;
}

function rankOf(value: CellValue): number {
  return typeof value === 'number' ? 0 : typeof value === 'string' ? 1 : 2;
}

/**
 * Returns the test for the criterion of a `COUNTIF`, such as 5, "ja", ">=10" or "Mül*". Returns undefined for criteria
 * that only the spreadsheet application can read, such as dates.
 */
export function criterion(given: CellValue): ((value: CellValue) => boolean) | undefined {
  if (typeof given !== 'string') return equalTo(given);
  const [, operator = '', text = ''] = /^(<>|<=|>=|=|<|>)?(.*)$/s.exec(given) ?? [];
  const number = Number(text);
  if (text.trim() !== '' && Number.isFinite(number)) {
    const isEqual = equalTo(number);
    if (operator === '<>') return (value) => !isEqual(value);
    if (operator === '' || operator === '=') return isEqual;
    return (value) => typeof value === 'number' && compare(value, operator, number);
  }
  // Ordered texts and what looks like a number or date depend on the language of the application.
  if (/^[\d\s.,:/%€+-]+$/.test(text) || /[<>]/.test(operator.replace('<>', ''))) return undefined;
  if (/^(?:wahr|falsch|true|false)$/i.test(text)) return undefined;
  const matches = text === '' ? isBlank(operator) : wildcard(text);
  return operator === '<>' ? (value) => !matches(value) : matches;
}

/** Digits that were written as text, such as postcodes and customer numbers, equal their number here. */
function equalTo(given: CellValue): (value: CellValue) => boolean {
  return (value) => {
    const isDigits = typeof given === 'number' && typeof value === 'string' && /^\d+$/.test(value);
    return value !== null && compare(isDigits ? Number(value) : value, '=', given);
  };
}

/** With "=" only empty cells count, and with "" also empty texts. */
function isBlank(operator: string): (value: CellValue) => boolean {
  return (value) => value === null || (operator === '' && value === '');
}

/** `*` stands for any characters, `?` for one, and `~` makes the next one an ordinary character. */
function wildcard(text: string): (value: CellValue) => boolean {
  const source = text.replace(/~([*?~])|[*?]|[.+^${}()|[\]\\]/g, (match, literal?: string) => {
    if (literal !== undefined) return literal === '~' ? '~' : `\\${literal}`;
    return match === '*' ? '.*' : match === '?' ? '.' : `\\${match}`;
  });
  const pattern = new RegExp(`^${source.replace(/(?:\.\*)+/g, '.*')}$`, 'isu');
  return (value) => typeof value === 'string' && pattern.test(value);
}
