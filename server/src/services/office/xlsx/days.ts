import type { Cell } from './cell.ts';
import type { FunctionNode, Node, Ref } from './formula/syntax.ts';
import type { Sheet } from './read.ts';

const DAY_FUNCTIONS = ['TODAY', 'NOW', 'DATE', 'EDATE', 'EOMONTH', 'WORKDAY'];

/** The limit for nested nodes, also of other formulas, so that a long chain of references cannot overflow the stack. */
const DEPTH_MAX = 500;

/**
 * Returns 1 for a cell with a day, 0 for one with another number, and `NaN` if that is unknown. A day minus a day is
 * 0, and a day plus a number is 1. The file has to say which results are days, or 13 January 2027 appears as 46400.
 */
export function daysIn(
  cell: Cell | null | undefined,
  sheet: Sheet,
  sheets: readonly Sheet[],
  depth = 0,
): number {
  if (cell?.t === 'date') return 1;
  if (cell?.t === 'num') return 0;
  if (cell?.t !== 'formula') return Number.NaN;
  if (cell.days === undefined) {
    // This ends cyclic references.
    cell.days = Number.NaN;
    cell.days = ofNode(cell.ast, depth);
  }
  return cell.days;

  function ofNode(node: Node | null | undefined, level: number): number {
    if (level > DEPTH_MAX) return Number.NaN;
    const inner = (other: Node | null) => ofNode(other, level + 1);
    switch (node?.t) {
      case 'num':
        return 0;
      case 'paren':
        return inner(node.x);
      case 'ref': {
        const target = node.sheet === null ? sheet : sheets.find(({ name }) => name === node.sheet);
        return target ? daysIn(firstValue(target, node.ref), target, sheets, level + 1) : Number.NaN;
      }
      case 'fn':
        return DAY_FUNCTIONS.includes(node.name) ? 1 : common(resultsOf(node).map(inner));
      case 'ops': {
        const operators = node.rest.map(({ op }) => op);
        if (operators.every((op) => '*/^'.includes(op))) return 0;
        if (!operators.every((op) => '+-'.includes(op))) return Number.NaN;
        return node.rest.reduce(
          (sum, { op, x }) => sum + (op === '+' ? 1 : -1) * inner(x),
          inner(node.first),
        );
      }
      default:
        return Number.NaN;
    }
  }
}

/** The first cell of a range that holds no text. A whole column begins with its heading, and days may be missing. */
function firstValue({ rows }: Sheet, { c1, r1, r2 }: Ref): Cell | undefined {
  for (let row = r1; row <= Math.min(r2, rows.length - 1); row++) {
    const cell = rows[row]?.[c1];
    if (cell && cell.t !== 'str') return cell;
  }
  return undefined;
}

/** The arguments of which a function returns one. An `IF` often has an empty text for rows without a day. */
function resultsOf({ name, args }: FunctionNode): (Node | null)[] {
  if (name === 'IF') return args.slice(1).filter((arg) => arg?.t !== 'str');
  return ['MIN', 'MAX', 'MINIFS', 'MAXIFS', 'IFERROR'].includes(name) ? args.slice(0, 1) : [];
}

function common([first = Number.NaN, ...others]: number[]): number {
  return others.every((other) => other === first) ? first : Number.NaN;
}
