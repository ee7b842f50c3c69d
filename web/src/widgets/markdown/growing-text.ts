import { findBlocks, type MarkdownTree } from './parse.ts';

/**
 * A Markdown text that is being streamed, split into finished blocks and a rest that can still change. Only the rest
 * has to be parsed again for each new piece.
 */
export interface GrowingText {
  text: string;
  /** The finished blocks, in groups: React then compares a few groups instead of every block of a long text. */
  finished: readonly (readonly string[])[];
  rest: string;
  /** All link definitions. They apply to the whole text, regardless of their position. */
  definitions: string;
  /** The position in `rest` up to which the end of a block was searched for. */
  searched: number;
  /** The link definitions of the finished blocks. */
  settled: string;
  /** Whether the text has footnotes. Their numbers run through the whole text, so it can't be split. */
  footnotes: boolean;
}

type Node = MarkdownTree['children'][number];

const GROUP = 32;
const BLANK_LINE = /\n[ \t\r]*\n(?=\S)/g;
const DEFINITION = /^[ \t>*+\-\d.)]*\[[^\]\n]+\]:/m;

/** Starts with a text as one piece, because most texts never grow. */
export function startText(text: string): GrowingText {
  return { text, finished: [], rest: text, definitions: '', searched: 0, settled: '', footnotes: false };
}

/** Returns the state after the text has grown. A text that doesn't start with the old one replaces it. */
export function growText(before: GrowingText, text: string): GrowingText {
  if (text === before.text) return before;
  if (!text.startsWith(before.text)) return startText(text);
  if (before.footnotes) return { ...before, text, rest: text };

  let { finished, settled } = before;
  let rest = before.rest + text.slice(before.text.length);
  let { end, searched } = findEnd(rest, before.searched);
  if (end > 0) {
    const block = rest.slice(0, end);
    settled = join(settled, definitionsIn(block).links);
    finished = append(finished, block);
    rest = rest.slice(end);
    searched = 0;
  }
  const { links, footnotes } = definitionsIn(rest);
  if (footnotes) return { ...startText(text), footnotes };
  return { text, finished, rest, definitions: join(settled, links), searched, settled, footnotes };
}

/**
 * Returns all blocks in groups, with the rest as the last block. A block keeps its group and position when it is
 * finished.
 */
export function blockGroups({ finished, rest }: GrowingText): (readonly string[])[] {
  const last = finished.at(-1);
  if (!last || last.length === GROUP) return [...finished, [rest]];
  return [...finished.slice(0, -1), [...last, rest]];
}

/** Returns a block for parsing, with the definitions that its links may need. */
export function withDefinitions(block: string, definitions: string): string {
  return definitions && block.includes('[') ? `${definitions}\n\n${block}` : block;
}

/**
 * Finds the start of the last block that follows a blank line and whose first line is complete. All blocks before it
 * are finished, because in Markdown the first line of a block decides which blocks it ends.
 */
function findEnd(rest: string, from: number): { end: number; searched: number } {
  const complete = rest.lastIndexOf('\n') + 1;
  let searched = from;
  BLANK_LINE.lastIndex = from;
  for (let match = BLANK_LINE.exec(rest); match; match = BLANK_LINE.exec(rest)) {
    if (BLANK_LINE.lastIndex >= complete) break;
    searched = BLANK_LINE.lastIndex;
  }
  if (searched === from) return { end: 0, searched };

  const blocks = findBlocks(rest.slice(0, complete));
  for (let index = blocks.length - 1; index > 0; index--) {
    const start = blocks[index]?.position?.start;
    const before = blocks[index - 1]?.position?.end.offset;
    if (start?.offset === undefined || before === undefined) continue;
    const line = start.offset - (start.column - 1);
    if (/\n[ \t\r]*\n/.test(rest.slice(before, line))) return { end: line, searched };
  }
  return { end: 0, searched };
}

function append(groups: GrowingText['finished'], block: string): GrowingText['finished'] {
  const last = groups.at(-1);
  if (!last || last.length === GROUP) return [...groups, [block]];
  return [...groups.slice(0, -1), [...last, block]];
}

function definitionsIn(markdown: string): { links: string; footnotes: boolean } {
  const found = { links: '', footnotes: false };
  if (!DEFINITION.test(markdown)) return found;
  const search = (node: Node) => {
    if (node.type === 'footnoteDefinition') found.footnotes = true;
    if (node.type === 'definition') {
      found.links = join(found.links, markdown.slice(node.position?.start.offset, node.position?.end.offset));
    }
    if ('children' in node) for (const child of node.children) search(child as Node);
  };
  for (const node of findBlocks(markdown)) search(node);
  return found;
}

function join(one: string, other: string): string {
  return one && other ? `${one}\n${other}` : one || other;
}
