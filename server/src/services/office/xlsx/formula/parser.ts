/*
 * Builds the syntax tree of one formula from its tokens and refuses what does not form a complete
 * expression. `expression` calls itself once per precedence level, from the loosest to the
 * tightest, and then hands over to `percent`, `signed` and `primary`. `primary` comes back to
 * `expression` for parentheses and arguments, while array constants are read by their own methods.
 * All of them share one position that only moves forward, so a parser serves a single `parse`
 * call.
 */
import { FormulaError } from '../errors.ts';
import { assertArgumentCount, assertTextFormat } from './functions.ts';
import type { ConstantNode, Node, OperatorsNode, Token } from './syntax.ts';

/** Excel's limit for nested calls and parentheses. It also bounds the recursion over a tree. */
const NESTING_MAX = 64;

/** The infix operators by precedence, from the lowest. `%` binds tighter than all of them, and signs tighter still. */
const INFIX_LEVELS = [['=', '<>', '<', '>', '<=', '>='], ['&'], ['+', '-'], ['*', '/'], ['^']];
const PERCENT = ['%'];
const SIGNS = ['+', '-'];
const MINUS = ['-'];

/** A recursive descent parser for the tokens of one formula. */
export class Parser {
  private position = 0;
  /**
   * Counts the parentheses and calls that are open around the current token. Braces do not count,
   * since an array holds constants only.
   */
  private depth = 0;

  constructor(private readonly tokens: readonly Token[]) {}

  /** Returns the root of the syntax tree. Throws `FormulaError`. */
  parse(): Node {
    if (this.tokens.length === 0) throw new FormulaError('Formel ist leer');
    const root = this.expression();
    // Tokens can be left after a complete expression, as in `1 2` or `A1)`, and must not be
    // dropped silently.
    if (this.peek()) throw unexpected(this.peek());
    return root;
  }

  private expression(level = 0): Node {
    const operators = INFIX_LEVELS[level];
    if (!operators) return this.percent();
    const first = this.expression(level + 1);
    const rest: OperatorsNode['rest'] = [];
    // The operands of one level stay in a single list from left to right: `1-2-3` becomes `first`
    // 1 and `rest` with -2 and -3.
    for (let op = this.takeOperator(operators); op; op = this.takeOperator(operators)) {
      rest.push({ op, x: this.expression(level + 1) });
    }
    return rest.length > 0 ? { t: 'ops', first, rest } : first;
  }

  private percent(): Node {
    // Signs are read inside the percent, so `-5%` becomes a `pct` node around a `un` node. The
    // right operand of `^` also arrives here, so `2^-1` needs no special case.
    const x = this.signed();
    let count = 0;
    while (this.takeOperator(PERCENT)) count++;
    return count > 0 ? { t: 'pct', x, count } : x;
  }

  private signed(): Node {
    let signs = '';
    for (let sign = this.takeOperator(SIGNS); sign; sign = this.takeOperator(SIGNS)) signs += sign;
    const x = this.primary();
    return signs ? { t: 'un', signs, x } : x;
  }

  private primary(): Node {
    if (this.take('(')) return { t: 'paren', x: this.nested(() => this.parenthesised()) };
    if (this.take('{')) return { t: 'arr', rows: this.arrayRows() };
    const token = this.tokens[this.position++];
    if (!token) throw new FormulaError('Formel endet zu früh');
    if (token.t === 'val') return token.node;
    if (token.t !== 'fn') throw unexpected(token);
    // The `fn` token already includes the opening parenthesis, so reading starts at the first
    // argument.
    const args = this.nested(() => this.arguments());
    assertArgumentCount(token.name, args.length);
    if (token.name === 'TEXT') assertTextFormat(args[1]);
    return { t: 'fn', name: token.name, xlfn: token.xlfn, args };
  }

  private nested<T>(read: () => T): T {
    if (++this.depth > NESTING_MAX) {
      throw new FormulaError(`zu tief verschachtelt (höchstens ${NESTING_MAX} Ebenen)`);
    }
    const result = read();
    // The count is not restored when `read` throws, because an error ends the whole parse.
    this.depth--;
    return result;
  }

  private parenthesised(): Node {
    const inner = this.expression();
    if (!this.take(')')) throw new FormulaError(`Klammer ) fehlt (stattdessen ${shown(this.peek())})`);
    return inner;
  }

  private arguments(): (Node | null)[] {
    const args: (Node | null)[] = [];
    if (this.take(')')) return args;
    // `IF(A1,,2)` gives three entries with null in the middle, and a comma right before the
    // closing parenthesis adds a final null. Only `()` gives an empty list, which is why that case
    // returns earlier.
    do args.push(this.isAt(',') || this.isAt(')') ? null : this.expression());
    while (this.take(','));
    if (this.take(')')) return args;
    throw this.peek() ? unexpected(this.peek()) : new FormulaError('Klammer ) fehlt');
  }

  private arrayRows(): ConstantNode[][] {
    const rows: ConstantNode[][] = [];
    do {
      const row = [this.arrayElement()];
      while (this.take(',')) row.push(this.arrayElement());
      rows.push(row);
    } while (this.take(';'));
    if (!this.take('}')) throw new FormulaError(`unerwartet in {…}: ${shown(this.peek())}`);
    if (rows.some((row) => row.length !== rows[0]?.length)) {
      throw new FormulaError('die Zeilen in {…} sind unterschiedlich lang');
    }
    return rows;
  }

  private arrayElement(): ConstantNode {
    // The lexer yields a minus as a separate operator, so it is joined to the number here. One
    // minus is the limit: `{-1}` gives -1, while `{--1}`, `{+1}` and `{-TRUE}` are refused.
    const isNegative = this.takeOperator(MINUS) !== undefined;
    const token = this.tokens[this.position++];
    const node = token?.t === 'val' ? token.node : undefined;
    if (isNegative && node?.t === 'num') return { t: 'num', v: -node.v };
    if (!isNegative && node && node.t !== 'ref') return node;
    throw new FormulaError('in {…} stehen nur Zahlen, "Text", TRUE/FALSE oder Fehlerwerte');
  }

  private peek(): Token | undefined {
    return this.tokens[this.position];
  }

  private isAt(punctuation: string): boolean {
    const token = this.peek();
    return token?.t === 'p' && token.text === punctuation;
  }

  /** Consumes the next token if it is this punctuation. */
  private take(punctuation: string): boolean {
    if (!this.isAt(punctuation)) return false;
    this.position++;
    return true;
  }

  /** Consumes the next token and returns its text if it is one of these operators. */
  private takeOperator(operators: readonly string[]): string | undefined {
    const token = this.peek();
    if (token?.t !== 'op' || !operators.includes(token.text)) return undefined;
    this.position++;
    return token.text;
  }
}

function unexpected(token: Token | undefined): FormulaError {
  return new FormulaError(`unerwartet: ${shown(token)}`);
}

/** Describes a token in a message. */
function shown(token: Token | undefined): string {
  if (!token) return 'Ende';
  if (token.t === 'val') return 'Wert';
  return token.t === 'fn' ? `„${token.name}(“` : `„${token.text}“`;
}
