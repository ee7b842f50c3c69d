import type { Nodes, Parents, PhrasingContent, RootContent, TableCell } from 'mdast';

const BREAK = /^<\/?br\s*\/?>$/i;
const LEADING_BREAKS = /^(?:\s*<\/?br\s*\/?>)+/i;

/**
 * Turns the HTML list of a table's cell into lines with `<br>` between them. Markdown has no lists in cells, so models
 * write them as HTML, whose tags would stand in the text.
 */
export function readCellList(cell: TableCell): void {
  if (!cell.children.some((child) => child.type === 'html' && /^<li>$/i.test(child.value))) return;
  let number = 0;
  cell.children = cell.children.flatMap((child): PhrasingContent[] => {
    const tag = child.type === 'html' && /^<(\/?(?:ul|ol|li))>$/i.exec(child.value)?.[1]?.toLowerCase();
    if (!tag) return [child];
    if (tag === 'ol' || tag === 'ul') number = tag === 'ol' ? 1 : 0;
    const line: PhrasingContent = { type: 'html', value: '<br>' };
    if (tag === 'li') return [line, { type: 'text', value: number > 0 ? `${number++}. ` : '• ' }];
    return tag === '/ul' || tag === '/ol' ? [line] : [];
  });
  const [first] = cell.children;
  if (first && isBreak(first)) cell.children.shift();
}

/** Turns `<br>` into a line break. Models write it in table cells, which can have no other one. */
export function readInlineBreaks(parent: Parents): void {
  if (!parent.children.some(isBreak)) return;
  const children: Nodes[] = parent.children;
  for (const [index, child] of children.entries()) {
    if (!isBreak(child)) continue;
    children[index] = { type: 'break', position: child.position };
    // The end of the line is part of the break, or the next line would start with a space.
    const next = children[index + 1];
    if (next?.type === 'text') next.value = next.value.replace(/^\s+/, '');
  }
  // At the end of a text, browsers show no break, but Word does.
  while (children.length > 1 && children.at(-1)?.type === 'break') children.pop();
}

/** Turns a block that starts with `<br>` into an empty line and the Markdown that follows. */
export function readBlockBreaks<T extends RootContent>(
  block: T,
  parse: (text: string) => { children: RootContent[] },
): T[] {
  const breaks = block.type === 'html' ? LEADING_BREAKS.exec(block.value)?.[0] : undefined;
  if (block.type !== 'html' || !breaks) return [block];
  const { position } = block;
  const emptyLine = { type: 'paragraph', children: [{ type: 'break' }], position };
  const rest = parse(block.value.slice(breaks.length).trimStart()).children;
  return [emptyLine, ...rest.map((node) => ({ ...node, position }))] as T[];
}

function isBreak(node: Nodes): boolean {
  return node.type === 'html' && BREAK.test(node.value);
}
