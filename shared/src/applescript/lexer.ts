/**
 * Splits an AppleScript into tokens. The native helper follows the same rules, so that both sides get the same normal
 * form and the same verdict. All positions count code points.
 */

type AsTokenKind =
  | 'string'
  | 'identifier'
  | 'comment'
  | 'rawcode'
  | 'word'
  | 'number'
  | 'symbol'
  | 'newline'
  | 'continuation'
  | 'bad'
  | 'unclosed';

export interface AsToken {
  k: AsTokenKind;
  /** The token's text as written, including delimiters and escapes. */
  text: string;
  start: number;
  /** The position after the last code point. */
  end: number;
}

const AS_OPERATORS: ReadonlySet<string> = new Set(['≠', '≤', '≥', '÷']);

type Chars = readonly string[];
type Match = [kind: AsTokenKind, end: number];

/** The latest script with its tokens. One call of a tool checks its script about ten times. */
let latest: { script: string; tokens: readonly AsToken[] } = { script: '', tokens: [] };

/**
 * Splits a script into tokens. Never throws: errors become `bad` and `unclosed` tokens. The gaps between tokens contain
 * only spaces and tabs.
 */
export function tokenizeAppleScript(script: string): readonly AsToken[] {
  if (latest.script !== script) latest = { script, tokens: tokenize(script) };
  return latest.tokens;
}

function tokenize(script: string): AsToken[] {
  const chars = Array.from(script);
  const tokens: AsToken[] = [];
  let position = 0;
  // The same position as `position`, but in the UTF-16 units that `slice` needs.
  let offset = 0;
  for (;;) {
    const start = skipWhile(chars, position, isBlank);
    if (start === chars.length) return tokens;
    const [k, end] = matchToken(chars, start);
    const from = offset + start - position;
    offset = from;
    for (position = start; position < end; position++) offset += chars[position]?.length ?? 0;
    tokens.push({ k, text: script.slice(from, offset), start, end });
  }
}

/**
 * Returns the text between the delimiters of a string or piped identifier, with its escapes as written. Other tokens
 * are returned unchanged.
 */
export function asInner({ k, text }: AsToken): string {
  return k === 'string' || k === 'identifier' ? text.slice(1, -1) : text;
}

const ESCAPES: ReadonlyMap<string, string> = new Map([
  ['n', '\n'],
  ['r', '\r'],
  ['t', '\t'],
]);

/** Returns the value of a string token: its inner text with resolved escapes. */
export function asValue(token: AsToken): string {
  return asInner(token).replace(/\\(.)/gsu, (_escape, char: string) => ESCAPES.get(char) ?? char);
}

function matchToken(chars: Chars, at: number): Match {
  const char = chars[at] ?? '';
  const next = chars[at + 1];
  if (char === '"') return matchDelimited(chars, at, 'string');
  if (char === '|') return matchDelimited(chars, at, 'identifier');
  if (char === '(' && next === '*') return ['comment', blockCommentEnd(chars, at)];
  if (char === '#' || (char === '-' && next === '-'))
    return ['comment', skipWhile(chars, at, (c) => !isLineBreak(c))];
  if (char === '«') {
    const close = chars.indexOf('»', at);
    return close < 0 ? ['unclosed', chars.length] : ['rawcode', close + 1];
  }
  if (char === '¬') return ['continuation', lineBreakEnd(chars, skipWhile(chars, at + 1, isBlank)) ?? at + 1];
  const lineEnd = lineBreakEnd(chars, at);
  if (lineEnd !== null) return ['newline', lineEnd];
  if (isLetter(char)) return ['word', skipWhile(chars, at, (c) => isLetter(c) || isDigit(c))];
  if (isDigit(char)) return ['number', skipWhile(chars, at, (c) => isDigit(c) || c === '.')];
  return [(char >= '!' && char <= '~') || AS_OPERATORS.has(char) ? 'symbol' : 'bad', at + 1];
}

function matchDelimited(chars: Chars, start: number, kind: AsTokenKind): Match {
  for (let at = start + 1; at < chars.length; at++) {
    if (chars[at] === '\\') at++;
    else if (chars[at] === chars[start]) return [kind, at + 1];
  }
  return ['unclosed', chars.length];
}

/**
 * Returns the end of a block comment. Block comments can be nested, and an unclosed one reaches to the end of the text.
 */
function blockCommentEnd(chars: Chars, start: number): number {
  let depth = 1;
  let at = start + 2;
  while (depth > 0 && at < chars.length) {
    const opens = chars[at] === '(' && chars[at + 1] === '*';
    const closes = chars[at] === '*' && chars[at + 1] === ')';
    if (opens) depth++;
    if (closes) depth--;
    at += opens || closes ? 2 : 1;
  }
  return at;
}

/** Returns the position after the line break (CR, LF or CR LF) at `at`, or null if there is none. */
function lineBreakEnd(chars: Chars, at: number): number | null {
  if (!isLineBreak(chars[at] ?? '')) return null;
  return chars[at] === '\r' && chars[at + 1] === '\n' ? at + 2 : at + 1;
}

function skipWhile(chars: Chars, start: number, matches: (char: string) => boolean): number {
  let at = start;
  while (at < chars.length && matches(chars[at] ?? '')) at++;
  return at;
}

function isBlank(char: string): boolean {
  return char === ' ' || char === '\t';
}

function isLineBreak(char: string): boolean {
  return char === '\r' || char === '\n';
}

function isLetter(char: string): boolean {
  return (char >= 'a' && char <= 'z') || (char >= 'A' && char <= 'Z') || char === '_';
}

function isDigit(char: string): boolean {
  return char >= '0' && char <= '9';
}
