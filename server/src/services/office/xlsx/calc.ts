import { readAmount } from '@norv/shared/amounts';
import { continuesDate } from '@norv/shared/markdown/numbers';
import { type Cell, monthsLater } from './cell.ts';
import { type CellValue, compare, criterion, isComparison, subtract } from './criteria.ts';
import type { CellPosition } from './errors.ts';
import type { FormulaCell } from './formula/index.ts';
import type { FunctionNode, Node, OperatorsNode, Ref, RefNode } from './formula/syntax.ts';
import type { Sheet } from './read.ts';

/**
 * The number of evaluation steps for a whole workbook. When they are used up, all further formulas stay without a
 * value.
 */
const CALC_BUDGET = 5_000_000;

/** The limit for nested evaluations, so that a long chain of references cannot overflow the stack. */
const CALC_FRAMES = 500;

/** Longer texts are not joined, so that formulas that join each other's texts cannot fill the memory. */
const JOINED_MAX = 255;

/** A result, or undefined if only the spreadsheet application can calculate it. */
type Value = CellValue | undefined;

/** A number that was written as text, such as "1.250,50 €". Not postcodes, which can begin with 0, and not years. */
const NUMBER_TEXT =
  /^(?:€\s*)?[-+−]?(?!0\d|(?:19|20)\d\d$)(?:\d{1,3}(?:\.\d{3})+|\d+)(?:[.,]\d+)?\s*(?:€|EUR|%)?$/;
/** Hours that were written as text, such as "7:30" or "7,5 h". */
const HOURS_TEXT = /^[-+−]?(?:\d+:[0-5]\d|\d+(?:[.,]\d+)?(?=\s*[hS]))\s*(?:h|Std\.?|Stunden)?$/;

/** A quantity that was written with its unit, such as "12 Fl." and "1,5 kg", as agents read it in people's files. */
const QUANTITY_TEXT = /^[-+−]?(?!0\d|(?:19|20)\d\d\s)\d{1,4}(?:[.,]\d+)?\s+\p{L}{1,9}\.?$/u;

/** The serial numbers of the days from 2000 to 2099. Other numbers are not compared with days. */
const DAYS = { first: 36_526, last: 73_050 };

/** Whether a text is a day that Excel does not know as a date, such as "15.01.26", "15.1." and "15. Januar 2026". */
function isDayText(text: string): boolean {
  const rest = /^\d{1,2}\.\s*(.+)/.exec(text)?.[1];
  return rest !== undefined && continuesDate(rest);
}

/** The running totals of the numbers in a function's arguments. */
class Tally {
  count = 0;
  sum = 0;
  min = Number.POSITIVE_INFINITY;
  max = Number.NEGATIVE_INFINITY;

  add(n: number): void {
    this.count++;
    this.sum += n;
    this.min = Math.min(this.min, n);
    this.max = Math.max(this.max, n);
  }
}

const AGGREGATES = new Map<string, (tally: Tally) => number | undefined>([
  ['SUM', ({ sum }) => sum],
  ['AVERAGE', ({ sum, count }) => (count > 0 ? sum / count : undefined)],
  ['MIN', ({ min, count }) => (count > 0 ? min : 0)],
  ['MAX', ({ max, count }) => (count > 0 ? max : 0)],
  ['COUNT', ({ count }) => count],
]);

/** The functions that leave out the cells that do not meet their conditions, with the one that they are otherwise. */
const CONDITIONAL = new Map([
  ['SUMIF', 'SUM'],
  ['SUMIFS', 'SUM'],
  ['AVERAGEIF', 'AVERAGE'],
  ['AVERAGEIFS', 'AVERAGE'],
  ['MINIFS', 'MIN'],
  ['MAXIFS', 'MAX'],
]);

const ARITHMETIC = new Map<string, (a: number, b: number) => number | undefined>([
  ['+', (a, b) => subtract(a, -b)],
  ['-', subtract],
  ['*', (a, b) => a * b],
  ['/', (a, b) => (b === 0 ? undefined : a / b)],
]);

