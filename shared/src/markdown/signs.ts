import type { Nodes, Paragraph, Parents, PhrasingContent, RootContent } from 'mdast';

/** A sign within a word or between numbers, as in "Kolleg*innen", "120*80" and "3~5 Tage". */
const WITHIN = /^(?:[\p{L}\d]\*[\p{L}\d]|\d~\d)$/u;

/** The stars that refer to a note, as in "980 €*, Montage 200 €*", "200 €**, …" and "zzgl. MwSt.*, Pfand*". */
const NOTE = /^[€%)."“]\*{1,2}[.,;:/)]/;

/**
 * The blanks of a form, as in "am __.__.2026 von __:__ bis __:__ Uhr" and "__–__ Uhr". Bold and italic texts don't begin
 * with such a mark, unless a word follows it, as in "__.gitignore__".
 */
const BLANKS = /^(_+)(?:[.:,/)\]](?!\p{L})|[-–]\1$)/u;

/**
 * A line without the sign, or with one before an amount, as in "> 100 Stück" and ">= 100 €". Before a date or the number
 * of a list, the sign marks a quotation.
 */
const MORE_THAN = /^(?!>)|^> *=? *[*_]*(?:€ *)?(?!\d+[.)]\s)\d/;

const BREAK = { type: 'break' } as const;
const LINE_END = /<br *\/?>\n? *|\n */i;

/**
 * Keeps the signs within words, between numbers and in the blanks of forms, which Markdown reads as bold, italic or
 * crossed out text: without them, "Kund*innen und Freund*innen" would lose their stars, and "3*250 € und 2*100 €" would
 * become "3250 € und 2100 €".
 */
export function keepInnerSigns(parent: Parents, source: string): void {
  if (!parent.children.some((node) => signOf(node, source))) return;
  const children: Nodes[] = [];
  for (const child of parent.children) {
    const sign = signOf(child, source);
    const parts = sign && 'children' in child ? [textNode(sign), ...child.children, textNode(sign)] : [child];
    for (const part of parts) {
      const before = children.at(-1);
      if (part.type === 'text' && before?.type === 'text') before.value += part.value;
      else children.push(part);
    }
  }
  parent.children = children as typeof parent.children;
}

/** The sign around a node, if it stands within a word or between numbers at one end, or marks a note or a blank. */
function signOf({ type, position }: Nodes, source: string): string | undefined {
  if ((type !== 'emphasis' && type !== 'strong' && type !== 'delete') || !position) return undefined;
  const [start, end] = [position.start.offset ?? 0, (position.end.offset ?? 0) - 1];
  if (BLANKS.test(source.slice(start, end + 1))) return type === 'strong' ? '__' : '_';
  if (NOTE.test(source.slice(start - 1, start + 3))) return type === 'strong' ? '**' : '*';
  if (type === 'strong') return undefined;
  const isWithin = [start, end].some((at) => WITHIN.test(source.slice(at - 1, at + 2)));
  return isWithin ? source[start] : undefined;
}

/** Turns lines such as "> 100 Stück: 4 €" back into text. Markdown reads them as a quotation. */
export function keepMoreThan<T extends RootContent>(block: T, source: string): T | Paragraph {
  if (block.type !== 'blockquote' || !block.position) return block;
  const [text] = block.children;
  if (text?.type !== 'paragraph' || block.children.length > 1) return block;
  const lines = source.slice(block.position.start.offset, block.position.end.offset).split(LINE_END);
  if (!lines.every((line) => MORE_THAN.test(line))) return block;
  const children = text.children.flatMap((node): PhrasingContent | PhrasingContent[] =>
    node.type === 'text'
      ? node.value.split('\n').flatMap((value, index) => [...(index ? [BREAK] : []), textNode(value)])
      : node,
  );
  let line = 0;
  const written = children.flatMap((node, index) =>
    index && children[index - 1]?.type !== 'break'
      ? node
      : [textNode(/^> ?/.exec(lines[line++] ?? '')?.[0] ?? ''), node],
  );
  return { ...text, children: written };
}

function textNode(value: string): Extract<Nodes, { type: 'text' }> {
  return { type: 'text', value };
}
