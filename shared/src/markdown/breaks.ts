import type { Nodes, Parents, RootContent } from 'mdast';

const BREAK = /^<\/?br\s*\/?>$/i;
const LEADING_BREAKS = /^(?:\s*<\/?br\s*\/?>)+/i;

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
