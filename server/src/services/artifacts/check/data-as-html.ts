/**
 * Finds places where a page turns values into HTML. Customers and apps write into the data of live pages, and as HTML
 * their text could contain scripts, which would act as the person who looks at the page.
 */

import type { CheckedPage } from './page.ts';
import { blocks } from './tags.ts';

/** The beginning of an expression whose text becomes HTML. The match ends before the expression. */
const BECOMES_HTML = new RegExp(
  [
    // Assignments, properties of objects, and attributes that contain HTML or code.
    /\b(?:innerHTML|outerHTML|srcdoc)["'`]?\]?\s*\+?=(?![=>])/,
    /\b(?:innerHTML|outerHTML|srcdoc|__html)["']?\s*:/,
    /\bsetAttribute\s*\(\s*["'`](?:srcdoc|on\w{1,40})["'`]\s*,/,
    // Calls that read their argument as HTML.
    /\binsertAdjacentHTML\s*\([^,()]{0,100},/,
    /\b(?:document\s*\.\s*write(?:ln)?|createContextualFragment|parseFromString|setHTMLUnsafe)\s*\(/,
    /\.html\s*\(/,
    // Libraries also read a text as HTML if it begins like a tag, for example in the labels of a map.
    /(?:\$|\bjQuery|\.(?:append|prepend|after|before|replaceWith|bindPopup|bindTooltip))\s*\(\s*(?=["'`]\s*<)/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'g',
);
const HTML_DIRECTIVE = /\s[vx]-html\s*=/g;

/** A condition that chooses between two texts. */
const CONDITION = /\s*[\w$.!=&|<> ()[\]-]{1,200}(?:["']\w{0,40}["'] {0,3})?\?(?![.?])/y;

const LIBRARY_MIN_CHARS = 20_000;
const LIBRARY_LINE_CHARS = 500;

/** Yields the line numbers in page order, except those within the text of a library. */
export function* dataAsHtml(page: CheckedPage): Iterable<number> {
  for (const { start, content } of blocks(page.source, 'script')) {
    if (isLibrary(content)) continue;
    for (const match of content.matchAll(BECOMES_HTML)) {
      if (!isFixedText(content, match.index + match[0].length)) yield page.line(start + match.index);
    }
  }
  for (const { index } of page.markup.matchAll(HTML_DIRECTIVE)) yield page.line(index + 1);
}

/** Whether a script is long and has hardly any line breaks, as the files of libraries have. */
function isLibrary(script: string): boolean {
  if (script.length < LIBRARY_MIN_CHARS) return false;
  let lines = 1;
  for (let at = script.indexOf('\n'); at >= 0; at = script.indexOf('\n', at + 1)) lines += 1;
  return script.length / lines > LIBRARY_LINE_CHARS;
}

/** Whether an expression consists only of texts without values, of which a condition may choose one. */
function isFixedText(script: string, start: number): boolean {
  let at = skipSpaces(script, start);
  // Without an argument, `.html()` only reads the HTML of an element.
  if (script[at] === ')') return true;
  for (;;) {
    CONDITION.lastIndex = at;
    if (CONDITION.test(script)) at = CONDITION.lastIndex;
    at = endOfText(script, skipSpaces(script, at));
    if (at < 0) return false;
    at = skipSpaces(script, at);
    const next = script[at] ?? ';';
    if (next !== '+' && next !== ':') return !'.[(?`'.includes(next);
    at += 1;
  }
}

/** Returns the position after the text in quotation marks. -1 if there is none or if it contains values. */
function endOfText(script: string, start: number): number {
  const quote = script[start];
  if (quote !== '"' && quote !== "'" && quote !== '`') return -1;
  for (let at = start + 1; at < script.length; at += 1) {
    const character = script[at];
    if (character === quote) return at + 1;
    if (character === '\\') at += 1;
    else if (character === '$' && quote === '`' && script[at + 1] === '{') return -1;
  }
  return -1;
}

function skipSpaces(script: string, start: number): number {
  let at = start;
  while (/\s/.test(script[at] ?? '')) at += 1;
  return at;
}
