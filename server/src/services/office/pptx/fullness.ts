/** Finds the slides whose text does not fit. Other programs than PowerPoint let it run out of the picture. */
import { wrappedLines } from '../ooxml/measure.ts';
import type { Point, Slide } from './read.ts';

/** A placeholder for text, in points. The numbers follow from `master.ts`, with a little of the margin below. */
interface TextBox {
  width: number;
  height: number;
  /** The font size of each level. */
  sizes: readonly number[];
  lineHeight: number;
  /** The space above a paragraph of each level, and the width that its bullet takes. */
  before: readonly number[];
  indent: readonly number[];
}

const LINE_HEIGHT = 1.2;
const BULLETS = { lineHeight: LINE_HEIGHT, before: [10, 5], indent: [27, 63] };
const HEADING = { lineHeight: 0.9 * LINE_HEIGHT, before: [0], indent: [0] };
const BOXES = {
  title: { ...HEADING, width: 814, height: 97, sizes: [36] },
  coverTitle: { ...HEADING, width: 814, height: 155, sizes: [54] },
  subtitle: { ...HEADING, lineHeight: LINE_HEIGHT, width: 814, height: 101, sizes: [24] },
  content: { ...BULLETS, width: 814, height: 345, sizes: [24, 20] },
  column: { ...BULLETS, width: 394, height: 345, sizes: [20, 18] },
} satisfies Record<string, TextBox>;

/** Returns the numbers of the slides with too much text, counted from 1. */
export function overfullSlides(slides: readonly Slide[]): number[] {
  return slides.flatMap((slide, index) => (isOverfull(slide) ? [index + 1] : []));
}

function isOverfull({ layout, title, subtitle, bullets, left, right }: Slide): boolean {
  const isCover = layout === 'title';
  return (
    !fits(isCover ? BOXES.coverTitle : BOXES.title, [{ text: title, level: 1 }]) ||
    !fits(BOXES.subtitle, [{ text: subtitle, level: 1 }]) ||
    !fits(BOXES.content, bullets) ||
    !fits(BOXES.column, left) ||
    !fits(BOXES.column, right)
  );
}

function fits(box: TextBox, points: readonly Point[]): boolean {
  const height = points.reduce((sum, { text, level }, index) => {
    const size = box.sizes[level - 1] ?? 18;
    const shown = text.replace(/\]\([^)\s]*\)|[*`[~]/g, '');
    const lines = wrappedLines(shown, (box.width - (box.indent[level - 1] ?? 0)) / size);
    return sum + lines * size * box.lineHeight + (index > 0 ? (box.before[level - 1] ?? 0) : 0);
  }, 0);
  return height <= box.height;
}
