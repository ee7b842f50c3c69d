/**
 * Works out the numbers of a Word document's paragraphs, because the converter counts each list anew and knows only
 * "1.", "2.", "3.". Word stores no number: it follows from the definitions in the numbering part, from the styles, and
 * from all numbered paragraphs before.
 */
import { attr, elements, first, without } from './xml.ts';

/** The numbering part for the converter. Its two lists only tell numbered paragraphs from those with a bullet. */
export const CONVERTER_NUMBERING = numberingPart();

const NUMBERED_LIST = 1;
const BULLET_LIST = 2;
const LEVELS = 9;

/** The converter shows these styles as elements of their own, and so must not see a list. */
const OWN_ELEMENT = /^(?:heading|title|quote|intense quote|code)/i;

interface Level {
  start: number;
  format: string;
  /** The number with its surroundings, such as "§ %1" or "%1.%2.". */
  text: string;
  suffix: string;
  /** The level, counted from 1, after which this one starts anew. Without it, after each higher one. */
  restart?: number;
  hasPlainNumbers: boolean;
  styleId: string | null;
}

interface Definition {
  levels: Map<number, Level>;
  /** The numbering style that holds the levels in place of this definition. */
  styleLink: string | null;
}

interface NumberedList {
  definitionId: string;
  starts: Map<number, number>;
  levels: Map<number, Level>;
}

interface ParagraphStyle {
  name: string;
  basedOn: string | null;
  listId: string | null;
  level: string | null;
}

/** A paragraph's list and level. */
interface Place {
  listId: string;
  list: NumberedList;
  level: number;
  definition: Level;
}

export class WordNumbering {
  readonly #definitions: Map<string, Definition>;
  readonly #lists: Map<string, NumberedList>;
  readonly #styles: Map<string, ParagraphStyle>;

  constructor(numberingXml: string, stylesXml: string) {
    this.#definitions = readDefinitions(numberingXml);
    this.#lists = readLists(numberingXml);
    this.#styles = readStyles(stylesXml);
  }

  /**
   * Writes the numbers into a part of the document as text, and puts each paragraph of a list into one of the two lists
   * of `CONVERTER_NUMBERING`.
   */
  writeInto(part: string): string {
    // Both repeat paragraphs: the first in an earlier state, the second for newer programs.
    const xml = without(without(part, 'w:pPrChange'), 'mc:Choice');
    const counters = new Counters();
    const pieces: string[] = [];
    let copied = 0;
    for (;;) {
      const start = xml.indexOf('<w:pPr>', copied);
      const end = start < 0 ? -1 : xml.indexOf('</w:pPr>', start);
      if (end < 0) break;
      pieces.push(
        xml.slice(copied, start),
        this.#writeNumber(xml.slice(start + '<w:pPr>'.length, end), counters),
      );
      copied = end + '</w:pPr>'.length;
    }
    pieces.push(xml.slice(copied));
    return pieces.join('');
  }

  #writeNumber(properties: string, counters: Counters): string {
    const styleId = valueIn(properties, 'w:pStyle');
    const place = this.#findPlace(properties, styleId);
    const others = without(properties, 'w:numPr');
    // A paragraph that tracked changes delete or move away is not shown, and the next one takes its number.
    const mark = first(properties, 'w:rPr')?.body ?? '';
    const isGone = ['w:del', 'w:moveFrom'].some((change) => first(mark, change) !== undefined);
    if (!place || isGone) return `<w:pPr>${others}</w:pPr>`;

    const isBullet = place.definition.format === 'bullet';
    const number = isBullet ? '' : counters.next(place);
    const listId = isBullet ? BULLET_LIST : NUMBERED_LIST;
    const isList = !OWN_ELEMENT.test(this.#styles.get(styleId ?? '')?.name ?? '');
    const listProperties = isList
      ? `<w:numPr><w:ilvl w:val="${place.level}"/><w:numId w:val="${listId}"/></w:numPr>`
      : '';
    // The text is still escaped as it was in the numbering part.
    const run = number && `<w:r><w:t xml:space="preserve">${number}</w:t></w:r>`;
    return `<w:pPr>${others}${listProperties}</w:pPr>${run}`;
  }

