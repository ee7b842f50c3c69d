import type { Readable } from 'node:stream';
import { type Fields, fields, parseJson } from '@norv/shared/json';
import { lastError } from '#base/processes/last-error.ts';

/** The number of characters that are kept from the end of standard error. */
const TAIL = 4000;
/** The longest line of output in characters. It is large enough for the largest files that tools return. */
const LONGEST_LINE = 64 * 1024 * 1024;

/**
 * Calls `take` with each line of a command line's output. Only a line feed ends a line, because JSON may contain other
 * line separators unescaped.
 */
export function readLines(stream: Readable, take: (line: string) => void, longest = LONGEST_LINE): void {
  const processLine = (line: string) => {
    try {
      take(line);
    } catch (error) {
      logUnreadableLine(error);
    }
  };
  let partialLine = '';
  /**
   * Whether the current line is too long and is being skipped. An agent could otherwise fill the daemon's memory with a
   * line that never ends.
   */
  let isTooLong = false;
  stream.setEncoding('utf8');
  stream.on('data', (piece: string) => {
    let start = 0;
    for (let end = piece.indexOf('\n'); end >= 0; end = piece.indexOf('\n', start)) {
      const line = partialLine + piece.slice(start, end);
      partialLine = '';
      start = end + 1;
      if (!isTooLong) processLine(line);
      isTooLong = false;
    }
    isTooLong ||= partialLine.length + piece.length - start > longest;
    partialLine = isTooLong ? '' : partialLine + piece.slice(start);
  });
  stream.on('end', () => {
    if (partialLine) processLine(partialLine);
  });
  // Ignore a broken pipe: the way in which the process ended is reported instead.
  stream.on('error', () => {});
}

/**
 * Logs a line that could not be processed. An agent with a shell can write anything into the output of its CLI, and
 * that must not end the daemon.
 */
export function logUnreadableLine(error: unknown): void {
  console.warn('[norvd] Zeile einer Agenten-CLI nicht verstanden', error);
}

/**
 * Collects standard error. The returned function gives the reason for the process's end, in one line. `onData` is
 * called with the collected end whenever more arrives.
 */
export function collectStderr(stream: Readable, onData?: (tail: string) => void): () => string {
  let tail = '';
  stream.setEncoding('utf8');
  stream.on('data', (piece: string) => {
    tail = (tail + piece).slice(-TAIL);
    onData?.(tail);
  });
  stream.on('error', () => {});
  return () => lastError(tail.trim());
}

/** How a process ended, for an error message. A process that a signal ended has no exit code. */
export function exitText(code: number | null, signal?: string | null): string {
  if (code !== null) return `Code ${code}`;
  return signal ? `Signal ${signal}` : 'durch ein Signal';
}

/** Parses a line of output as a JSON object. Any other line gives an empty object. */
export function readCliLine(line: string): Fields {
  return fields(parseJson(line));
}

/** Converts a value to a number of tokens or a price. Returns 0 for a negative or invalid one. */
export function count(value: unknown): number {
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? Math.max(0, number) : 0;
}

/**
 * Validates the session id that a CLI reports; null if it is invalid. The id becomes an argument of the next run. An id
 * that looks like an option could allow anything, and one with characters that no argument can contain would keep every
 * later run from starting.
 */
export function sessionId(value: unknown): string | null {
  return typeof value === 'string' && /^\w[\w.:-]{0,199}$/.test(value) ? value : null;
}
