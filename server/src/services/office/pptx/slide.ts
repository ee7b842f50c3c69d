/*
 * Maps each slide layout to its placeholders and fills them with paragraphs from `SlideText`.
 * Position and style are left out, so that they are inherited from the layout or the notes master.
 * Notes take a simpler path, as plain paragraphs without Markdown or links.
 */
import type { Slide } from './read.ts';
import { MASTER_COLORS, NAMESPACES, PLACEHOLDERS, type Placeholder, placeholder, spTree } from './shapes.ts';
import { plainParagraphs, type SlideText } from './text.ts';

/** The markup of a slide. Its hyperlinks are added to `text.links`. */
export function slideXml(slide: Slide, text: SlideText): string {
  // An empty placeholder would show "Text hinzufügen" in PowerPoint.
  const shapes = placeholdersOf(slide, text).filter(({ paragraphs }) => paragraphs);
  return `<p:sld ${NAMESPACES}><p:cSld>${spTree(shapes.map(placeholder))}</p:cSld>${MASTER_COLORS}</p:sld>`;
}

/** The markup of a notes slide. */
export function notesXml(notes: string): string {
  // The slide image has no paragraphs and is kept all the same, as the filter for empty
  // placeholders applies only to slides.
  const shapes = [PLACEHOLDERS.slideImage, { ...PLACEHOLDERS.notes, paragraphs: plainParagraphs(notes) }];
  return `<p:notes ${NAMESPACES}><p:cSld>${spTree(shapes.map(placeholder))}</p:cSld>${MASTER_COLORS}</p:notes>`;
}

function placeholdersOf(slide: Slide, text: SlideText): Placeholder[] {
  const title = text.heading(slide.title);
  switch (slide.layout) {
    case 'title':
      return [
        { ...PLACEHOLDERS.coverTitle, paragraphs: title },
        { ...PLACEHOLDERS.subtitle, paragraphs: slide.subtitle && text.heading(slide.subtitle) },
      ];
    case 'content':
      return [
        { ...PLACEHOLDERS.title, paragraphs: title },
        { ...PLACEHOLDERS.content, paragraphs: text.points(slide.bullets) },
      ];
    // The left column is written before the right one, so link ids follow the reading order. An
    // empty column yields an empty string and is dropped by `slideXml`.
    case 'two_columns':
      return [
        { ...PLACEHOLDERS.title, paragraphs: title },
        { ...PLACEHOLDERS.left, paragraphs: text.points(slide.left) },
        { ...PLACEHOLDERS.right, paragraphs: text.points(slide.right) },
      ];
  }
}
