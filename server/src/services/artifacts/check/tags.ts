/**
 * Reads the tags of a page in one pass. Pages are untrusted, so the time must stay linear: positions only move
 * forward, and a tag has at most 2,000 characters.
 */

const MAX_TAG = 2_000;
const TAG_NAME = /[a-z][\w-]*/iy;

/**
 * Steps through the tags in order, including those within scripts, styles and comments. Skips broken tags. The fields
 * describe the current tag, because creating an object for each of up to a million tags would take too long.
 */
export class TagScanner {
  /** The position of `<`. */
  start = -1;
  /** The position after `>`. */
  end = 0;
  /** The name in lower case. */
  name = '';
  closing = false;
  private nameEnd = 0;
  private readonly page: string;
  private lt: number;
  private gt = -1;

  constructor(page: string) {
    this.page = page;
    this.lt = page.indexOf('<');
  }

  /** Moves to the next tag. False at the end of the page. */
  next(): boolean {
    const { page } = this;
    while (this.lt >= 0) {
      const start = this.lt;
      this.lt = page.indexOf('<', start + 1);
      if (this.gt < start) this.gt = page.indexOf('>', start);
      if (this.gt < 0) break;
      if (this.gt - start > MAX_TAG) continue;
      if (this.lt >= 0 && this.lt < this.gt) {
        // An inner `<` belongs to the tag only within an attribute's value, as in `data-if="n<3"`.
        if (!endsInQuotes(page, start, this.lt)) continue;
        this.lt = page.indexOf('<', this.gt);
      }
      if (this.read(start)) return true;
    }
    this.lt = -1;
    return false;
  }

  /** The text between the name and the end of the tag. */
  get attributes(): string {
    return this.page.slice(this.nameEnd, this.selfClosing ? this.end - 2 : this.end - 1);
  }

  get selfClosing(): boolean {
    return this.page[this.end - 2] === '/';
  }

  /** Continues at the first `<` at or after a position. */
  skipTo(position: number): void {
    if (this.lt >= 0 && this.lt < position) this.lt = this.page.indexOf('<', position);
  }

  private read(start: number): boolean {
    const closing = this.page[start + 1] === '/';
    const nameStart = closing ? start + 2 : start + 1;
    TAG_NAME.lastIndex = nameStart;
    if (!TAG_NAME.test(this.page)) return false;
    this.start = start;
    this.end = this.gt + 1;
    this.closing = closing;
    this.nameEnd = TAG_NAME.lastIndex;
    this.name = this.page.slice(nameStart, this.nameEnd).toLowerCase();
    return true;
  }
}

function endsInQuotes(page: string, start: number, end: number): boolean {
  let inside = false;
  for (let at = start; at < end; at += 1) if (page[at] === '"') inside = !inside;
  return inside;
}

/** The content of an element, at a position of the page. */
export interface Block {
  start: number;
  content: string;
}

/** Lists the elements of a name, each up to its next end tag. Without an end tag, an element runs to the page's end. */
export function blocks(page: string, name: string): Block[] {
  const found: Block[] = [];
  const lastStart = lastMatch(page, new RegExp(`<${name}\\b`, 'gi'));
  const endTag = new RegExp(`</${name}\\s*>`, 'gi');
  const tag = new TagScanner(page);
  while (tag.start < lastStart && tag.next()) {
    if (tag.name !== name || tag.closing) continue;
    endTag.lastIndex = tag.end;
    const end = endTag.exec(page);
    found.push({ start: tag.end, content: page.slice(tag.end, end?.index) });
    if (!end) break;
    tag.skipTo(endTag.lastIndex);
  }
  return found;
}

function lastMatch(page: string, pattern: RegExp): number {
  let last = -1;
  while (pattern.test(page)) last = pattern.lastIndex;
  return last;
}

/** Replaces scripts, styles and comments by blanks of the same length, so that positions stay valid. */
export function markupOnly(page: string): string {
  const open = /<(?:!--|(script|style)\b)/gi;
  let output = '';
  let copied = 0;
  for (let start = open.exec(page); start; start = open.exec(page)) {
    const close = start[1] ? new RegExp(`</${start[1]}\\s*>`, 'gi') : /-->/g;
    close.lastIndex = open.lastIndex;
    const end = close.test(page) ? close.lastIndex : page.length;
    output += page.slice(copied, start.index) + ' '.repeat(end - start.index);
    copied = end;
    open.lastIndex = end;
  }
  return output + page.slice(copied);
}

/** Returns the text content of a short piece of markup. */
export function visibleText(markup: string): string {
  return markup
    .replace(/<[^>]*>/g, ' ')
    .replaceAll('&nbsp;', ' ')
    .replace(/\s+/g, ' ')
    .trim();
}
