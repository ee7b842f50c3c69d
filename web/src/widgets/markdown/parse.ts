import { fromMarkdown } from 'mdast-util-from-markdown';
import { gfmFromMarkdown } from 'mdast-util-gfm';
import { gfm } from 'micromark-extension-gfm';

/** Beside plain Markdown: tables, task lists, struck words, footnotes and bare addresses. */
const EXTENSIONS = { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] };

export type MarkdownTree = ReturnType<typeof fromMarkdown>;

export function parseMarkdown(text: string): MarkdownTree {
  return fromMarkdown(text, EXTENSIONS);
}
