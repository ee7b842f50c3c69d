import type {
  Blockquote,
  FootnoteDefinition,
  List,
  ListItem,
  Nodes,
  Paragraph,
  Root,
  RootContent,
} from 'mdast';
import { lazily } from '../lazily.ts';
import { endsEarly } from './breaks.ts';

type BlockParent = Root | Blockquote | ListItem | FootnoteDefinition;

/** The text of a list item: its mark as it was written, such as "12.", and what follows. */
interface WrittenItem {
  mark: string;
  number: number;
  rest: string;
  /** The number of characters between the end of `rest` and the end of the whole text. */
  after: number;
}

/** A number from here on is a year or an amount, and not a place in a list. */
const YEAR = 1000;

const MARK = /\d{1,9}[.)]|[-+*]/y;

/**
 * A range whose sign was read as a bullet, as in "3. - 5. Juni" and "3. + 4. Klasse". A text that is still growing may
 * end within the range.
 */
const RANGE = /\d{1,9}\. +[-+*](?: +\d{1,9}\.| *\d*$)/y;

/**
 * An item whose mark is a sign: "+ 190 € MwSt.", "+ 0,2 mm", and "- 50 € Rabatt" or "* 3 Monate" with the result
 * "= 950 €" in the next line. A star before a word only begins an item, unless it marks a note: "* inkl. MwSt." above
 * "** zzgl. Pfand". Before a date of birth, the star stands for it: "* 12. Mai 1940, † 3. Januar 2026".
 */
