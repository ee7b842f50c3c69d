import { escapeHtml } from '@norv/shared/text';

/** The characters that XML 1.0 forbids. With the `u` flag, `\p{Cs}` matches only surrogates without a partner. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the pattern exists to remove them
const XML_INVALID = /[\u0000-\u0008\u000B\u000C\u000E-\u001F\uFFFE\uFFFF\p{Cs}]/gu;

const PROPERTY_MAX = 255;

/** Removes the characters that XML forbids. Writers apply their length limits to the cleaned text. */
export function clean(text: string): string {
  return text.replace(XML_INVALID, '');
}

/** Cuts a title or author to the length of a document property. A surrogate pair is never left in half. */
export function short(text: string): string {
  return clean(clean(text).slice(0, PROPERTY_MAX));
}

/** Escapes text for character data and double-quoted attributes. Apply it exactly once, as the last step. */
export function esc(text: string): string {
  return escapeHtml(clean(text));
}
