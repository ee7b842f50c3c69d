/*
 * Turns the agent's untyped input into `Slide` objects or stops at the first fault with a message
 * that names the place and the allowed form. Control runs from the list to the slide to its texts
 * and columns, and each step passes down a longer `place` for the messages. The layout is settled
 * before the fields are read, since it decides which of them may be present. Since the result has
 * no optional fields, the code that writes the markup needs no checks for null.
 */
import { sizeText, thousands } from '@norv/shared/format';
import { type Fields, isRecord, parseJson } from '@norv/shared/json';
import { cutWithEllipsis, unescapeNewlines } from '@norv/shared/text';
import { normalizeLineEnds } from '../ooxml/markdown.ts';
import { clean } from '../ooxml/text.ts';
import { PRESENTATION_LIMITS as LIMITS, SLIDE_LAYOUTS, type SlideLayout } from './limits.ts';

/** The error for wrong input. The agent gets the message unchanged. */
export class PresentationError extends Error {
  override name = 'PresentationError';
}

export interface Point {
  text: string;
  level: 1 | 2;
}

/** A validated slide. Its texts are cleaned and trimmed, and absent fields are empty. */
export interface Slide {
  layout: SlideLayout;
  title: string;
  subtitle: string;
  bullets: Point[];
  left: Point[];
  right: Point[];
  notes: string;
}

/**
 * Serves as the allowlist and, in this order, as the list shown in the message about an unknown
 * field.
 */
const SLIDE_FIELDS = ['layout', 'title', 'subtitle', 'bullets', 'left', 'right', 'notes'];
const POINT_FIELDS = ['text', 'level'];

/** Fields for which only one layout has a placeholder. */
const LAYOUT_OF_FIELD: Record<string, SlideLayout> = {
  subtitle: 'title',
  bullets: 'content',
  left: 'two_columns',
  right: 'two_columns',
};

const LAYOUT_HINTS: Record<SlideLayout, string> = {
  title: 'Titelfolie: title + subtitle',
  content: 'Inhalt: title + bullets',
  two_columns: 'zwei Spalten: title + left + right',
};

const BULLET_HINT = 'ein Punkt ist Text oder { "text": "…", "level": 1 oder 2 }';

/** A list mark that the agent wrote before a point. It is removed, because the layout adds its own. */
const LIST_MARK = /^\s*(?:[-*][ \t]+|•[ \t]*)/;

/** A list mark that is the minus sign of a number if other points have none, as in "- 5 % Umsatz". */
const MINUS = /^\s*-[ \t]+[*_]*(?:€ *)?\d/;

const EXCERPT_MAX = 40;

/** Validates the agent's slides, given as JSON text or as a parsed list. The first fault throws `PresentationError`. */
export function readSlides(input: unknown): Slide[] {
  const slides = typeof input === 'string' ? parseSlides(input) : input;
  if (!Array.isArray(slides) || slides.length === 0) {
    refuse('slides fehlt — mindestens eine Folie mit title angeben.');
  }
  if (slides.length > LIMITS.slides) {
    refuse(
      `Zu viele Folien (${thousands(slides.length)}, höchstens ${thousands(LIMITS.slides)}) — auf mehrere Präsentationen aufteilen.`,
    );
  }
  return slides.map((slide, index) => readSlide(slide, `Folie ${index + 1}`));
}

function parseSlides(json: string): unknown {
  // The size is checked before parsing, so that text over the limit is never parsed.
  const bytes = Buffer.byteLength(json);
  if (bytes > LIMITS.input) {
    refuse(
      `Die Präsentation ist zu groß (${sizeText(bytes)}, max. ${sizeText(LIMITS.input)}) — auf mehrere Dateien aufteilen.`,
    );
  }
  const parsed = parseJson(json);
  if (parsed === undefined) refuse('slides ist kein gültiges JSON.');
  return parsed;
}

/** `place` names the slide, field or point in messages, here and in the functions below. */
function readSlide(slide: unknown, place: string): Slide {
  if (!isRecord(slide)) refuse(`${place} ist kein Objekt mit title.`);
  const unknownKey = findUnknownKey(slide, SLIDE_FIELDS);
  if (unknownKey !== undefined) {
    refuse(
      `${place}: unbekanntes Feld „${excerpt(unknownKey)}“ — erlaubt sind ${SLIDE_FIELDS.join(', ')}. Bilder, Tabellen und Diagramme auf Folien gehen noch nicht.`,
    );
  }
  const layout = readLayout(slide, place);
  // Also catches mixed slides without a layout. With `bullets` and `left` given, `readLayout`
  // picks `two_columns`, and `bullets` is then refused because it belongs to `content`. An empty
  // text or list counts as given here.
  for (const [field, fieldLayout] of Object.entries(LAYOUT_OF_FIELD)) {
    if (isGiven(slide[field]) && fieldLayout !== layout) {
      refuse(`${place}: ${field} passt nicht zum Layout „${layout}“ (${LAYOUT_HINTS[layout]}).`);
    }
  }
  const title = readText(slide.title, `${place}: title`, LIMITS.title);
  // `readText` returns an empty string for an absent title as well as for one of only whitespace,
  // so this covers both.
  if (!title) refuse(`${place}: title fehlt.`);
  // Line ends are unified before the length is measured, and notes are later split at `\n` into
  // paragraphs. A value that is not a string passes through unchanged, so that `readText` refuses
  // it with the usual message.
  const notes =
    typeof slide.notes === 'string' ? normalizeLineEnds(unescapeNewlines(slide.notes)) : slide.notes;
  return {
    layout,
    title,
    subtitle: readText(slide.subtitle, `${place}: subtitle`, LIMITS.subtitle),
    bullets: readColumn(slide.bullets, `${place}: bullets`),
    left: readColumn(slide.left, `${place}: left`),
    right: readColumn(slide.right, `${place}: right`),
    notes: readText(notes, `${place}: notes`, LIMITS.notes),
  };
}

