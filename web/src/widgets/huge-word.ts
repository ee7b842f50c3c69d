/** Matches a run of characters without a space that is longer than any real word or address. */
const HUGE_WORD = /(?:^|[ \n])[^ \n]{2000}/;

/**
 * Classes for an element around text with a huge word: without kerning and ligatures, and with lines that break anywhere.
 * Otherwise the browser shapes the rest of the word anew for each line, which freezes the tab for many seconds. They are
 * set on every descendant, because a `font` shorthand there would switch kerning on again.
 */
export const PLAIN_WRAPPING =
  '[line-break:anywhere] **:[font-kerning:none]! **:[font-variant-ligatures:none]!';

/** Whether a text, or any text within a record, contains a huge word. */
export function hasHugeWord(value: unknown): boolean {
  if (typeof value === 'string') return HUGE_WORD.test(value);
  return typeof value === 'object' && value !== null && Object.values(value).some(hasHugeWord);
}