  #findPlace(properties: string, styleId: string | null): Place | undefined {
    const own = first(properties, 'w:numPr')?.body ?? '';
    const style = this.#numberingOfStyle(styleId);
    const ownLevel = valueIn(own, 'w:ilvl');
    const listId = valueIn(own, 'w:numId') ?? style.listId;
    const list = listId === null ? undefined : this.#resolve(listId);
    if (listId === null || !list) return undefined;
    const ofStyle = [...list.levels].find(
      ([, level]) => level.styleId !== null && level.styleId === styleId,
    )?.[0];
    const level = Number(ownLevel ?? ofStyle ?? style.level ?? 0);
    const definition = list.levels.get(level);
    return definition && { listId, list, level, definition };
  }

  /** The list and level of a paragraph style, each from the nearest style that has one. */
  #numberingOfStyle(styleId: string | null): Pick<ParagraphStyle, 'listId' | 'level'> {
    const found: Pick<ParagraphStyle, 'listId' | 'level'> = { listId: null, level: null };
    const seen = new Set<string>();
    for (let id = styleId; id !== null && !seen.has(id); ) {
      seen.add(id);
      const style = this.#styles.get(id);
      found.listId ??= style?.listId ?? null;
      found.level ??= style?.level ?? null;
      id = style?.basedOn ?? null;
    }
    return found;
  }

  /** Returns a list with its levels, which may stand in the list of a numbering style. */
  #resolve(listId: string, seen = new Set<string>()): NumberedList | undefined {
    const list = this.#lists.get(listId);
    const definition = list && this.#definitions.get(list.definitionId);
    if (!definition || seen.has(listId)) return undefined;
    const linked = definition.styleLink === null ? null : this.#styles.get(definition.styleLink)?.listId;
    if (linked) return this.#resolve(linked, seen.add(listId));
    if (list.levels.size === 0 && list.starts.size === 0) return { ...list, levels: definition.levels };
    return { ...list, levels: new Map([...definition.levels, ...list.levels]) };
  }
}

/** The counters of all lists of one part. Lists with the same definition count on together, as in Word. */
class Counters {
  readonly #numbers = new Map<string, (number | undefined)[]>();
  readonly #begun = new Set<string>();

  /** Counts a paragraph, and returns its number with the space behind it. */
  next({ listId, list, level, definition }: Place): string {
    let numbers = this.#numbers.get(list.definitionId);
    if (!numbers) {
      numbers = [];
      this.#numbers.set(list.definitionId, numbers);
    }
    const start = list.starts.get(level);
    const key = `${listId} ${level}`;
    const startsAnew = start !== undefined && !this.#begun.has(key);
    this.#begun.add(key);
    const before = numbers[level];
    numbers[level] = startsAnew ? start : before === undefined ? definition.start : before + 1;
    // A higher level that has no paragraph yet counts as begun, even if the number does not show it.
    for (let higher = 0; higher < level; higher++) {
      numbers[higher] ??= list.starts.get(higher) ?? list.levels.get(higher)?.start ?? 1;
    }
    for (let lower = level + 1; lower < LEVELS; lower++) {
      const restart = list.levels.get(lower)?.restart;
      if (restart === undefined || (restart > 0 && level < restart)) numbers[lower] = undefined;
    }

    const text = definition.text.replace(/%([1-9])/g, (_, digit: string) => {
      const index = Number(digit) - 1;
      const format = definition.hasPlainNumbers ? 'decimal' : list.levels.get(index)?.format;
      return formatNumber(numbers[index] ?? 1, format);
    });
    return text && text + definition.suffix;
  }
}

const ROMAN: readonly [number, string][] = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
];
/** Beyond this, letters and Roman numbers would become long texts. */
const LETTERS_MAX = 780;

