/** Reads the texts of a PowerPoint presentation, slide by slide. Tables, charts and pictures are left out. */

import type { PptxPreview, PptxSlide } from '@norv/shared/records/files';
import { cutWithEllipsis } from '@norv/shared/text';
import { OutputBudget } from './output.ts';
import { isOfType, OfficePackage } from './package.ts';
import {
  attr,
  decode,
  elements,
  findTagEnd,
  first,
  isEmptyElement,
  isStartOf,
  RAW_FACTOR,
  without,
} from './xml.ts';
import { ZipError } from './zip.ts';

/**
 * Turns the bytes of a presentation into a list of slides with titles, levelled lines and notes.
 * The main part is found through the package's relationships, and its slide list gives the order
 * in which the slide parts are read. Shapes and paragraphs come from generators, so a caller that
 * stops at a limit leaves the rest unread. A shared flag records what was left out or cut, and has
 * its final value only after the slides were read.
 */
const MIB = 1024 * 1024;
const PPTX_UNPACKED_MAX = 100 * MIB;
const PPTX_PART_MAX = 32 * MIB;
const PPTX_OUTPUT_MAX = 5 * MIB;
const SLIDES_MAX = 200;
const LINES_MAX = 100;
const LINE_MAX = 500;
const NOTES_MAX = 5000;
/** The outline levels of the format. Files count them from 0, the preview from 1. */
const LEVELS = 9;

/** The estimated bytes that the structure around each text takes in the JSON answer. */
const TITLE_OVERHEAD = 40;
const SUBTITLE_OVERHEAD = 14;
const NOTES_OVERHEAD = 12;
const LINE_OVERHEAD = 22;
const COLUMN_OVERHEAD = 11;

/** The placeholder types for date, footer, slide number and header. */
const SKIPPED = new Set(['dt', 'ftr', 'sldNum', 'hdr']);
const TITLES = new Set(['title', 'ctrTitle']);

type Line = PptxSlide['lines'][number];

interface TextShape {
  /** The type of the placeholder. A free text box has none. */
  type: string | undefined;
  textBody: string;
}

export function renderPptx(
  data: Buffer,
  unpackedMax = PPTX_UNPACKED_MAX,
  outputMax = PPTX_OUTPUT_MAX,
): Omit<PptxPreview, 'kind'> {
  const parts = new OfficePackage(data, {
    unpackedMax,
    partMax: PPTX_PART_MAX,
    exhausted: 'Präsentation entpackt zu groß',
    ignoreCase: true,
  });
  return new PresentationReader(parts).read(outputMax);
}

class PresentationReader {
  readonly #parts: OfficePackage;
  /** Whether anything was left out or cut so far. */
  #isTruncated = false;

  constructor(parts: OfficePackage) {
    this.#parts = parts;
  }

  read(outputMax: number): Omit<PptxPreview, 'kind'> {
    const root = [...this.#parts.relationships('').values()].find(isOfType('officeDocument'));
    const path = root?.path ?? 'ppt/presentation.xml';
    const presentation = this.#parts.read(path);
    if (presentation === undefined) {
      throw new ZipError('invalid', 'Keine PowerPoint-Präsentation (ppt/presentation.xml fehlt)');
    }
    const slides = this.#readSlides(path, presentation, new OutputBudget(outputMax));
    return { slides, truncated: this.#isTruncated };
  }

  #readSlides(presentationPath: string, presentation: string, budget: OutputBudget): PptxSlide[] {
    const relationships = this.#parts.relationships(presentationPath);
    // Cache the slides: a hostile file can list the same one thousands of times.
    const slidesByPath = new Map<string, PptxSlide | undefined>();
    const slides: PptxSlide[] = [];
    for (const { tag } of elements(first(presentation, 'sldIdLst')?.body ?? '', 'sldId')) {
      // Checked only when a further slide is listed, so exactly 200 slides are not reported as
      // truncated, but a 201st is.
      if (slides.length === SLIDES_MAX) {
        this.#isTruncated = true;
        break;
      }
      const target = relationships.get(attr(tag, 'r:id') ?? '');
      const path = target && isOfType('slide')(target) ? target.path : undefined;
      // Asks `has` and not `get`, so that a slide whose part is missing is cached as undefined and
      // not looked up again.
      if (path !== undefined && !slidesByPath.has(path)) slidesByPath.set(path, this.#readSlide(path));
      const slide = path === undefined ? undefined : slidesByPath.get(path);
      if (!slide) {
        this.#isTruncated = true;
        continue;
      }
      // A slide that is listed twice is paid for twice, as it appears twice in the answer. The
      // first slide that does not fit ends the list.
      if (!spendSlide(budget, slide)) {
        this.#isTruncated = true;
        break;
      }
      slides.push(slide);
    }
    return slides;
  }

  #readSlide(path: string): PptxSlide | undefined {
    const xml = this.#parts.read(path);
    if (xml === undefined) return undefined;
    let title: string | undefined;
    let subtitle: string | undefined;
    const lines: Line[] = [];
    /** The lines of each content placeholder that holds text. */
    const contents: Line[][] = [];
    for (const { type = '', textBody } of textShapes(xml)) {
      if (SKIPPED.has(type)) continue;
      // Only the first title counts. A second one goes to the lines below, even if the first was
      // empty and gave ''.
      if (TITLES.has(type) && title === undefined) {
        title = this.#oneLine(textBody);
      } else if (type === 'subTitle' && subtitle === undefined) {
        subtitle = this.#oneLine(textBody);
      } else {
        const { group, isCut } = this.#lineGroup(textBody, LINES_MAX - lines.length);
        lines.push(...group);
        // The group holds the same objects as `lines`, so a column that is set on them later shows
        // up there too. Free text boxes, with the type '', do not count as contents.
        if (group.length > 0 && type && !TITLES.has(type) && type !== 'subTitle') contents.push(group);
        if (isCut) break;
      }
    }
    // Exactly two filled content placeholders are taken as columns. With one, or with three, the
    // lines get no column.
    if (contents.length === 2) {
      for (const line of contents[0] ?? []) line.column = 0;
      for (const line of contents[1] ?? []) line.column = 1;
    }
    return { title: title ?? '', ...(subtitle && { subtitle }), lines, notes: this.#notes(path) };
  }

  /**
   * Fetches one paragraph more than fits before it reports a cut: with a `max` of 3, three
   * paragraphs pass and a fourth sets the flag. With a `max` of 0, a body without text is still no
   * cut.
   */
  #lineGroup(textBody: string, max: number): { group: Line[]; isCut: boolean } {
    const group: Line[] = [];
    for (const line of this.#paragraphs(textBody, LINE_MAX)) {
      if (group.length === max) {
        this.#isTruncated = true;
        return { group, isCut: true };
      }
      group.push(line);
    }
    return { group, isCut: false };
  }

  #notes(slidePath: string): string {
    const target = [...this.#parts.relationships(slidePath).values()].find(isOfType('notesSlide'));
    const xml = target && this.#parts.read(target.path);
    if (!xml) return '';
    const lines: string[] = [];
    // Starts at -1 because the first line has no line break before it: texts of 3 and 4 characters
    // give -1 + 4 + 5 = 8, the length of the joined text.
    let joinedLength = -1;
    for (const { type, textBody } of textShapes(xml)) {
      if (type !== 'body') continue;
      for (const { text } of this.#paragraphs(textBody, NOTES_MAX)) {
        lines.push(text);
        joinedLength += text.length + 1;
        if (joinedLength > NOTES_MAX) return this.#cut(lines.join('\n'), NOTES_MAX);
      }
    }
    return lines.join('\n');
  }

  #oneLine(textBody: string): string {
    let text = '';
    for (const paragraph of this.#paragraphs(textBody, LINE_MAX)) {
      text += `${text && ' '}${paragraph.text}`;
      if (text.length > LINE_MAX) break;
    }
    return this.#cut(text, LINE_MAX);
  }

