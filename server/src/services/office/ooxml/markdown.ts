import { parseMarkdown as parseSharedMarkdown } from '@norv/shared/markdown/index';
import type { FootnoteDefinition, FootnoteReference, Image, ImageReference, Root } from 'mdast';
import { clean } from './text.ts';

/**
 * Parses Markdown for a document. Parsing can take quadratic time, so call this only in the office child.
 * The text is cleaned first, because the parser would turn a NUL into a visible replacement character.
 */
export function parseMarkdown(markdown: string): Root {
  return parseSharedMarkdown(normalizeLineEnds(clean(markdown)));
}

/** Turns CR LF and CR into LF. */
export function normalizeLineEnds(text: string): string {
  return text.replace(/\r\n?/g, '\n');
}

/** The text that stands in for an image, since the writers embed none. */
export function imagePlaceholder({ alt }: Image | ImageReference): string {
  return alt ? `[Bild: ${alt}]` : '[Bild]';
}

/** The mark that stands in the text and before the note. */
export function footnoteMark({ label, identifier }: FootnoteReference | FootnoteDefinition): string {
  return `[${label ?? identifier}]`;
}
