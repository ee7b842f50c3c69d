/**
 * Finds the blocks of a Markdown text that would freeze the page or overflow the stack, without parsing them.
 *
 * The parser's time is quadratic in the punctuation of one paragraph, and in the quote and list markers of the whole
 * text. The punctuation and line breaks of a block over these limits are masked with Unicode noncharacters, so the
 * parser reads one line of plain text. Masking keeps all offsets and can be undone, so a code block loses nothing by it.
 */

/** Columns of quote markers, list markers and indentation at the start of a line. This bounds the nesting depth. */
const MAX_PREFIX_COLUMNS = 64;
/** A paragraph, list item or table row with at most this many punctuation marks is always cheap. */
const FREE_MARKS = 100;
/** Limits for a whole text. Each allows about a tenth of a second of parsing. */
const BUDGET: Cost = { inline: 1200 ** 2, structure: 4000 };
const PLAIN_LINE_COST = 0.25;
const UNDERLINE_COST = 8;
const TABLE_CELL_COST = 0.25;

interface Cost {
  /** The sum of the squared punctuation counts of paragraphs, list items and table rows. */
  inline: number;
  /** Lines, quote and list markers, table cells and underlined headings. */
  structure: number;
}

const MARKS = /[!-/:-@[-`{-~]/g;
/** Each of these characters is replaced by the noncharacter at the same index of `MASKS`. */
const MASKED = '!"#$%&\'()*+,-./:;<=>?@[\\]^_`{|}~\r\n';
const MASKS = `${String.fromCharCode(...Array.from({ length: 32 }, (_, index) => 0xfdd0 + index))}\ufffe\uffff`;

/** A blank line or a code fence. No paragraph continues across either. */
const BLOCK_END = /^(?:[ \t]*| {0,3}(?:`{3,80}|~{3,80})(?:[^`\r\n]{0,80}))[\r\n]*$/;
const MARKER = /[ \t]*(?:>|(?:[-*+]|\d{1,9}[.)])(?=\s|$))/y;
const BULLET_ITEM = /^ {0,3}[-*+] +\S/;
const NUMBERED_ITEM = /^\d{1,9}[.)] +\S/;
const UNDERLINE = /^[ \t]*(?:=+|-+)\s*$/;
const TABLE_RULE = /^\|(?: *:?-+:? *\|)+\s*$/;

/** Returns the text with its costly blocks masked. An ordinary text is returned unchanged. */
export function maskCostlyBlocks(text: string): string {
  const left = { ...BUDGET };
  let result = '';
  // Neighbouring costly blocks are masked together, because thousands of paragraphs are costly too.
  let costly = '';
  for (const { lines, end } of splitBlocks(text)) {
    const inline = inlineCost(lines);
    const structure = structureCost(lines);
    const fits = inline <= left.inline && structure <= left.structure;
    if (fits && lines.length > 0) {
      left.inline -= inline;
      left.structure -= structure;
      result += mask(costly) + lines.join('') + end;
      costly = '';
    } else if (end.trim() === '') {
      costly += lines.join('') + end;
    } else {
      result += mask(costly + lines.join('')) + end;
      costly = '';
    }
  }
  return result + mask(costly);
}

/** Restores a piece of a masked text. */
export function unmask(text: string): string {
  return text.replace(/[\ufdd0-\ufdef\ufffe\uffff]/g, (masked) => MASKED.charAt(MASKS.indexOf(masked)));
}

/** Leaves the white space at both ends, which separates the text from the blocks around it. */
function mask(text: string): string {
  const content = text.trim();
  const start = text.indexOf(content);
  const masked = content.replace(/[!-/:-@[-`{-~\r\n]/g, (mark) => MASKS.charAt(MASKED.indexOf(mark)));
  return text.slice(0, start) + masked + text.slice(start + content.length);
}

/** The lines of each block, and the blank line or fence that ends it. All keep their line breaks. */
function* splitBlocks(text: string): Generator<{ lines: string[]; end: string }> {
  let lines: string[] = [];
  // The last match is always empty, and so ends the last block.
  for (const [line] of text.matchAll(/[^\r\n]*(?:\r\n?|\n|$)/g)) {
    if (BLOCK_END.test(line)) {
      yield { lines, end: line };
      lines = [];
    } else {
      lines.push(line);
    }
  }
}

/** Counts list items and table rows separately only where the parser is certain to separate them too. */
function inlineCost(lines: readonly string[]): number {
  const markCounts = [0];
  let inList = false;
  let inTable = false;
  let hasMarkers = false;
  for (const [index, line] of lines.entries()) {
    const isItem: boolean =
      BULLET_ITEM.test(line) || (NUMBERED_ITEM.test(line) && mayNumber(line, index, inList));
    if (isItem) inList = !line.startsWith(' ');
    hasMarkers ||= prefixOf(line).markers > 0;
    inTable = line.startsWith('|') && (inTable || (!hasMarkers && isTableHead(line, lines[index + 1])));
    const before = isItem || inTable ? 0 : (markCounts.pop() ?? 0);
    markCounts.push(before + count(line, MARKS));
  }
  return markCounts.reduce((sum, marks) => (marks > FREE_MARKS ? sum + marks ** 2 : sum), 0);
}

/** In the middle of a paragraph only the number 1 starts a list. */
function mayNumber(line: string, index: number, inList: boolean): boolean {
  return index === 0 || inList || /^1\D/.test(line);
}

function isTableHead(line: string, next = ''): boolean {
  if (!TABLE_RULE.test(next) || line.includes('\\') || !line.trimEnd().endsWith('|')) return false;
  return count(line, /\|/g) === count(next, /\|/g);
}

function structureCost(lines: readonly string[]): number {
  let cost = 0;
  // A line without markers of its own may still continue a quote or list, or be filled up to a table's longest row.
  let lineCost = PLAIN_LINE_COST;
  for (const line of lines) lineCost = Math.max(lineCost, count(line, /\|/g) * TABLE_CELL_COST);
  for (const line of lines) {
    const { markers, length } = prefixOf(line);
    if (length + 3 * count(line.slice(0, length), /\t/g) > MAX_PREFIX_COLUMNS) return Infinity;
    const rest = line.slice(length);
    if (markers > 0) lineCost = Math.max(lineCost, 1);
    cost +=
      UNDERLINE.test(rest) || line.trim() === '-' ? UNDERLINE_COST + markers : Math.max(markers, lineCost);
  }
  return cost;
}

/** The quote and list markers at the start of a line, and where the last one ends. */
function prefixOf(line: string): { markers: number; length: number } {
  const prefix = { markers: 0, length: 0 };
  MARKER.lastIndex = 0;
  while (MARKER.test(line)) {
    prefix.markers += 1;
    prefix.length = MARKER.lastIndex;
  }
  return prefix;
}

function count(text: string, pattern: RegExp): number {
  return text.match(pattern)?.length ?? 0;
}
