/**
 * The one reading of Markdown, which the chat, pages and documents share: GitHub Flavored Markdown, with what German
 * texts need. A date or an ordinal number at the start of a line stays text (`numbers.ts`). So do signs within words
 * and between numbers (`signs.ts`), and lines with a label in brackets (`labels.ts`). A plain address ends before a
 * closing quotation mark (`addresses.ts`). Short lines keep their breaks, `<br>` is a line break, and an HTML list in a
 * table's cell becomes lines (`breaks.ts`). A table has a column for each cell of its longest row (`columns.ts`). All
 * other HTML is left as it is, for the caller to show as text.
 */

import type { Nodes, Root } from 'mdast';
import { fromMarkdown } from 'mdast-util-from-markdown';
import { gfmFromMarkdown } from 'mdast-util-gfm';
import { gfm } from 'micromark-extension-gfm';
import { endAddressesAtQuotes } from './addresses.ts';
import { keepShortLines, readBlockBreaks, readCellList, readInlineBreaks, readRule } from './breaks.ts';
import { keepExtraCells } from './columns.ts';
import { keepLabels } from './labels.ts';
import { keepWrittenNumbers } from './numbers.ts';
import { keepInnerSigns, keepMoreThan } from './signs.ts';

/** Adds tables, task lists, strikethrough, footnotes and plain addresses to standard Markdown. */
const EXTENSIONS = { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] };

/**
 * Parses a text. Parsing can take quadratic time, so limit the text or call this in a child process. Set `growing`
 * while the text is being streamed: its last word may be cut off, and so decides nothing yet.
 */
export function parseMarkdown(text: string, growing = false): Root {
  const root = parseBlocks(text);
  readGerman(root, text, growing);
  return root;
}

/** Parses a text without the rules for German. Use only its blocks and their positions, to split the text. */
export function parseBlocks(text: string): Root {
  const root = fromMarkdown(text, EXTENSIONS);
  keepLabels(root, text);
  return root;
}

/** Changes a node after its descendants, because a number can follow another one: "12. 5. Elternabend". */
function readGerman(node: Nodes, source: string, growing: boolean): void {
  if (!('children' in node)) return;
  for (const child of node.children) readGerman(child, source, growing);
  switch (node.type) {
    case 'root':
    case 'blockquote':
    case 'listItem':
    case 'footnoteDefinition':
      node.children = node.children
        .flatMap((child) => readRule(child, source))
        .flatMap((child) => readBlockBreaks(child, (text) => parseMarkdown(text)))
        .map((child) => keepMoreThan(child, source));
      keepWrittenNumbers(node, source, growing);
      break;
    case 'table':
      keepExtraCells(node);
      break;
    default:
      if (node.type === 'tableCell') readCellList(node);
      endAddressesAtQuotes(node, source);
      readInlineBreaks(node);
      keepShortLines(node, source);
      keepInnerSigns(node, source);
  }
}
