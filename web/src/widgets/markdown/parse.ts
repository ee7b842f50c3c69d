import { fromMarkdown } from 'mdast-util-from-markdown';
import { gfmFromMarkdown } from 'mdast-util-gfm';
import { gfm } from 'micromark-extension-gfm';
import { maskCostlyBlocks, unmask } from './limits.ts';

/** Adds tables, task lists, strikethrough, footnotes and plain addresses to standard Markdown. */
const EXTENSIONS = { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] };

export type MarkdownTree = ReturnType<typeof fromMarkdown>;

type Node = MarkdownTree['children'][number];

/** Parses untrusted Markdown. A block that is nested too deeply or has too many marks becomes a plain paragraph. */
export function parseMarkdown(text: string): MarkdownTree {
  const masked = maskCostlyBlocks(text);
  const tree = fromMarkdown(masked, EXTENSIONS);
  if (masked !== text) for (const node of tree.children) unmaskNode(node);
  return tree;
}

/** Restores the text of a node and its descendants. */
function unmaskNode(node: Node): void {
  if ('value' in node) node.value = unmask(node.value);
  if (!('children' in node)) return;
  const [first] = node.children;
  const masked =
    node.type === 'paragraph' && node.children.length === 1 && first?.type === 'text' && first.value;
  if (masked && unmask(masked) !== masked) {
    // The text is passed as finished HTML children, because the conversion would remove the indentation of its lines.
    node.data = {
      hProperties: { className: ['ui-prose-plain'] },
      hChildren: [{ type: 'text', value: unmask(masked) }],
    };
  }
  for (const child of node.children) unmaskNode(child);
}