/**
 * Reads a time or hours that were written as text, such as "08:00", "24:00" and "38:30", in days, as Excel does where
 * it calculates.
 */
function timeOfDay(value: CellValue): CellValue {
  const time = typeof value === 'string' ? /^(\d{1,2}):([0-5]\d)$/.exec(value) : null;
  return time ? (Number(time[1]) * 60 + Number(time[2])) / 1440 : value;
}

/** Joins texts and whole numbers, as in `"<"&TODAY()`. Other numbers depend on the language of the application. */
function joined(...values: CellValue[]): string | undefined {
  const isPlain = (value: CellValue) =>
    value === null || typeof value === 'string' || Number.isSafeInteger(value);
  const text = values.every(isPlain) ? values.join('') : undefined;
  return text !== undefined && text.length <= JOINED_MAX ? text : undefined;
}

/** Rounds a result to the 15 significant digits that Excel shows, so that 0.1 + 0.2 is stored as 0.3. */
export function round15(v: number): number {
  if (v === 0) return 0;
  return Number.isInteger(v) && Math.abs(v) < 1e15 ? v : Number(v.toPrecision(15));
}

/**
 * Rounds as spreadsheet applications do: the decimal number that they show, and halves away from zero. So 1.005 becomes
 * 1.01, although the stored number is a little smaller.
 */
function round(v: number, digits: number, toWhole = Math.round): number {
  const places = Math.trunc(digits);
  const [mantissa, exponent] = Math.abs(v).toExponential(14).split('e');
  const shifted = Number(`${mantissa}e${Number(exponent) + places}`);
  // All 15 digits stand before the decimal point, so there is nothing to round.
  if (!(shifted < 1e15)) return v;
  return Math.sign(v) * Number(`${toWhole(shifted)}e${-places}`);
}

/** How each function rounds the amount of a number, whatever its sign. */
const ROUNDINGS = new Map([
  ['ROUND', Math.round],
  ['ROUNDUP', Math.ceil],
  ['ROUNDDOWN', Math.floor],
]);

/**
 * Calculates cached values for viewers that do not calculate themselves, such as the attachment preview and phones,
 * which leave other results out. Only simple formulas get one: the `AGGREGATES`, also with conditions, `SUMPRODUCT` of
 * ranges, `VLOOKUP` of an equal value, the `ROUNDINGS`, `IF`, `AND`, `OR`, `IFERROR`, `TODAY`, `EDATE`, `EOMONTH`, the
 * functions that count cells, comparisons, joined texts and basic arithmetic. Nothing here throws: every other formula, a cycle and a
 * division by zero end without a value. Use one instance per workbook.
 */
export class Calc {
  /** The first cell with which a formula cannot calculate because its number or its day was written as text. */
  uncounted: (CellPosition & { text: string; isDay?: true }) | undefined;
  /** The texts that `checkText` has read, because many sums can have the same cells. */
  private readonly checkedTexts = new Set<string>();
  private budget = CALC_BUDGET;
  private depth = 0;
  private readonly sheetsByName: ReadonlyMap<string, number>;

  /** `today` is the serial number of the day on which the file is written. Without it, `TODAY` has no value. */
  constructor(
    private readonly sheets: readonly Sheet[],
    private readonly today?: number,
  ) {
    this.sheetsByName = new Map(sheets.map(({ name }, index) => [name, index]));
  }

  /**
   * Returns the value of a formula cell on the sheet with the index `s`. The value is calculated once and stored in
   * the cell's `result`.
   */
  formula(cell: FormulaCell, s: number): FormulaCell['result'] {
    // A cell that is still being calculated has no result yet. This ends cyclic references.
    if (cell.state || !cell.ast) return cell.result;
    cell.state = 'open';
    const value = this.evaluate(cell.ast, s);
    cell.state = 'done';
    // Rounding turns the largest numbers into Infinity, which a cell cannot contain.
    const isInfinite = typeof value === 'number' && !Number.isFinite(round15(value));
    if (value !== undefined && !isInfinite) cell.result = value ?? 0;
    return cell.result;
  }

