import { parseBlocks, parseMarkdown as parseSharedMarkdown } from '@norv/shared/markdown/index';
import { maskCostlyBlocks, unmask } from './limits.ts';

export type MarkdownTree = ReturnType<typeof parseBlocks>;

type Node = MarkdownTree['children'][number];

/**
 * Parses untrusted Markdown. A block that is nested too deeply or has too many marks becomes a plain paragraph.
 * `growing` tells that the text is still being streamed.
 */
export function parseMarkdown(text: string, growing = false): MarkdownTree {
  const masked = maskCostlyBlocks(text);
  const tree = parseSharedMarkdown(masked, growing);
  if (masked !== text) for (const node of tree.children) unmaskNode(node);
  return tree;
}

/** Returns the blocks of untrusted Markdown with their positions, by which a text can be split. */
export function findBlocks(text: string): Node[] {
  return parseBlocks(maskCostlyBlocks(text)).children;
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