function readLayout(slide: Fields, place: string): SlideLayout {
  // Without a layout, the fields decide: `left` or `right` means two columns, otherwise `bullets`
  // means content, and a slide with just a title, or a title and subtitle, becomes a title slide.
  // Null counts as absent.
  if (!isGiven(slide.layout)) {
    if (isGiven(slide.left) || isGiven(slide.right)) return 'two_columns';
    return isGiven(slide.bullets) ? 'content' : 'title';
  }
  const layout = SLIDE_LAYOUTS.find((name) => name === slide.layout);
  if (layout) return layout;
  const shown = excerpt(typeof slide.layout === 'string' ? slide.layout : JSON.stringify(slide.layout));
  return refuse(
    `${place}: layout „${shown}“ gibt es nicht — erlaubt: ${SLIDE_LAYOUTS.join(', ')} (oder weglassen).`,
  );
}

function readText(value: unknown, place: string, limit: number): string {
  if (!isGiven(value)) return '';
  if (typeof value !== 'string') refuse(`${place} muss Text sein.`);
  // Cleaning and trimming come first, so surrounding whitespace does not count towards the limit.
  const text = clean(value).trim();
  if (text.length > limit) refuse(`${tooLong(place, text, limit)}.`);
  return text;
}

function readColumn(column: unknown, place: string): Point[] {
  if (!isGiven(column)) return [];
  if (!Array.isArray(column)) refuse(`${place} muss eine Liste sein — ${BULLET_HINT}.`);
  if (column.length > LIMITS.bullets) {
    refuse(
      `${place}: zu viele Punkte (${thousands(column.length)}, höchstens ${thousands(LIMITS.bullets)}) — auf mehrere Folien aufteilen, Details in die Notizen.`,
    );
  }
  const texts = column.map((point) => (isRecord(point) ? point.text : point));
  // Looks at the whole column before any point is read, because a single point cannot tell a list
  // mark from a minus sign. A point without a text makes this false and is refused later in
  // `readPoint`.
  const areMarked = texts.every((text) => typeof text === 'string' && LIST_MARK.test(text));
  return column.map((point, index) => readPoint(point, `${place}, Punkt ${index + 1}`, areMarked));
}

/** `areMarked` tells whether all points of the column begin with a list mark. */
function readPoint(entry: unknown, place: string, areMarked: boolean): Point {
  // A bare text is wrapped as an object, so both forms go through the same checks.
  const point: Fields = isRecord(entry) ? entry : { text: entry };
  const unknownKey = findUnknownKey(point, POINT_FIELDS);
  if (unknownKey !== undefined)
    refuse(`${place}: unbekanntes Feld „${excerpt(unknownKey)}“ — ${BULLET_HINT}.`);
  if (typeof point.text !== 'string') refuse(`${place}: Text fehlt — ${BULLET_HINT}.`);
  // An absent or null level means 1. The comparison below is strict, so the string "2" is refused.
  const level = point.level ?? 1;
  if (level !== 1 && level !== 2) {
    refuse(
      `${place}: level ${excerpt(JSON.stringify(level))} gibt es nicht — nur 1 (Hauptpunkt) oder 2 (Unterpunkt).`,
    );
  }
  const cleaned = clean(point.text);
  // In a column of "- 5 % Umsatz" and "Kosten stabil", not all points are marked, so the minus
  // before the number stays. If the second point were "- Neue Kunden", both marks would go and the
  // first would read "5 % Umsatz". A marked point without a number loses its mark in either case.
  const text = (!areMarked && MINUS.test(cleaned) ? cleaned : cleaned.replace(LIST_MARK, '')).trim();
  // Checked after the mark is removed, so a point that consists only of a list mark is refused
  // too.
  if (!text) refuse(`${place} ist leer.`);
  if (text.length > LIMITS.bullet) {
    refuse(`${tooLong(place, text, LIMITS.bullet)} — kürzer fassen, Details in die Notizen.`);
  }
  return { text, level };
}

function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}

function findUnknownKey(object: Fields, allowed: readonly string[]): string | undefined {
  return Object.keys(object).find((key) => !allowed.includes(key));
}

/**
 * Ends without a full stop, because the callers add either one or further advice.
 */
function tooLong(place: string, text: string, limit: number): string {
  return `${place} ist zu lang (${thousands(text.length)} Zeichen, höchstens ${thousands(limit)})`;
}

/** Shortens a key or value of the agent for a message. */
function excerpt(text: string): string {
  return cutWithEllipsis(text, EXCERPT_MAX);
}

/**
 * The return type `never` lets TypeScript narrow the checked values after each call, for example
 * to an array or a string.
 */
function refuse(message: string): never {
  throw new PresentationError(message);
}
