import type { Nodes, Parents } from 'mdast';

/** A closing quotation mark at the end of a plain address, with what follows it. */
const CLOSING_QUOTE = /[“”»«‹›‘’][^\p{L}\d/]*$/u;

/** Ends plain addresses before a closing quotation mark, which Markdown adds to the link in „https://beispiel.de/plan“. */
export function endAddressesAtQuotes(parent: Parents, source: string): void {
  parent.children = (parent.children as Nodes[]).flatMap((node): Nodes[] => {
    const [text] = node.type === 'link' ? node.children : [];
    if (node.type !== 'link' || text?.type !== 'text' || source[node.position?.start.offset ?? 0] === '[')
      return [node];
    const value = CLOSING_QUOTE.exec(text.value.slice(-9))?.[0];
    if (!value || !node.url.endsWith(value)) return [node];
    const address = { ...text, value: text.value.slice(0, -value.length) };
    return [
      { ...node, url: node.url.slice(0, -value.length), children: [address] },
      { type: 'text', value },
    ];
  }) as typeof parent.children;
}