function formatNumber(number: number, format = 'decimal'): string {
  if (format === 'none') return '';
  if (format === 'decimalZero') return String(number).padStart(2, '0');
  if (number < 1 || number > LETTERS_MAX) return String(number);
  switch (format) {
    case 'lowerLetter':
      return letters(number);
    case 'upperLetter':
      return letters(number).toUpperCase();
    case 'lowerRoman':
      return roman(number);
    case 'upperRoman':
      return roman(number).toUpperCase();
    case 'ordinal':
      return `${number}.`;
    default:
      return String(number);
  }
}

/** After "z" come "aa", "bb" and so on. */
function letters(number: number): string {
  return String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));
}

function roman(number: number): string {
  let left = number;
  let text = '';
  for (const [value, digits] of ROMAN) {
    text += digits.repeat(Math.floor(left / value));
    left %= value;
  }
  return text;
}

function readDefinitions(xml: string): Map<string, Definition> {
  const definitions = new Map<string, Definition>();
  for (const { tag, body } of elements(xml, 'w:abstractNum')) {
    definitions.set(attr(tag, 'w:abstractNumId') ?? '', {
      levels: readLevels(body),
      styleLink: valueIn(body, 'w:numStyleLink'),
    });
  }
  return definitions;
}

function readLists(xml: string): Map<string, NumberedList> {
  const lists = new Map<string, NumberedList>();
  for (const { tag, body } of elements(xml, 'w:num')) {
    const starts = new Map<number, number>();
    for (const override of elements(body, 'w:lvlOverride')) {
      const start = valueIn(override.body, 'w:startOverride');
      if (start !== null) starts.set(Number(attr(override.tag, 'w:ilvl')), Number(start) || 0);
    }
    const definitionId = valueIn(body, 'w:abstractNumId') ?? '';
    lists.set(attr(tag, 'w:numId') ?? '', { definitionId, starts, levels: readLevels(body) });
  }
  return lists;
}

function readLevels(xml: string): Map<number, Level> {
  const levels = new Map<number, Level>();
  for (const { tag, body } of elements(xml, 'w:lvl')) {
    const restart = valueIn(body, 'w:lvlRestart');
    const suffix = valueIn(body, 'w:suff');
    levels.set(Number(attr(tag, 'w:ilvl') ?? 0), {
      start: Number(valueIn(body, 'w:start') ?? 0) || 0,
      format: valueIn(body, 'w:numFmt') ?? 'decimal',
      text: /<w:lvlText\s[^>]*w:val="([^"]{0,255})"/.exec(body)?.[1] ?? '',
      suffix: suffix === 'nothing' ? '' : ' ',
      restart: restart === null ? undefined : Number(restart),
      hasPlainNumbers: /<w:isLgl\s*\/>/.test(body),
      styleId: valueIn(body, 'w:pStyle'),
    });
  }
  return levels;
}

function readStyles(xml: string): Map<string, ParagraphStyle> {
  const styles = new Map<string, ParagraphStyle>();
  for (const { tag, body } of elements(xml, 'w:style')) {
    const numbering = first(body, 'w:numPr')?.body ?? '';
    styles.set(attr(tag, 'w:styleId') ?? '', {
      name: valueIn(body, 'w:name') ?? '',
      basedOn: valueIn(body, 'w:basedOn'),
      listId: valueIn(numbering, 'w:numId'),
      level: valueIn(numbering, 'w:ilvl'),
    });
  }
  return styles;
}

function valueIn(xml: string, name: string): string | null {
  const element = first(xml, name);
  return element ? attr(element.tag, 'w:val') : null;
}

function numberingPart(): string {
  const lists = ['decimal', 'bullet'].map((format, index) => {
    const levels = Array.from(
      { length: 9 },
      (_, level) => `<w:lvl w:ilvl="${level}"><w:numFmt w:val="${format}"/></w:lvl>`,
    );
    return {
      definition: `<w:abstractNum w:abstractNumId="${index}">${levels.join('')}</w:abstractNum>`,
      list: `<w:num w:numId="${index + 1}"><w:abstractNumId w:val="${index}"/></w:num>`,
    };
  });
  const namespace = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
  return `<w:numbering xmlns:w="${namespace}">${lists.map(({ definition }) => definition).join('')}${lists.map(({ list }) => list).join('')}</w:numbering>`;
}
