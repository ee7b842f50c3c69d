const TEXT_PREVIEW_MAX_LINES = 20_000;
const MAX_LINE_LENGTH = 10_000;

/** Number of lines per block. The browser lays out whole blocks. */
const BLOCK = 100;

export interface TextLines {
  /** The shown lines in blocks of the same size. */
  blocks: string[][];
  /** Number of lines beyond the limit, which are not shown. */
  left: number;
  /** Width of the longest shown line, in characters of a fixed-width font. */
  width: number;
}

/** Splits a text into lines. Lines beyond the limit are only counted, without creating strings for them. */
export function splitLines(source: string): TextLines {
  const text = source.endsWith('\n') ? source.slice(0, -1) : source;
  const blocks: string[][] = [];
  let width = 0;
  let count = 0;
  let position = 0;
  while (position <= text.length && count < TEXT_PREVIEW_MAX_LINES) {
    const next = text.indexOf('\n', position);
    const end = next < 0 ? text.length : next;
    const line = shownLine(text, position, end);
    width = Math.max(width, widthOf(line));
    if (count % BLOCK === 0) blocks.push([]);
    blocks.at(-1)?.push(line);
    count += 1;
    position = end + 1;
  }
  let left = 0;
  for (; position <= text.length; left += 1) {
    const next = text.indexOf('\n', position);
    position = (next < 0 ? text.length : next) + 1;
  }
  return { blocks, left, width };
}

function shownLine(text: string, start: number, end: number): string {
  if (end - start > MAX_LINE_LENGTH) return `${text.slice(start, start + MAX_LINE_LENGTH).toWellFormed()}…`;
  return text.slice(start, text[end - 1] === '\r' ? end - 1 : end);
}

/** The width of a line in characters. Tabs count as eight, Asian characters and emojis as two. */
function widthOf(line: string): number {
  const wide = line.match(/[\u1100-\uFFFF]/g)?.length ?? 0;
  const tabs = line.match(/\t/g)?.length ?? 0;
  return line.length + wide + tabs * 7;
}
