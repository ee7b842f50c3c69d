import type {
  Nodes,
  Paragraph,
  Parents,
  PhrasingContent,
  RootContent,
  TableCell,
  ThematicBreak,
} from 'mdast';

const BREAK = /^<\/?br\s*\/?>$/i;
const LEADING_BREAKS = /^(?:\s*<\/?br\s*\/?>)+/i;

/** The width within which a line that had room for the next word was ended on purpose. Wrapped texts are wider. */
const ROOM = 60;
const NEXT_WORD = /[\s>]*\S*/y;

/** Whether the line that ends here had room for the next word, as in "Viele Grüße\nAnna Müller". */
export function endsEarly(source: string, end = 0): boolean {
  NEXT_WORD.lastIndex = end;
  const [next = ''] = NEXT_WORD.exec(source) ?? [];
  return end + next.length - source.lastIndexOf('\n', end - 1) <= ROOM;
}

/** Keeps the breaks behind lines that end early. Markdown joins all lines of a paragraph. */
export function keepShortLines(parent: Parents, source: string): void {
  const children: Nodes[] = parent.children;
  parent.children = children.flatMap((child): Nodes[] => {
    if (child.type !== 'text' || !child.position || !child.value.includes('\n')) return [child];
    // A break at the beginning may already be gone, so the lines are read from the end.
    let end = child.position.end.offset ?? 0;
    let [text = '', ...lines] = child.value.split('\n').reverse();
    const nodes: Nodes[] = [];
    for (const line of lines) {
      end = source.lastIndexOf('\n', end - 1);
      if (endsEarly(source, end)) {
        nodes.push({ type: 'text', value: text }, { type: 'break' });
        text = line;
      } else text = `${line}\n${text}`;
    }
    nodes.push({ type: 'text', value: text });
    return nodes.reverse().filter((node) => node.type !== 'text' || node.value);
  }) as typeof parent.children;
}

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

/**
 * Turns an underlined heading back into text and a rule if it has several lines or fewer than three dashes: the items
 * above the dashed line of a total, and the greeting above the two dashes of a signature.
 */
export function readRule<T extends RootContent>(block: T, source: string): (T | Paragraph | ThematicBreak)[] {
  const { position } = block;
  if (block.type !== 'heading' || !position) return [block];
  const lines = position.end.line - position.start.line;
  const text = source.slice(position.start.offset, position.end.offset);
  if (lines === 0 || (lines === 1 && /(?:---|===)\s*$/.test(text))) return [block];
  return [{ type: 'paragraph', children: block.children, position }, { type: 'thematicBreak' }];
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