  private evaluate(node: Node, s: number): Value {
    if (--this.budget < 0 || this.depth >= CALC_FRAMES) return undefined;
    this.depth++;
    const value = this.node(node, s);
    this.depth--;
    return value;
  }

  private node(node: Node, s: number): Value {
    switch (node.t) {
      case 'num':
      case 'str':
      case 'bool':
        return node.v;
      case 'paren':
        return this.evaluate(node.x, s);
      case 'un': {
        const value = this.number(node.x, s);
        const isNegated = node.signs.replaceAll('+', '').length % 2 === 1;
        return value !== undefined && isNegated ? -value : value;
      }
      case 'ops':
        return this.operators(node, s);
      case 'ref':
        return this.reference(node, s);
      case 'fn':
        return this.function(node, s);
      case 'pct': {
        const value = this.number(node.x, s);
        return value === undefined ? undefined : value / 100 ** node.count;
      }
      case 'err':
      case 'arr':
        return undefined;
    }
  }

  /** Evaluates a node whose value must be a number. An empty cell counts as 0. */
  private number(node: Node, s: number): number | undefined {
    const value = this.evaluate(node, s);
    if (value === null) return 0;
    return typeof value === 'number' ? value : undefined;
  }

  private operators({ first, rest }: OperatorsNode, s: number): Value {
    let value = this.evaluate(first, s);
    for (const { op, x } of rest) {
      if (value === undefined) return undefined;
      const operand = this.evaluate(x, s);
      if (operand === undefined) return undefined;
      if (isComparison(op)) {
        this.checkDays(first, s, operand);
        this.checkDays(x, s, value);
        value = compare(value, op, operand);
        continue;
      }
      if (op === '&') {
        value = joined(value, operand);
        continue;
      }
      const [a, b] = [timeOfDay(value) ?? 0, timeOfDay(operand) ?? 0];
      this.checkOperand(first, s, a);
      this.checkOperand(x, s, b);
      value = typeof a === 'number' && typeof b === 'number' ? ARITHMETIC.get(op)?.(a, b) : undefined;
    }
    return value;
  }

  private reference(node: RefNode, s: number): Value {
    const { c1, r1, c2, r2 } = node.ref;
    return c1 === c2 && r1 === r2 ? this.valueAt(node, s, 0, 0) : undefined;
  }

  /** The value of a cell in a range, counted from the first one. */
  private valueAt(range: RefNode, s: number, row: number, col: number): Value {
    const target = this.sheetOf(range, s);
    const cell = this.sheets[target]?.rows[range.ref.r1 + row]?.[range.ref.c1 + col];
    return cell ? this.cellValue(cell, target) : null;
  }

  private cellValue(cell: Cell, s: number): Value {
    switch (cell.t) {
      case 'formula':
        return this.formula(cell, s);
      case 'str':
        return cell.s;
      case 'bool':
        return cell.b;
      default:
        return cell.n;
    }
  }

  private function(node: FunctionNode, s: number): Value {
    switch (node.name) {
      case 'ROUND':
      case 'ROUNDUP':
      case 'ROUNDDOWN':
        return this.rounded(node, s);
      case 'IF':
        return this.choice(node, s);
      case 'AND':
      case 'OR':
        return this.logic(node, s);
      case 'TODAY':
        return this.today;
      case 'EDATE':
      case 'EOMONTH': {
        const [day, months] = node.args.map((arg) => (arg ? this.number(arg, s) : undefined));
        if (day === undefined || months === undefined) return undefined;
        return monthsLater(day, months, node.name === 'EOMONTH');
      }
      case 'IFERROR':
        // An expression without a value may be one that only the spreadsheet application can calculate.
        return node.args[0] ? this.evaluate(node.args[0], s) : undefined;
      case 'SUMPRODUCT':
        return this.sumOfProducts(node, s);
      case 'VLOOKUP':
        return this.lookup(node, s);
      case 'COUNTIF':
        return this.countMatches(node, s);
      case 'COUNTA':
        return this.countFilled(node, s);
      case 'COUNTBLANK':
        return this.countCells(node.args[0], s, (value) => value === null || value === '');
      default: {
        const plainName = CONDITIONAL.get(node.name);
        return plainName ? this.conditional(node, plainName, s) : this.aggregate(node, s);
      }
    }
  }

