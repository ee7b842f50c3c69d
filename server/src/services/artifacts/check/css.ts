import { type Block, blocks, TagScanner } from './tags.ts';

/** A piece of a page's CSS with its position in the page. */
export interface CssPart extends Block {
  /** True for a `style` attribute, false for a style element. */
  inline: boolean;
}

/** Lists the style elements in page order, and then the `style` attributes in double quotes. */
export function cssParts(page: string): CssPart[] {
  const parts = blocks(page, 'style').map((block) => ({ ...block, inline: false }));
  const attribute = /\sstyle="/gi;
  while (attribute.test(page)) {
    const start = attribute.lastIndex;
    const end = page.indexOf('"', start);
    if (end < 0) break;
    // Skip other attributes, because no rule looks at them and a page may have very many.
    const content = page.slice(start, end);
    if (/[#(]|\dd?vh|\dpx/i.test(content))
      parts.push({ start: start - ' style="'.length, content, inline: true });
    attribute.lastIndex = end + 1;
  }
  return parts;
}

/** A colour given as numbers. Named colours do not match. */
export const COLOR_LITERAL = /#[\da-f]{3,8}\b|\b(?:rgba?|hsla?|oklch|oklab|lab|lch)\(/i;

/** The definition of a custom property. The length limit keeps the search linear in a long run of dashes. */
const TOKEN = '(?<![\\w-])--[\\w-]{1,100}\\s*:';
const ANY_TOKEN = new RegExp(TOKEN);
const COLOR_TOKEN = new RegExp(`${TOKEN}\\s*(?:${COLOR_LITERAL.source})`, 'i');

export function definesColor(css: string): boolean {
  return COLOR_TOKEN.test(css);
}

export function hasDarkBlock(page: string): boolean {
  return /prefers-color-scheme\s*:\s*dark|\[data-theme=["']?dark/.test(page);
}

/** Whether the page defines its own look, by a tint or by custom properties on its root element. */
export function hasOwnTokens(page: string): boolean {
  if (/\bdata-tint\b/.test(htmlAttributes(page))) return true;
  return blocks(page, 'style').some(({ content }) =>
    leafRules(content).some(
      ({ selector, body }) => /(?:^|[\s,;}/])(?::root|html)\b/.test(selector) && ANY_TOKEN.test(body),
    ),
  );
}

function htmlAttributes(page: string): string {
  if (!/<html\b/i.test(page)) return '';
  const tag = new TagScanner(page);
  while (tag.next()) if (tag.name === 'html' && !tag.closing) return tag.attributes;
  return '';
}

interface LeafRule {
  /** The last 500 characters of the selector. */
  selector: string;
  body: string;
}

/** Lists the rules that hold declarations, also those within media queries. */
function leafRules(css: string): LeafRule[] {
  const rules: LeafRule[] = [];
  let selectorStart = 0;
  let close = -1;
  for (let open = css.indexOf('{'); open >= 0; ) {
    const selector = css.slice(Math.max(selectorStart, open - 500), open);
    if (close < open) close = css.indexOf('}', open);
    if (close < 0) return [...rules, { selector, body: css.slice(open + 1) }];
    const next = css.indexOf('{', open + 1);
    const nests = next >= 0 && next < close;
    if (!nests) rules.push({ selector, body: css.slice(open + 1, close) });
    selectorStart = nests ? open + 1 : close + 1;
    open = next;
  }
  return rules;
}

/** Cuts out the media queries for wide screens. The others stay. */
export function withoutWideMedia(css: string): string {
  const media = /@media/g;
  let output = '';
  let copied = 0;
  let open = -1;
  for (let start = media.exec(css); start; start = media.exec(css)) {
    if (open < media.lastIndex) open = css.indexOf('{', media.lastIndex);
    if (open < 0) break;
    if (open - media.lastIndex > 500 || !/min-width/i.test(css.slice(media.lastIndex, open))) continue;
    output += css.slice(copied, start.index);
    copied = blockEnd(css, open);
    media.lastIndex = copied;
  }
  return output + css.slice(copied);
}

/** Returns the position after the brace that closes the block, or the text's length. */
function blockEnd(css: string, open: number): number {
  const brace = /[{}]/g;
  brace.lastIndex = open;
  let depth = 0;
  for (let match = brace.exec(css); match; match = brace.exec(css)) {
    depth += match[0] === '{' ? 1 : -1;
    if (depth === 0) return brace.lastIndex;
  }
  return css.length;
}
