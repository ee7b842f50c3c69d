import type { Readable } from 'node:stream';

/** Of what a command line writes on standard error, only the end is kept. */
const TAIL = 4000;

/**
 * Hands over each line of a command line's output. Only a line feed ends a line: other characters that count as
 * line ends elsewhere stand unescaped within JSON.
 */
export function readLines(stream: Readable, take: (line: string) => void): void {
  let begun = '';
  stream.setEncoding('utf8');
  stream.on('data', (piece: string) => {
    let start = 0;
    for (let end = piece.indexOf('\n'); end >= 0; end = piece.indexOf('\n', start)) {
      const line = begun + piece.slice(start, end);
      begun = '';
      start = end + 1;
      take(line);
    }
    begun += piece.slice(start);
  });
  stream.on('end', () => {
    if (begun) take(begun);
  });
  // How the process ended tells more than its broken pipe.
  stream.on('error', () => {});
}

/** Listens to standard error; asked later, it returns the last three lines in one. */
export function lastWords(stream: Readable): () => string {
  let tail = '';
  stream.setEncoding('utf8');
  stream.on('data', (piece: string) => {
    tail = (tail + piece).slice(-TAIL);
  });
  stream.on('error', () => {});
  return () => tail.trim().split('\n').slice(-3).join(' ');
}
