import type { List, ListItem, RootContent } from 'mdast';
import { inlineXml, runXml } from './inline.ts';
import { paragraphStyle } from './styles.ts';
import { NS_W, type Numbering, type Writer } from './writer.ts';

/** Word has nine list levels. Lists that are nested deeper stay on the last one. */
const LEVELS = 9;

const BULLET_DEFINITION = 0;
const ORDERED_DEFINITION = 1;
const BULLETS = ['•', '◦', '▪'];

const LIST_STYLE = paragraphStyle('ListParagraph');

/** The position of a list in Word's numbering. */
interface ListPlace {
  numberingId: number;
  ordered: boolean;
  level: number;
}

type BlockWriter = (block: RootContent) => void;

/**
 * Appends a list with its sublists. `writeOther` receives the blocks of an item that are neither paragraphs nor lists.
 * A sublist of its parent's kind shares the parent's numbering instance, which Word restarts at 1 after each parent
 * item. A second sublist of the same item starts anew, and so gets its own. Numbers have the same form on all levels,
 * because other parts of the text may name them.
 */
export function writeList(
  writer: Writer,
  list: List,
  writeOther: BlockWriter,
  parent?: ListPlace,
  isFirst = true,
): void {
  const ordered = list.ordered === true;
  const level = parent ? Math.min(parent.level + 1, LEVELS - 1) : 0;
  const start = list.start ?? 1;
  const numberingId =
    parent?.ordered === ordered && start === 1 && isFirst
      ? parent.numberingId
      : writer.addNumbering({ ordered, start, level });
  for (const item of list.children) writeItem(writer, item, writeOther, { numberingId, ordered, level });
}

/** The markup of `word/numbering.xml`: one definition for bullets, one for numbers, then the instances. */
export function numberingXml(numberings: readonly Numbering[]): string {
  return (
    `<w:numbering xmlns:w="${NS_W}">` +
    definitionXml(BULLET_DEFINITION, (level) => ({ format: 'bullet', text: BULLETS[level % 3] })) +
    definitionXml(ORDERED_DEFINITION, (level) => ({
      format: 'decimal',
      text: `%${level + 1}.`,
    })) +
    numberings.map((numbering, index) => instanceXml(numbering, index + 1)).join('') +
    '</w:numbering>'
  );
}

function writeItem(writer: Writer, item: ListItem, writeOther: BlockWriter, place: ListPlace): void {
  const numbered = `${LIST_STYLE}<w:numPr><w:ilvl w:val="${place.level}"/><w:numId w:val="${place.numberingId}"/></w:numPr>`;
  const blocks = item.children.filter((block) => block.type !== 'definition');
  // An empty item keeps its number, or the numbers of all later items would be one too low.
  if (blocks.length === 0) writer.addParagraph(numbered, '');

  const firstList = blocks.find((block) => block.type === 'list');
  let isFirst = true;
  for (const block of blocks) {
    if (block.type === 'list') {
      writeList(writer, block, writeOther, place, block === firstList);
      continue;
    }
    if (block.type !== 'paragraph') writeOther(block);
    else if (isFirst) writer.addParagraph(numbered, taskMark(item) + inlineXml(writer, block.children));
    else {
      const indented = `${LIST_STYLE}<w:ind w:left="${indentTwips(place.level)}"/>`;
      writer.addParagraph(indented, inlineXml(writer, block.children));
    }
    isFirst = false;
  }
}

function taskMark({ checked }: ListItem): string {
  return typeof checked === 'boolean' ? runXml(checked ? '☑ ' : '☐ ') : '';
}

function indentTwips(level: number): number {
  return 720 * (level + 1);
}

function definitionXml(id: number, markerOf: (level: number) => { format?: string; text?: string }): string {
  const levels = Array.from({ length: LEVELS }, (_, level) => {
    const { format, text } = markerOf(level);
    return (
      `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/>` +
      `<w:lvlJc w:val="left"/><w:pPr><w:ind w:left="${indentTwips(level)}" w:hanging="360"/></w:pPr></w:lvl>`
    );
  });
  return `<w:abstractNum w:abstractNumId="${id}"><w:multiLevelType w:val="hybridMultilevel"/>${levels.join('')}</w:abstractNum>`;
}

/** An ordered instance needs its start override even for 1: without one, Word continues the previous list. */
function instanceXml({ ordered, start, level }: Numbering, id: number): string {
  const definition = `<w:abstractNumId w:val="${ordered ? ORDERED_DEFINITION : BULLET_DEFINITION}"/>`;
  const restart = `<w:lvlOverride w:ilvl="${level}"><w:startOverride w:val="${start}"/></w:lvlOverride>`;
  return `<w:num w:numId="${id}">${definition}${ordered ? restart : ''}</w:num>`;
}