  /** Only the chosen branch is calculated, because the other one may have no value, such as a division by zero. */
  private choice({ args: [condition, then, otherwise] }: FunctionNode, s: number): Value {
    const value = condition && this.evaluate(condition, s);
    if (value === undefined || typeof value === 'string') return undefined;
    const branch = value ? then : otherwise;
    return branch === undefined ? false : branch === null ? 0 : this.evaluate(branch, s);
  }

  private logic({ name, args }: FunctionNode, s: number): Value {
    const values = args.map((arg) => (arg ? this.evaluate(arg, s) : undefined));
    if (!values.every((value) => typeof value === 'boolean' || typeof value === 'number')) return undefined;
    return name === 'AND' ? values.every(Boolean) : values.some(Boolean);
  }

  /** Finds the price of a product in a list. A search in sorted rows is left to the spreadsheet application. */
  private lookup({ args: [wanted, list, place, sorted] }: FunctionNode, s: number): Value {
    const value = wanted && this.evaluate(wanted, s);
    const column = place && this.number(place, s);
    const isExact = sorted && [false, 0].includes(this.evaluate(sorted, s) as false);
    // The signs stand for any characters.
    const isPlain = typeof value === 'number' || (typeof value === 'string' && !/[*?~]/.test(value));
    if (!isPlain || !isExact || list?.t !== 'ref' || !column) return undefined;
    const { c1, r1, c2, r2 } = list.ref;
    if (column < 1 || column > c2 - c1 + 1) return undefined;
    const last = Math.min(r2, (this.sheets[this.sheetOf(list, s)]?.rows.length ?? 0) - 1);
    for (let row = 0; row <= last - r1 && this.budget-- > 0; row++) {
      const found = this.valueAt(list, s, row, 0);
      if (found === undefined) return undefined;
      if (typeof found === typeof value && compare(found, '=', value)) {
        return this.valueAt(list, s, row, Math.trunc(column) - 1);
      }
    }
    return undefined;
  }

  private countMatches({ args: [range, given] }: FunctionNode, s: number): Value {
    const value = given && this.evaluate(given, s);
    if (range) this.checkDays(range, s, value);
    const matches = value === undefined ? undefined : criterion(value);
    return matches && this.countCells(range, s, matches);
  }

  private countFilled({ args }: FunctionNode, s: number): Value {
    let count = 0;
    for (const arg of args) {
      if (!arg) return undefined;
      const found = arg.t === 'ref' ? this.countCells(arg, s, (value) => value !== null) : 1;
      if (found === undefined) return undefined;
      count += found;
    }
    return count;
  }

  /** Counts the cells of a range whose value matches. Cells beyond the sheet's data are empty. */
  private countCells(
    range: Node | null | undefined,
    s: number,
    matches: (value: CellValue) => boolean,
  ): number | undefined {
    if (range?.t !== 'ref') return undefined;
    const target = this.sheetOf(range, s);
    const { c1, r1, c2, r2 } = range.ref;
    const rows = this.sheets[target]?.rows ?? [];
    let count = 0;
    let empty = (c2 - c1 + 1) * (r2 - r1 + 1);
    for (let r = r1; r <= Math.min(r2, rows.length - 1); r++) {
      const row = rows[r] ?? [];
      const last = Math.min(c2, row.length - 1);
      this.budget -= Math.max(1, last - c1 + 1);
      if (this.budget < 0) return undefined;
      for (let c = c1; c <= last; c++) {
        const cell = row[c];
        if (!cell) continue;
        const value = this.cellValue(cell, target);
        if (value === undefined) return undefined;
        if (matches(value)) count++;
        empty--;
      }
    }
    return count + (matches(null) ? empty : 0);
  }

