import { cut, singleLine } from '@norv/shared/text';
import type { Store } from '#db/store/index.ts';
import { inertText } from '#prompts/result-block.ts';

/** Shortens a message to a provisional name for its chat. */
export function oneLineShort(text: string): string {
  const line = singleLine(text);
  return line.length > 60 ? `${cut(line, 59).trimEnd()}…` : line;
}

/**
 * Limits the length of a title that people or agents have written. In a long one, the person's secrets are masked first,
 * because a part of one can't be recognised any more.
 */
export function limitedTitle(store: Store, title: string, max: number, person: string | null): string {
  return title.length > max ? cut(store.mask(title, person), max) : title;
}

/**
 * Cuts a text into consecutive pieces of at most `max` characters: between lines, or else between words, if there are
 * any. An amount that is torn in two would be read as two others. `max` must be at least 2, as an emoji has two
 * characters.
 */
export function cutInPieces(text: string, max: number): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (rest.length > max) {
    const piece = cut(rest, max);
    const end = piece.lastIndexOf('\n') + 1 || piece.lastIndexOf(' ') + 1 || piece.length;
    pieces.push(piece.slice(0, end));
    rest = rest.slice(end);
  }
  return [...pieces, rest];
}

/**
 * Converts any argument that an agent passed to a tool to text. `String` would lose an object's content or throw on it.
 */
export function asText(value: unknown): string {
  if (Array.isArray(value)) return value.map(asText).join();
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '');
}

/**
 * Prepares another model's text for a prompt: on one line and without working tags, but otherwise as it was written.
 */
export function inertSingleLine(text: string): string {
  return inertText(text).replace(/[\p{Cc}\u2028\u2029]+/gu, ' ');
}

/** Normalises a name for comparisons that ignore case and surrounding spaces. */
export function normalizedName(name: string): string {
  return name.trim().toLowerCase();
}
