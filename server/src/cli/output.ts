import type { HelpCode } from '#services/installation/help-codes.ts';

/** An expected failure of a command. It is printed without a stack trace, with a link to its help page. */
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

/**
 * Whether to use colours. Determined once and also used for standard error, so that the output of a command is
 * consistent.
 */
const colored = Boolean(process.stdout.isTTY) && !process.env.NO_COLOR;

const style = (code: number | string) => (text: string) => (colored ? `\x1b[${code}m${text}\x1b[0m` : text);

export const bold = style(1);
export const red = style(31);
export const green = style(32);
export const yellow = style(33);
export const gray = style(90);
/**
 * Prints black on white regardless of the terminal's colours, because cameras can only read QR codes that are dark on
 * light.
 */
export const blackOnWhite = style('38;5;16;48;5;231');

export function print(text = ''): void {
  process.stdout.write(`${text}\n`);
}

export const ok = (text: string) => printText(`${green('✓')} ${text}`, 2);
export const warn = (text: string) => printText(`${yellow('!')} ${text}`, 2);
export const info = (text: string) => printText(`${gray('·')} ${text}`, 2);

/** Prints text. On a terminal, long lines are wrapped between words, and continued with `indent` spaces. */
export function printText(text: string, indent = 0): void {
  print(fitted(text, process.stdout, indent));
}

export function error(text: string): void {
  process.stderr.write(`${fitted(`${red('✗')} ${text}`, process.stderr, 2)}\n`);
}

/** Prints a warning to standard error, so that a program can still read the command's output. */
export function warnAside(text: string): void {
  process.stderr.write(`${fitted(`${yellow('!')} ${text}`, process.stderr, 2)}\n`);
}

/**
 * Prints rows in aligned columns below a header. Cells may contain colours. If the terminal is too narrow, the cells of
 * the column `elastic` are shortened, so these must not contain colours.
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
 * Formats a text from outside, such as a device's name, as a single line without control characters. These could
 * otherwise change what the terminal shows.
 */
export function safeLine(text: string): string {
  return text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]+/gu, ' ').trim();
}

function fitted(text: string, { isTTY, columns }: NodeJS.WriteStream, indent: number): string {
  return isTTY && columns > 0 ? wrap(text, columns, indent) : text;
}

/** Wraps lines between words. Words that are longer than a line are not split, so that addresses stay intact. */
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