  private rounded({ name, args: [number, digits] }: FunctionNode, s: number): Value {
    const value = number && this.number(number, s);
    const places = digits && this.number(digits, s);
    if (typeof value !== 'number' || typeof places !== 'number') return undefined;
    return round(value, places, ROUNDINGS.get(name));
  }

  /** `SUMIF` and the like. Their ranges have one size, and a cell counts if those in its place meet the conditions. */
  private conditional({ name, args }: FunctionNode, plainName: string, s: number): Value {
    const [counted, ...conditions] = name.endsWith('S') ? args : [args[2] ?? args[0], args[0], args[1]];
    // This finds amounts that were written as text, even if a condition cannot be read.
    if (counted?.t !== 'ref' || !this.collect(counted, s, new Tally())) return undefined;
    const tests: { range: RefNode; matches: (value: CellValue) => boolean }[] = [];
    for (let at = 0; at < conditions.length; at += 2) {
      const [range, given] = [conditions[at], conditions[at + 1]];
      const value = given ? this.evaluate(given, s) : undefined;
      if (range) this.checkDays(range, s, value);
      const matches = value === undefined ? undefined : criterion(value);
      if (range?.t !== 'ref' || !matches) return undefined;
      tests.push({ range, matches });
    }

    const { rows, cols } = this.sheets[this.sheetOf(counted, s)] ?? { rows: [], cols: 0 };
    const { c1, r1, c2, r2 } = tests[0]?.range.ref ?? counted.ref;
    const tally = new Tally();
    for (let row = 0; row <= r2 - r1 && counted.ref.r1 + row < rows.length; row++) {
      for (let col = 0; col <= c2 - c1 && counted.ref.c1 + col < cols; col++) {
        this.budget -= tests.length;
        if (this.budget < 0) return undefined;
        const values = tests.map(({ range }) => this.valueAt(range, s, row, col));
        if (values.includes(undefined)) return undefined;
        if (!tests.every(({ matches }, index) => matches(values[index] ?? null))) continue;
        // A summed range that is shorter than the others goes on beyond its end.
        const value = this.valueAt(counted, s, row, col);
        if (value === undefined) return undefined;
        if (typeof value === 'number') tally.add(value);
      }
    }
    return AGGREGATES.get(plainName)?.(tally);
  }

  /** Multiplies the cells in the same place of ranges of one size, and adds the products. Text counts as 0. */
  private sumOfProducts({ args }: FunctionNode, s: number): Value {
    const ranges = args.filter((arg) => arg?.t === 'ref');
    const areReadable = ranges.map((range) => this.collect(range, s, new Tally()));
    const [first] = ranges;
    if (!first || ranges.length < args.length || areReadable.includes(false)) return undefined;
    const sizes = ranges.map(({ ref: { c1, r1, c2, r2 } }) => `${r2 - r1} ${c2 - c1}`);
    if (sizes.some((size) => size !== sizes[0])) return undefined;

    const { rows, cols } = this.sheets[this.sheetOf(first, s)] ?? { rows: [], cols: 0 };
    const { c1, r1, c2, r2 } = first.ref;
    let sum = 0;
    for (let row = 0; row <= r2 - r1 && r1 + row < rows.length; row++) {
      for (let col = 0; col <= c2 - c1 && c1 + col < cols; col++) {
        this.budget -= ranges.length;
        if (this.budget < 0) return undefined;
        const values = ranges.map((range) => this.valueAt(range, s, row, col));
        const factors = values.map((value) => (typeof value === 'number' ? value : 0));
        sum += factors.reduce((product, factor) => product * factor, 1);
      }
    }
    return sum;
  }

  private aggregate({ name, args }: FunctionNode, s: number): Value {
    const finish = AGGREGATES.get(name);
    if (!finish) {
      // This finds amounts that were written as text, as in `ROUNDUP(SUM(B:B)*1.19,0)`.
      for (const arg of args) if (arg && arg.t !== 'ref') this.evaluate(arg, s);
      return undefined;
    }
    const tally = new Tally();
    for (const arg of args) {
      if (!arg || !this.collect(arg, s, tally)) return undefined;
    }
    return finish(tally);
  }

