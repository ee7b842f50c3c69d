/**
 * Scans the XML of office files without building a tree. Malformed input is never an error: the functions return what
 * they can find. Each call takes time linear in its input, because no search starts where an earlier one has been.
 *
 * A tag is the text of a start tag from `<` to `>`. A body is the text between a start tag and its closing tag.
 * There is no DTD, no entity beyond the five predefined ones, and nothing is ever loaded from elsewhere.
 */

export interface XmlElement {
  tag: string;
  body: string;
}

/** The number of raw characters to decode per character that is shown, because an entity has up to about ten. */
export const RAW_FACTOR = 12;
const ATTR_MAX = 64 * 1024;
const UNPREFIX_PIECE = 1 << 20;

const REFERENCE = /&(?:#x([0-9a-f]+)|#([0-9]+)|([a-z]+));/gi;
const PREDEFINED = new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
]);
const CODE_POINT_MAX = 0x10ffff;
/** The escapes of SpreadsheetML, such as `_x000D_`. */
const XSTRING_ESCAPE = /_x([0-9a-f]{4})_/gi;
/** All control characters except tab, line feed, carriage return and those above the ASCII range. */
const CONTROL_CHARACTERS = /(?![\t\n\r\u0080-\u009f])\p{Cc}/gu;
const LONE_SURROGATES = /\p{Surrogate}/gu;

const DOUBLE_QUOTE = 0x22;
const SINGLE_QUOTE = 0x27;
const GREATER_THAN = 0x3e;

/** Decodes the references of a text, and with `xstring` also the escapes of SpreadsheetML. */
export function decode(text: string, xstring = false): string {
  const decoded = text.replace(REFERENCE, (reference, hex?: string, decimal?: string, name?: string) => {
    if (name !== undefined) return PREDEFINED.get(name.toLowerCase()) ?? reference;
    const codePoint = hex === undefined ? Number(decimal) : Number.parseInt(hex, 16);
    return codePoint <= CODE_POINT_MAX ? String.fromCodePoint(codePoint) : '';
  });
  const unescaped = xstring
    ? decoded.replace(XSTRING_ESCAPE, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))
    : decoded;
  // JSON needs six characters for each of these, which the estimated output size does not allow for.
  return unescaped.replace(CONTROL_CHARACTERS, '').replace(LONE_SURROGATES, '\ufffd');
}

/** Removes the prefixes of elements, so `<x:row r:id="1">` becomes `<row r:id="1">`. */
export function unprefix(xml: string): string {
  const pieces: string[] = [];
  for (let start = 0; start < xml.length; ) {
    // Work in pieces: replacing in a whole sheet at once would need several times its memory.
    const next = xml.indexOf('<', start + UNPREFIX_PIECE);
    const end = next < 0 ? xml.length : next;
    pieces.push(xml.slice(start, end).replace(/(<\/?)[a-z_][\w.-]*:/gi, '$1'));
    start = end;
  }
  return pieces.join('');
}

const attributePatterns = new Map<string, RegExp>();

/**
 * Reads an attribute in double quotes. A name without a colon also finds the attribute with a prefix. Returns null for
 * a missing attribute, and for one of more than 64 K characters.
 */
export function attr(tag: string, name: string, xstring = false): string | null {
  let pattern = attributePatterns.get(name);
  if (!pattern) {
    if (!/^[\w:-]+$/.test(name)) throw new Error(`attr: ungültiger Attributname ${JSON.stringify(name)}`);
    pattern = new RegExp(`\\s${name.includes(':') ? '' : '(?:[\\w.-]+:)?'}${name}="([^"]*)"`);
    attributePatterns.set(name, pattern);
  }
  const value = pattern.exec(tag)?.[1];
  return value === undefined || value.length > ATTR_MAX ? null : decode(value, xstring);
}

/**
 * Yields the elements with this name in document order. Elements of the same name inside each other are not paired:
 * the body ends at the first closing tag. The sequence ends at an element that is never closed.
 */
