import type { Readable } from 'node:stream';
import { type Fields, fields, parseJson } from '@norv/shared/json';

/** Of what a command line writes on standard error, only the end is kept. */
const TAIL = 4000;
/** The longest line of output, in characters: the largest files that tools return fit in. */
const LONGEST_LINE = 64 * 1024 * 1024;

/**
 * Hands over each line of a command line's output. Only a line feed ends a line: other characters that count as
 * line ends elsewhere stand unescaped within JSON.
 */
export function readLines(stream: Readable, take: (line: string) => void, longest = LONGEST_LINE): void {
  const hand = (line: string) => {
    try {
      take(line);
    } catch (error) {
      notUnderstood(error);
    }
  };
  let begun = '';
  /** Within a line that is left out: an agent could fill the daemon's memory with one that never ends. */
  let endless = false;
  stream.setEncoding('utf8');
  stream.on('data', (piece: string) => {
    let start = 0;
    for (let end = piece.indexOf('\n'); end >= 0; end = piece.indexOf('\n', start)) {
      const line = begun + piece.slice(start, end);
      begun = '';
      start = end + 1;
      if (!endless) hand(line);
      endless = false;
    }
    endless ||= begun.length + piece.length - start > longest;
    begun = endless ? '' : begun + piece.slice(start);
  });
  stream.on('end', () => {
    if (begun) hand(begun);
  });
  // How the process ended tells more than its broken pipe.
  stream.on('error', () => {});
}

/** An agent with a shell can write into the output of its own CLI. That must not end the daemon. */
export function notUnderstood(error: unknown): void {
  console.warn('[norvd] Zeile einer Agenten-CLI nicht verstanden', error);
}

/**
 * Listens to standard error; asked later, it returns the last three lines in one. Who has to know at once is told the
 * whole end whenever it grows.
 */
export function lastWords(stream: Readable, heard?: (tail: string) => void): () => string {
  let tail = '';
  stream.setEncoding('utf8');
  stream.on('data', (piece: string) => {
    tail = (tail + piece).slice(-TAIL);
    heard?.(tail);
  });
  stream.on('error', () => {});
  return () => tail.trim().split('\n').slice(-3).join(' ');
}

/** How a process ended, for an error message. A process that a signal ended has no exit code. */
export function exitText(code: number | null, signal?: string | null): string {
  if (code !== null) return `Code ${code}`;
  return signal ? `Signal ${signal}` : 'durch ein Signal';
}

/** The object in a line of output; an empty one where there is none. */
export function readCliLine(line: string): Fields {
  return fields(parseJson(line));
}

/** A text; the empty one for anything else. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** A number of tokens or a price; 0 for what can be neither. */
export function count(value: unknown): number {
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? Math.max(0, number) : 0;
}

/**
 * The id that a CLI gives its session, or null. It becomes an argument of the next run, where one that looks like an
 * option could allow anything, and one that no argument can hold would keep every later run from starting.
 */
export function sessionId(value: unknown): string | null {
  return typeof value === 'string' && /^\w[\w.:-]{0,199}$/.test(value) ? value : null;
}