  /**
   * Adds the numbers of one argument to the tally. Returns false if the whole function cannot be calculated because
   * of this argument.
   */
  private collect(arg: Node, s: number, tally: Tally): boolean {
    // A reference in parentheses is still a reference: in `AVERAGE((A1),2)` an empty A1 does not count as 0.
    let inner = arg;
    while (inner.t === 'paren') inner = inner.x;
    if (inner.t === 'ref') return this.collectRange(inner.ref, this.sheetOf(inner, s), tally);
    const value = this.evaluate(arg, s);
    if (typeof value !== 'number') return false;
    tally.add(value);
    return true;
  }

  /**
   * Adds the numbers of a range. The range is clipped to existing cells, so that whole rows and columns stay cheap.
   */
  private collectRange({ c1, r1, c2, r2 }: Ref, s: number, tally: Tally): boolean {
    const rows = this.sheets[s]?.rows ?? [];
    for (let r = r1; r <= Math.min(r2, rows.length - 1); r++) {
      const row = rows[r] ?? [];
      const last = Math.min(c2, row.length - 1);
      this.budget -= Math.max(1, last - c1 + 1);
      if (this.budget < 0) return false;
      for (let c = c1; c <= last; c++) {
        const cell = row[c];
        if (cell?.t === 'str') this.checkText(cell.s, s, c, r);
        if (!cell || cell.t === 'str' || cell.t === 'bool') continue;
        const value = this.cellValue(cell, s);
        if (value === undefined) return false;
        if (typeof value === 'number') tally.add(value);
      }
    }
    return true;
  }

  /** A header may consist of numbers, such as the days of a month, which nobody wants to add up. */
  private checkText(text: string, s: number, col: number, row: number): void {
    const sheet = this.sheets[s];
    if (!sheet || this.uncounted || (sheet.header && row === 0) || this.checkedTexts.has(text)) return;
    this.checkedTexts.add(text);
    const isNumber = [NUMBER_TEXT, HOURS_TEXT, QUANTITY_TEXT].some((pattern) => pattern.test(text));
    if (!isNumber && !readAmount(text)?.currency) return;
    this.uncounted = { sheet: sheet.name, col, row, text };
  }

  /** Finds an amount that was written as text and is to be multiplied. Not every application can do that. */
  private checkOperand(node: Node, s: number, value: CellValue): void {
    if (node.t !== 'ref' || typeof value !== 'string') return;
    this.checkText(value, this.sheetOf(node, s), node.ref.c1, node.ref.r1);
  }

  /** Finds days that were written as text among cells that are compared with a day, given as 46000 or "<46000". */
  private checkDays(cells: Node, s: number, other: Value): void {
    const day = Number(typeof other === 'string' ? /^[<>]=?(\d+)$/.exec(other)?.[1] : other);
    if (cells.t !== 'ref' || this.uncounted || !(day >= DAYS.first && day <= DAYS.last)) return;
    const target = this.sheetOf(cells, s);
    const { name = '', rows = [], header } = this.sheets[target] ?? {};
    const { c1, r1, c2, r2 } = cells.ref;
    for (
      let row = Math.max(r1, header ? 1 : 0);
      row <= Math.min(r2, rows.length - 1) && this.budget-- > 0;
      row++
    ) {
      for (const [index, cell] of (rows[row] ?? []).slice(c1, c2 + 1).entries()) {
        if (cell?.t !== 'str' || !isDayText(cell.s)) continue;
        this.uncounted = { sheet: name, col: c1 + index, row, text: cell.s, isDay: true };
        return;
      }
    }
  }

  /** Returns the index of the sheet to which a reference on the sheet `s` points. */
  private sheetOf({ sheet }: RefNode, s: number): number {
    return sheet === null ? s : (this.sheetsByName.get(sheet) ?? s);
  }
}
