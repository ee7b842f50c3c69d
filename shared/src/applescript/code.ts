import type { AsToken } from './lexer.ts';

/**
 * Gives access by position to the tokens of a script without comments and continuations. Positions outside the script
 * are empty. Searches use tables that are built once, because a single line may have a million words.
 */
export class Code {
  readonly tokens: readonly AsToken[];
  /** Words in lower case, symbols as written, "\n" for a line end and "" for every other token. */
  private readonly terms: readonly string[];
  private readonly searches = new Map<string, Int32Array>();
  private balancedTos: Int32Array | undefined;

  constructor(tokens: readonly AsToken[]) {
    this.tokens = tokens.filter(({ k }) => k !== 'comment' && k !== 'continuation');
    this.terms = this.tokens.map(termOf);
  }

  get length(): number {
    return this.tokens.length;
  }

  /** Returns the word in lower case, or "" if the token isn't a word. A piped identifier never counts as a word. */
  word(at: number): string {
    return this.tokens[at]?.k === 'word' ? this.term(at) : '';
  }

  /** Returns the word, symbol or "\n" at the position, or "" for any other token. */
  term(at: number): string {
    return this.terms[at] ?? '';
  }

  /** Whether the terms follow each other directly from this position on. */
  has(at: number, ...terms: string[]): boolean {
    return terms.every((term, index) => this.terms[at + index] === term);
  }

  string(at: number): AsToken | undefined {
    const token = this.tokens[at];
    return token?.k === 'string' ? token : undefined;
  }

  /** Whether a statement ends at the position. */
  isEnd(at: number): boolean {
    return at >= this.length || STATEMENT_ENDS.has(this.term(at));
  }

  lineEnd(at: number): number {
    return this.find(at, '\n');
  }

  /**
   * Returns the first position from `from` on at which the terms follow each other directly, or `length` if there is
   * none.
   */
  find(from: number, ...terms: string[]): number {
    const key = terms.join(' ');
    let table = this.searches.get(key);
    if (!table) {
      table = new Int32Array(this.length);
      for (let at = this.length - 1, found = this.length; at >= 0; at--) {
        if (this.terms[at] === terms[0] && this.has(at, ...terms)) found = at;
        table[at] = found;
      }
      this.searches.set(key, table);
    }
    return table[from] ?? this.length;
  }

  /** Whether the terms follow each other directly somewhere between the position and the end of its line. */
  hasOnLine(from: number, ...terms: string[]): boolean {
    return this.find(from, ...terms) < this.lineEnd(from);
  }

  /**
   * Returns the position of the first `to` after a verb, on the same line and at the same bracket depth, or null if
   * there is none.
   */
  balancedTo(verb: number): number | null {
    this.balancedTos ??= findBalancedTos(this.terms);
    return this.balancedTos[verb] || null;
  }
}

const STATEMENT_ENDS: ReadonlySet<string> = new Set(['\n', 'end', ')', '}']);

function termOf({ k, text }: AsToken): string {
  if (k === 'word') return text.toLowerCase();
  if (k === 'newline') return '\n';
  return k === 'symbol' ? text : '';
}

/**
 * Finds the `to` for each position by walking backwards and remembering the nearest `to` of each bracket depth. 0 means
 * none, because a `to` always follows its verb.
 */
function findBalancedTos(terms: readonly string[]): Int32Array {
  const table = new Int32Array(terms.length);
  const toByDepth = new Map<number, number>();
  let depth = 0;
  for (let at = terms.length - 1; at >= 0; at--) {
    const term = terms[at];
    table[at] = toByDepth.get(depth) ?? 0;
    if (term === 'to') toByDepth.set(depth, at);
    else if (term === ')' || term === '}') depth++;
    else if (term === '(' || term === '{') depth--;
    else if (term === '\n' && toByDepth.size > 0) toByDepth.clear();
  }
  return table;
}

/**
 * Returns the words of a script as written, with one space before and after each, so that whole phrases can be
 * searched.
 */
export function joinWords(tokens: readonly AsToken[]): string {
  return ` ${tokens
    .filter(({ k }) => k === 'word')
    .map(({ text }) => text)
    .join(' ')} `;
}