  *#paragraphs(textBody: string, max: number): Generator<Line> {
    for (const { body } of elements(textBody, 'p')) {
      const text = paragraphText(body, max).trim();
      if (text === '') continue;
      const level = Number(attr(first(body, 'pPr')?.tag ?? '', 'lvl') ?? 0);
      // A level from 0 to 8 becomes 1 to 9. A missing one counts as 0, and anything else, such as
      // 9 or 'x', falls back to 1.
      const isLevel = Number.isInteger(level) && level >= 0 && level < LEVELS;
      yield { text: this.#cut(text, max), level: isLevel ? level + 1 : 1 };
    }
  }

  #cut(text: string, max: number): string {
    if (text.length > max) this.#isTruncated = true;
    return cutWithEllipsis(text, max);
  }
}

/** The shapes with text in document order, also those in groups. */
function* textShapes(xml: string): Generator<TextShape> {
  // A fallback repeats the text before it for older programs. A graphic frame holds a table, a chart or a diagram.
  for (const { body } of elements(without(without(xml, 'Fallback'), 'graphicFrame'), 'sp')) {
    const textBody = first(body, 'txBody')?.body;
    if (textBody === undefined) continue;
    const placeholder = first(body, 'ph');
    // A placeholder without a type has the type 'obj', the default of the format, and so counts as
    // content.
    yield { type: placeholder && (attr(placeholder.tag, 'type') ?? 'obj'), textBody };
  }
}

/** Joins the texts of runs and fields, and stops once there are more than `max` characters. */
function paragraphText(xml: string, max: number): string {
  let text = '';
  // Lets the text grow past `max` by one piece, so that the caller can see that it is too long and
  // report the cut.
  for (let at = xml.indexOf('<'); at >= 0 && text.length <= max; at = xml.indexOf('<', at + 1)) {
    if (isStartOf(xml, 'br', at)) text += ' ';
    if (!isStartOf(xml, 't', at)) continue;
    const tagEnd = findTagEnd(xml, at);
    if (tagEnd < 0) break;
    // An empty element has no end tag of its own. The search below would run on to the end tag of
    // a later one.
    if (isEmptyElement(xml, tagEnd)) continue;
    const end = xml.indexOf('</t>', tagEnd);
    if (end < 0) break;
    // Limits the raw text before it is decoded, so that a huge run costs no more than its
    // beginning.
    text += decode(xml.slice(tagEnd, Math.min(end, tagEnd + max * RAW_FACTOR)));
    at = end;
  }
  return text.replace(/[\t\r\n]/g, ' ');
}

/**
 * Stops at the first text that the budget refuses. A line with a column costs 22 + 11 = 33 bytes
 * besides its text.
 */
function spendSlide(budget: OutputBudget, { title, subtitle, notes, lines }: PptxSlide): boolean {
  return (
    budget.spend(title, TITLE_OVERHEAD) &&
    (subtitle === undefined || budget.spend(subtitle, SUBTITLE_OVERHEAD)) &&
    budget.spend(notes, NOTES_OVERHEAD) &&
    lines.every(({ text, column }) =>
      budget.spend(text, LINE_OVERHEAD + (column === undefined ? 0 : COLUMN_OVERHEAD)),
    )
  );
}
