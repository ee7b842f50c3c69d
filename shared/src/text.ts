/**
 * The first `units` UTF-16 code units of a text, without ever leaving half a character at the end: a lone
 * half makes a model's interface refuse the whole conversation.
 */
export function cut(text: string, units: number): string {
  const end = Math.max(0, Math.trunc(units));
  if (text.length <= end) return text;
  const last = text.charCodeAt(end - 1);
  const splitsPair = last >= 0xd800 && last <= 0xdbff;
  return text.slice(0, splitsPair ? end - 1 : end);
}

/** The text with at most `max` characters; a longer one ends in "…". */
export function truncate(text: string, max: number): string {
  return text.length > max ? `${cut(text, max - 1)}…` : text;
}

/**
 * Removes any of `characters` from the end of the text. Use this instead of a pattern such as `/[.!]+$/`, which takes
 * quadratic time on a long run of these characters that is not at the end.
 */
export function trimTrailing(text: string, characters: string): string {
  let end = text.length;
  while (end > 0 && characters.includes(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}

/** The words of a text on one line, with one space between them. */
export function singleLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** Characters that change or hide a name invisibly. The joiner U+200D is missing on purpose: it joins emoji. */
const UNSAFE_NAME_CHARACTERS =
  '\\p{Cc}\\u061C\\u200B\\u200E\\u200F\\u2028\\u2029\\u202A-\\u202E\\u2066-\\u2069\\uFE00-\\uFE0F\\uFEFF' +
  '\\u{E0000}-\\u{E007F}\\u{E0100}-\\u{E01EF}';
const UNSAFE_NAME = new RegExp(`[${UNSAFE_NAME_CHARACTERS}]`, 'u');
const UNSAFE_NAME_ALL = new RegExp(UNSAFE_NAME, 'gu');

/** Whether a name holds control, direction or other characters with which it could pose as another one. */
export function unsafeName(name: string): boolean {
  return UNSAFE_NAME.test(name);
}

/** The name without such characters. */
export function cleanName(name: string): string {
  return name.replace(UNSAFE_NAME_ALL, '');
}

/** Text for HTML content and for attributes in double quotes. */
export function escapeHtml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;');
}

/**
 * Some models hand over Markdown with a literal backslash-n instead of line breaks. A text that has real line
 * breaks keeps its literal ones, as in code samples.
 */
export function unescapeNewlines(text: string): string {
  if (text.includes('\n') || !text.includes('\\n')) return text;
  return text.replaceAll('\\n', '\n').replaceAll('\\t', '\t');
}

/** One character of a command line that can't be seen: with it a line looks different from what it starts. */
export const INVISIBLE = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/u;
const INVISIBLE_ALL = new RegExp(INVISIBLE, 'gu');

/** The text with each invisible character replaced by its escape, which is seen and takes no effect. */
export function visible(text: string): string {
  return text.replace(INVISIBLE_ALL, (character) => {
    const code = character.codePointAt(0) ?? 0;
    const hex = code.toString(16);
    return code > 0xffff ? `\\u{${hex}}` : `\\u${hex.padStart(4, '0')}`;
  });
}

/** The text as a pattern that matches just itself. */
export function escapeRegExp(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
}

/**
 * A Markdown text of the data folder without its HTML comments, as prompts and pages show it: the hints that new files
 * begin with are only for whoever edits them.
 */
export function withoutComments(text: string): string {
  let kept = '';
  let from = 0;
  for (;;) {
    const start = text.indexOf('<!--', from);
    const end = start < 0 ? -1 : text.indexOf('-->', start + 4);
    if (end < 0) break;
    kept += text.slice(from, start);
    from = end + 3;
  }
  return (kept + text.slice(from)).replace(/\n{3,}/g, '\n\n').trim();
}
