import type { HelpCode } from '#services/installation/help-codes.ts';

/** A failure that a command expects. It is printed without a trace, and with the link to its help page. */
export class CliError extends Error {
  readonly code: HelpCode | null;
  readonly exitCode: number;

  constructor(message: string, code: HelpCode | null = null, exitCode = 1) {
    super(message);
    this.code = code;
    this.exitCode = exitCode;
  }
}

const ELASTIC_MIN = 10;

/** Decided once, for standard error too: one command's output never mixes both forms. */
const colored = Boolean(process.stdout.isTTY) && !process.env.NO_COLOR;

const style = (code: number | string) => (text: string) => (colored ? `\x1b[${code}m${text}\x1b[0m` : text);

export const bold = style(1);
export const red = style(31);
export const green = style(32);
export const yellow = style(33);
export const gray = style(90);
/** Whatever the colours of the terminal are: cameras read QR codes only as dark on light. */
export const blackOnWhite = style('38;5;16;48;5;231');

export function print(text = ''): void {
  process.stdout.write(`${text}\n`);
}

export const ok = (text: string) => printText(`${green('✓')} ${text}`, 2);
export const warn = (text: string) => printText(`${yellow('!')} ${text}`, 2);
export const info = (text: string) => printText(`${gray('·')} ${text}`, 2);

/** Prints sentences. On a terminal, longer lines break between words and go on after `indent` blanks. */
export function printText(text: string, indent = 0): void {
  print(fitted(text, process.stdout, indent));
}

export function error(text: string): void {
  process.stderr.write(`${fitted(`${red('✗')} ${text}`, process.stderr, 2)}\n`);
}

/**
 * Prints rows in aligned columns below a header. Cells may be coloured. On a terminal that is too narrow, the cells of
 * the column `elastic`, which has no colours, are shortened.
 */
export function table(
  header: readonly string[],
  rows: readonly (readonly string[])[],
  elastic?: number,
): void {
  const { isTTY, columns } = process.stdout;
  const widths = header.map((title, column) =>
    Math.max(...[title, ...rows.map((row) => row[column] ?? '')].map(visibleLength)),
  );
  const excess = widths.reduce((sum, width) => sum + width + 2, -2) - columns;
  if (elastic !== undefined && isTTY && columns > 0 && excess > 0) {
    widths[elastic] = Math.max(ELASTIC_MIN, (widths[elastic] ?? 0) - excess);
  }
  const cell = (text: string, width: number, column: number) =>
    padded(column === elastic ? shortened(text, width) : text, width);
  const line = (cells: readonly string[]) =>
    widths.map((width, column) => cell(cells[column] ?? '', width, column)).join('  ');
  print(gray(line(header)));
  for (const row of rows) print(line(row));
}

/**
 * A text that somebody else chose, such as a device's name, on one line and without control characters. They could
 * otherwise rewrite what the terminal shows.
 */
export function foreign(text: string): string {
  return text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]+/gu, ' ').trim();
}

function fitted(text: string, { isTTY, columns }: NodeJS.WriteStream, indent: number): string {
  return isTTY && columns > 0 ? wrap(text, columns, indent) : text;
}

/** Breaks lines between words. A longer word keeps its own line, so that addresses stay whole. */
export function wrap(text: string, columns: number, indent: number): string {
  const wrapLine = (line: string) => {
    const lines = [''];
    for (const word of line.split(/(?<=\S)(?=\s)/)) {
      const last = lines.at(-1) ?? '';
      if (last.trim() === '' || visibleLength(last + word) <= columns) lines[lines.length - 1] = last + word;
      else lines.push(' '.repeat(indent) + word.trimStart());
    }
    return lines.join('\n');
  };
  return text.split('\n').map(wrapLine).join('\n');
}

function shortened(text: string, width: number): string {
  const characters = [...text];
  return characters.length > width ? `${characters.slice(0, width - 1).join('')}…` : text;
}

function padded(text: string, width: number): string {
  return text + ' '.repeat(Math.max(0, width - visibleLength(text)));
}

function visibleLength(text: string): number {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: colours begin with one.
  return [...text.replace(/\x1b\[[\d;]*m/g, '')].length;
}
