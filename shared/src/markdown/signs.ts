import type { ListItem, Nodes, Parents } from 'mdast';

/** A sign between two digits. */
const TIMES = /^\d\*\d$/;

/** A sign before a number, as in "> 100 Stück" and ">= 100 €". */
const MORE_THAN = />(?= *=? *[*_]*(?:€ *)?\d)/y;

/**
 * Keeps the signs of calculations, which Markdown reads as italics: without them, "3*250 € und 2*100 €" would become
 * "3250 € und 2100 €".
 */
export function keepTimesSigns(parent: Parents, source: string): void {
  if (!parent.children.some((node) => isCalculation(node, source))) return;
  const children: Nodes[] = [];
  for (const child of parent.children) {
    const isTimes = child.type === 'emphasis' && isCalculation(child, source);
    const parts: Nodes[] = isTimes ? [textNode('*'), ...child.children, textNode('*')] : [child];
    for (const part of parts) {
      const before = children.at(-1);
      if (part.type === 'text' && before?.type === 'text') before.value += part.value;
      else children.push(part);
    }
  }
  parent.children = children as typeof parent.children;
}

function isCalculation({ type, position }: Nodes, source: string): boolean {
  if (type !== 'emphasis' || !position) return false;
  const { start, end } = position;
  return [start.offset ?? 0, (end.offset ?? 0) - 1].some((sign) =>
    TIMES.test(source.slice(sign - 1, sign + 2)),
  );
}

/** Keeps the sign of a list item such as "- > 100 Stück: 4 €", which Markdown reads as the mark of a quotation. */
export function keepMoreThan(item: ListItem, source: string): void {
  const [quote, ...others] = item.children;
  if (quote?.type !== 'blockquote' || quote.position?.start.line !== item.position?.start.line) return;
  MORE_THAN.lastIndex = quote.position?.start.offset ?? 0;
  const [line] = quote.children;
  if (line?.type !== 'paragraph' || !MORE_THAN.test(source)) return;
  const [first] = line.children;
  const sign = first?.type === 'text' && first.value.startsWith('=') ? '>' : '> ';
  if (first?.type === 'text') first.value = sign + first.value;
  else line.children.unshift(textNode(sign));
  item.children = [...quote.children, ...others] as ListItem['children'];
}

function textNode(value: string): Extract<Nodes, { type: 'text' }> {
  return { type: 'text', value };
}