const SIGN =
  /^(?:\+ +[*_]*(?:€ *)?\d|(?:[-+]|\*(?= +\d)) .*\n(?:> ?)*[*_]*=[\s\d]|\* [^\n]*\n *\*\* |\* +(?:\d\d?\. ?(?:\d\d?\.|[^\s\d]+) ?)?\d{4}\b[^(]*† *\d)/s;

/** An item whose mark is a sign if a list beside it has the other sign, as in "+ Silvaner" above "- Riesling". */
const SIGNED = /^[-+] +\S/;

/** The rest of a date whose day was read as a list number: "Mai", "bis 14. Mai", "5." and "/13. Juni". */
const DATE = lazily(
  () =>
    /^[*_~]*(?:(?:bis(?: zum)?|und|oder|[-–—/&+]) *\d{1,2}\. *)?(?:\d{1,2}\.(?=\s|\d|$)|(?:Jan(?:uar)?|Jänner|Feb(?:ruar)?|Feber|März|Mrz|Apr(?:il)?|Mai|Juni?|Juli?|Aug(?:ust)?|Sept?(?:ember)?|Okt(?:ober)?|Nov(?:ember)?|Dez(?:ember)?)(?![\p{L}\p{N}]|-\p{L}))/iu,
);

/** The end of a line before "12. Mai", "II. Antrag", "a)", "(1)", "§ 1", "1.1", "5.–7. Mai", "12.05." or "= 950 €". */
const NUMBERED =
  /\n(?=\d{1,9}\.\s|(?:[a-h]|[ivx]{1,5})\.\s(?!\w\.)|\(?(?:\d{1,9}|[a-z]{1,2})\.?\)\s|§ ?\d|\d{1,2}(?:\.\d{1,2})+\s|\d{1,2}\.[-–—/&]?\d{1,2}\.|=[\s\d])/;
/** The end of a line before "8:30", "8–12 Uhr" or "Wo: ". */
const LABELLED = /\n(?=\d{1,2}(?::\d\d|(?:[-–]\d{1,2})? Uhr)|[^\s:][^\n:]{0,30}:(?:\s|$))/;
/** The end of a line before "Mo 4.1.", "Mo–Fr 8 Uhr" or "Montag, 4. Januar". */
const WEEKDAY = /\n(?=(?:mo|di|mi|do|fr|sa|so)(?:\w*tag|ttwoch)?(?:[.,]*|[-–]\w\w) \d)/;
const OWN_LINE = new RegExp([NUMBERED, LABELLED, WEEKDAY].map(({ source }) => source).join('|'), 'i');

/** Whether the text behind a number and its full stop makes them a date: "Mai 1980 geboren" behind "12.". */
export function continuesDate(rest: string): boolean {
  return DATE().test(rest);
}

/**
 * Turns numbered lists back into text whose numbers a list would change: dates, ordinal numbers ("1. Klasse",
 * "3. Klasse", or "1. Herren", "1. Damen") and years. Calculations keep their signs in the same way. Lines keep their
 * breaks. Lists that count by one stay lists, whatever they start with.
 */
export function keepWrittenNumbers(parent: BlockParent, source: string, growing: boolean): void {
  const blocks: RootContent[] = [];
  for (const [index, child] of parent.children.entries()) {
    if (child.type === 'paragraph') keepLineBreaks(child);
    const followsMark =
      parent.type === 'listItem' && index === 0 && child.position?.start.line === parent.position?.start.line;
    const isRange = followsMark && startsWithRange(parent, source);
    const isWritten =
      child.type === 'list' &&
      (child.ordered
        ? isText(child, source, followsMark, growing)
        : isRange || hasSigns(child, [parent.children[index - 1], parent.children[index + 1]], source));
    if (!isWritten) {
      blocks.push(child);
      continue;
    }
    const lines = toLines(child, source);
    // Paragraphs of a list item without empty lines would be shown as one.
    if (parent.type === 'listItem') parent.spread ||= child.spread;
    const [first] = lines;
    const before = blocks.at(-1);
    // Only the number 1 starts a list in the middle of a paragraph, as in "Wir haben am\n1. Mai frei".
    if (first?.type === 'paragraph' && before?.type === 'paragraph' && isNextLine(before, first)) {
      const isSentence =
        child.ordered &&
        child.children.length === 1 &&
        !endsWithColon(before) &&
        !endsEarly(source, before.position?.end.offset);
      join(before, isSentence ? { type: 'text', value: '\n' } : { type: 'break' }, first);
      lines.shift();
    }
    blocks.push(...lines);
  }
  parent.children = blocks as typeof parent.children;
}

/** `followsMark` tells whether the list starts right behind the mark of a list item, as in "- 2. Klasse". */
function isText(list: List, source: string, followsMark: boolean, growing: boolean): boolean {
  if (followsMark) return true;
  const items = list.children
    .map((item) => readItem(item, source))
    // While the text grows, an item without a word can still become "2.5 kg".
    .filter((item) => !growing || item.rest !== '' || item.after > 0);
  return (
    items.some(({ number }) => number >= YEAR) ||
    items.some((item) => isDate(item, growing)) ||
    !countsByOne(items)
  );
}

function startsWithRange(item: ListItem, source: string): boolean {
  RANGE.lastIndex = offsetsOf(item).start;
  return RANGE.test(source);
}

/**
 * Whether the marks of a list are signs, as in a calculation and in a list of what is new and what is gone. Its own
 * items or those of a list beside it show that.
 */
function hasSigns(list: List, neighbours: readonly (RootContent | undefined)[], source: string): boolean {
  const texts = ({ children }: List) =>
    children.map((item) => source.slice(offsetsOf(item).start, offsetsOf(item).end));
  const [own = ''] = texts(list);
  return [list, ...neighbours].some((other) => {
    if (other?.type !== 'list') return false;
    if (other !== list && !isNextLine(other, list) && !isNextLine(list, other)) return false;
    const items = texts(other);
    const [first = ''] = items;
    const hasOtherSign = SIGNED.test(own) && SIGNED.test(first) && own[0] !== first[0];
    return hasOtherSign || items.some((item) => SIGN.test(item));
  });
}

function readItem(item: ListItem, source: string): WrittenItem {
  const { start, end } = offsetsOf(item);
  MARK.lastIndex = start;
  const mark = MARK.exec(source)?.[0] ?? '';
  const rest = source.slice(start + mark.length, end).trim();
  return { mark, number: Number.parseInt(mark, 10), rest, after: source.length - end };
}

function isDate({ mark, rest, after }: WrittenItem, growing: boolean): boolean {
  const date = mark.endsWith('.') && DATE().exec(rest)?.[0];
  if (!date) return false;
  // "1. Mai" may be the start of "1. Mails beantworten".
  return !growing || after > 0 || /\s/.test(rest.slice(date.length));
}

function countsByOne(items: readonly WrittenItem[]): boolean {
  return items.every(({ number }, index) => index === 0 || number === (items[index - 1]?.number ?? 0) + 1);
}

/** Writes the items of a list as paragraphs. Neighbouring lines become one paragraph with line breaks. */
function toLines(list: List, source: string): RootContent[] {
  const blocks: RootContent[] = [];
  for (const item of list.children) {
    const { mark } = readItem(item, source);
    const task = typeof item.checked === 'boolean' ? (item.checked ? '☑ ' : '☐ ') : '';
    const [first, ...others] = item.children;
    const line: Paragraph =
      first?.type === 'paragraph' ? first : { type: 'paragraph', children: [], position: item.position };
    const [text] = line.children;
    if (text?.type === 'text') text.value = `${mark} ${task}${text.value}`;
    else line.children.unshift({ type: 'text', value: `${mark} ${task}`.trimEnd() + (text ? ' ' : '') });
    if (line.position && item.position) {
      line.position = { start: item.position.start, end: line.position.end };
    }

    const before = blocks.at(-1);
    if (before?.type === 'paragraph' && isNextLine(before, line)) join(before, { type: 'break' }, line);
    else blocks.push(line);
    blocks.push(...(first?.type === 'paragraph' ? others : item.children));
  }
  return blocks;
}

/**
 * Keeps the breaks of long lines before an `OWN_LINE`, as in "Wann: …\nWo: …" and "Termine:\n12. Mai: …\n20. Mai: …".
 * A single one may also stand there because somebody has wrapped the text, but not the result of a calculation, as in
 * "= 950 €".
 */
function keepLineBreaks(paragraph: Paragraph): void {
  let isList = paragraph.children.some(
    (_, index, { [index - 1]: before }) =>
      (!before || before.type === 'break') && `\n${lineFrom(paragraph, index)}`.search(OWN_LINE) === 0,
  );
  const lines = paragraph.children.map((node, index) => {
    if (node.type !== 'text') return [];
    // The beginning of the next line may be bold, and so stand in the next node.
    const next = node.value.endsWith('\n') ? lineFrom(paragraph, index + 1) : '';
    const found = `${node.value}${next}`.split(OWN_LINE);
    isList ||= found.some((line, place) => place > 0 && line.startsWith('='));
    const last = found.pop() ?? '';
    return [...found, last.slice(0, last.length - next.length)];
  });
  const count = lines.reduce((sum, { length }) => sum + Math.max(0, length - 1), 0);
  if (count === 0) return;
  isList ||= count > 1;
  paragraph.children = paragraph.children.flatMap((node, place) => {
    if (node.type !== 'text') return [node];
    return (lines[place] ?? []).flatMap((value, index, all): Paragraph['children'] => {
      const before = all[index - 1];
      if (before === undefined) return [{ ...node, value }];
      if (!isList && !before.trimEnd().endsWith(':')) return [{ type: 'text', value: `\n${value}` }];
      return [{ type: 'break' }, { type: 'text', value }];
    });
  });
}

/** The beginning of a line from a node on, also if only a part of it is bold, as in "**Wann**: 12. Mai". */
function lineFrom({ children }: Paragraph, index: number): string {
  const rest = children[index]?.type === 'text' ? undefined : children[index + 1];
  return beginningOf(children[index]) + beginningOf(rest);
}

/** The first line of a node, also within bold. */
function beginningOf(node: Nodes | undefined): string {
  if (node?.type === 'text') return node.value.split('\n', 1)[0] ?? '';
  return node && 'children' in node ? beginningOf(node.children[0]) : '';
}

function join(paragraph: Paragraph, separator: Paragraph['children'][number], next: Paragraph): void {
  paragraph.children.push(separator, ...next.children);
  if (paragraph.position && next.position) {
    paragraph.position = { start: paragraph.position.start, end: next.position.end };
  }
}

function isNextLine(before: Nodes, next: Nodes): boolean {
  return next.position?.start.line === (before.position?.end.line ?? 0) + 1;
}

function endsWithColon({ children }: Paragraph): boolean {
  const last = children.at(-1);
  return last?.type === 'text' && last.value.trimEnd().endsWith(':');
}

function offsetsOf({ position }: ListItem): { start: number; end: number } {
  return { start: position?.start.offset ?? 0, end: position?.end.offset ?? 0 };
}
