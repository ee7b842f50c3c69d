import type { Nodes } from 'mdast';

/** The beginning of a web address, of a path or of a place on the page. */
const ADDRESS = /^(?:[a-z][a-z\d+.-]*:|[#/.])/i;

/**
 * Turns lines such as "[Telefon]: 089/123456" back into text. Markdown reads them as the address of a link, which is
 * not shown.
 */
export function keepLabels(node: Nodes, source: string): void {
  if (!('children' in node)) return;
  const children: Nodes[] = node.children;
  for (const [index, child] of children.entries()) {
    const { position } = child;
    if (child.type !== 'definition' || !position || ADDRESS.test(child.url)) keepLabels(child, source);
    else {
      const value = source.slice(position.start.offset, position.end.offset);
      children[index] = { type: 'paragraph', children: [{ type: 'text', value }], position };
    }
  }
}