export function* elements(xml: string, name: string): Generator<XmlElement, void, undefined> {
  const closingTag = `</${name}>`;
  for (let start = findStart(xml, name, 0); start >= 0; ) {
    const tagEnd = findTagEnd(xml, start);
    if (tagEnd < 0) return;
    const tag = xml.slice(start, tagEnd);
    let next = tagEnd;
    let body = '';
    if (!isEmptyElement(xml, tagEnd)) {
      const bodyEnd = xml.indexOf(closingTag, tagEnd);
      if (bodyEnd < 0) return;
      body = xml.slice(tagEnd, bodyEnd);
      next = bodyEnd + closingTag.length;
    }
    yield { tag, body };
    start = findStart(xml, name, next);
  }
}

export function first(xml: string, name: string): XmlElement | undefined {
  for (const element of elements(xml, name)) return element;
  return undefined;
}

/**
 * Cuts out all elements with this name, including those inside each other. An element that is never closed takes the
 * rest of the text with it.
 */
export function without(xml: string, name: string): string {
  const pieces: string[] = [];
  let copied = 0;
  for (let start = findStart(xml, name, 0); start >= 0; start = findStart(xml, name, copied)) {
    pieces.push(xml.slice(copied, start));
    const end = findElementEnd(xml, name, start);
    if (end < 0) return pieces.join('');
    copied = end;
  }
  return copied === 0 ? xml : pieces.join('') + xml.slice(copied);
}

/** The position after the end of the tag that begins at `start`, or -1. A `>` in a quoted value does not count. */
export function findTagEnd(xml: string, start: number): number {
  for (let at = start; at < xml.length; at++) {
    const unit = xml.charCodeAt(at);
    if (unit === GREATER_THAN) return at + 1;
    if (unit === DOUBLE_QUOTE || unit === SINGLE_QUOTE) {
      at = xml.indexOf(unit === DOUBLE_QUOTE ? '"' : "'", at + 1);
      if (at < 0) return -1;
    }
  }
  return -1;
}

/** Whether a tag with exactly this name begins at `at`, so that `<rows` is no `row`. */
export function isStartOf(xml: string, name: string, at: number): boolean {
  return xml.startsWith(name, at + 1) && /[ \t\r\n/>]/.test(xml.charAt(at + 1 + name.length));
}

/** Whether the tag that ends before `tagEnd` has no closing tag. */
export function isEmptyElement(xml: string, tagEnd: number): boolean {
  return xml.charAt(tagEnd - 2) === '/';
}

function findStart(xml: string, name: string, from: number): number {
  const opening = `<${name}`;
  let at = xml.indexOf(opening, from);
  while (at >= 0 && !isStartOf(xml, name, at)) at = xml.indexOf(opening, at + 1);
  return at;
}

/** The position after the closing tag that belongs to the start tag at `start`, or -1. */
function findElementEnd(xml: string, name: string, start: number): number {
  const closingTag = `</${name}>`;
  let tagEnd = findTagEnd(xml, start);
  if (tagEnd < 0 || isEmptyElement(xml, tagEnd)) return tagEnd;
  let depth = 1;
  let nextStart = findStart(xml, name, tagEnd);
  let nextEnd = xml.indexOf(closingTag, tagEnd);
  while (nextEnd >= 0) {
    if (nextStart >= 0 && nextStart < nextEnd) {
      tagEnd = findTagEnd(xml, nextStart);
      if (tagEnd < 0) return -1;
      if (!isEmptyElement(xml, tagEnd)) depth++;
      nextStart = findStart(xml, name, tagEnd);
      if (nextEnd < tagEnd) nextEnd = xml.indexOf(closingTag, tagEnd);
    } else {
      const after = nextEnd + closingTag.length;
      depth--;
      if (depth === 0) return after;
      nextEnd = xml.indexOf(closingTag, after);
    }
  }
  return -1;
}
