/** Reads the literal paths of a script, and decides whether the helper can examine them before the script runs. */

import type { Code } from './code.ts';
import { asValue } from './lexer.ts';

export interface AsPathPart {
  kind: 'posix' | 'name' | 'disk' | 'home' | 'desktop' | 'startup-disk';
  /** Empty for `home`, `desktop` and `startup-disk`. */
  value: string;
}

/** The parts of a path: first the file or folder itself, then each container after `of`, with the outermost last. */
export type AsPathReference = AsPathPart[];

export interface PathArgument {
  references: AsPathReference[];
  /** The position after the argument. */
  end: number;
}

/** The words that start a path part. They are followed by a string, unless the part has no value. */
interface PartForm {
  words: string[];
  /** The kind of the part. "by-value" means `posix` if the value begins with "/", and `name` otherwise. */
  kind: AsPathPart['kind'] | 'by-value';
  valueless?: true;
}

const CONTAINER_FORMS: readonly PartForm[] = [
  { words: ['folder'], kind: 'name' },
  { words: ['item'], kind: 'name' },
  { words: ['disk'], kind: 'disk' },
  { words: ['home'], kind: 'home', valueless: true },
  { words: ['desktop'], kind: 'desktop', valueless: true },
  { words: ['startup', 'disk'], kind: 'startup-disk', valueless: true },
];

const FIRST_FORMS: readonly PartForm[] = [
  { words: [], kind: 'by-value' },
  { words: ['posix', 'file'], kind: 'posix' },
  { words: ['document', 'file'], kind: 'name' },
  { words: ['application', 'file'], kind: 'name' },
  { words: ['file'], kind: 'by-value' },
  { words: ['alias'], kind: 'by-value' },
  { words: ['file', 'name'], kind: 'by-value' },
  { words: ['workbook', 'file', 'name'], kind: 'by-value' },
  ...CONTAINER_FORMS,
];

/**
 * Reads a path, a list of paths or a path in parentheses. Returns null for anything else. Brackets can be nested
 * without limit, so a stack is used instead of recursion.
 */
export function pathArg(code: Code, start: number): PathArgument | null {
  const references: AsPathReference[] = [];
  const closers: string[] = [];
  let at = start;
  for (;;) {
    for (; code.term(at) === '(' || code.term(at) === '{'; at++)
      closers.push(code.term(at) === '(' ? ')' : '}');
    const chain = pathChain(code, at);
    if (!chain) return null;
    references.push(chain.reference);
    at = skipAsAlias(code, chain.end);
    while (code.term(at) === closers.at(-1)) {
      closers.pop();
      at = skipAsAlias(code, at + 1);
    }
    if (closers.length === 0) return { references, end: at };
    if (closers.at(-1) !== '}' || code.term(at) !== ',') return null;
    at++;
  }
}

function pathChain(code: Code, start: number): { reference: AsPathReference; end: number } | null {
  const reference: AsPathReference = [];
  let found = pathRef(code, start, FIRST_FORMS);
  while (found) {
    reference.push(found.part);
    if (code.term(found.end) !== 'of') return { reference, end: found.end };
    found = pathRef(code, found.end + 1, CONTAINER_FORMS);
  }
  return null;
}

function pathRef(
  code: Code,
  at: number,
  forms: readonly PartForm[],
): { part: AsPathPart; end: number } | null {
  for (const { words, kind, valueless } of forms) {
    const after = at + words.length;
    const literal = valueless ? undefined : code.string(after);
    if (!(valueless || literal) || !code.has(at, ...words)) continue;
    const value = literal ? asValue(literal) : '';
    const kindByValue = value.startsWith('/') ? 'posix' : 'name';
    return {
      part: { kind: kind === 'by-value' ? kindByValue : kind, value },
      end: literal ? after + 1 : after,
    };
  }
  return null;
}

function skipAsAlias(code: Code, at: number): number {
  return code.has(at, 'as', 'alias') ? at + 2 : at;
}

/** Whether a reference identifies exactly one place: it starts from a known root and contains no "." or "..". */
export function asPathCheckable(reference: readonly AsPathPart[]): boolean {
  const outermost = reference.at(-1);
  if (!outermost || (outermost.kind === 'name' && !outermost.value.includes(':'))) return false;
  return reference.every(isPartCheckable);
}

function isPartCheckable({ kind, value }: AsPathPart): boolean {
  if (kind === 'posix') return value.startsWith('/') && !value.split('/').some(isDots);
  if (kind === 'disk') return value !== '' && !value.includes(':');
  if (kind !== 'name') return true;
  if (!value.includes(':')) return isPlainName(value) && !value.includes('/');
  // This is an HFS path, in which a trailing colon marks a folder.
  return (value.endsWith(':') ? value.slice(0, -1) : value).split(':').every(isPlainName);
}

function isPlainName(name: string): boolean {
  return name !== '' && !isDots(name);
}

function isDots(name: string): boolean {
  return name === '.' || name === '..';
}
