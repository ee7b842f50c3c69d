/**
 * Returns the first `units` UTF-16 code units of a text, but never ends with half a character. The interfaces of models
 * refuse a whole conversation that contains one.
 */
export function cut(text: string, units: number): string {
  const end = Math.max(0, Math.trunc(units));
  if (text.length <= end) return text;
  const last = text.charCodeAt(end - 1);
  const splitsPair = last >= 0xd800 && last <= 0xdbff;
  return text.slice(0, splitsPair ? end - 1 : end);
}

/** Shortens a text to at most `max` characters. A shortened text ends in "…". */
export function truncate(text: string, max: number): string {
  return text.length > max ? `${cut(text, max - 1)}…` : text;
}

/**
 * Cuts a text to `length` characters and adds "…" to a cut one. Unlike with `truncate`, the "…" is not included in the
 * length.
 */
export function cutWithEllipsis(text: string, length: number): string {
  return text.length > length ? `${cut(text, length)}…` : text;
}

/**
 * Returns the last `length` characters of a text after "…", or the whole text if it has no more. A question usually stands
 * at the end of what an agent writes. Never begins with half a character.
 */
export function endOf(text: string, length: number): string {
  if (text.length <= length) return text;
  const end = text.slice(text.length - length);
  return `…${/^[\udc00-\udfff]/.test(end) ? end.slice(1) : end}`;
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

/** Writes digits as raised ones, so that the mark of a note is not read as part of the price before it. */
export function raiseDigits(text: string): string {
  return text.replace(/\d/g, (digit) => '⁰¹²³⁴⁵⁶⁷⁸⁹'.charAt(Number(digit)));
}

/** Joins names for a sentence: "Anna, Emil und Ida". Without names, the result is empty. */
export function joinNames(names: readonly string[]): string {
  const last = names.at(-1) ?? '';
  return names.length > 1 ? `${names.slice(0, -1).join(', ')} und ${last}` : last;
}

/** Returns a number with the word for it, such as "1 Datei" or "3 Dateien", "1 läuft" or "4 laufen". */
export function counted(count: number, one: string, many: string): string {
  return `${count} ${count === 1 ? one : many}`;
}

/** The CEO's name until somebody renames him. Within a sentence, only this name needs an article. */
const CEO_TITLE = 'CEO';

/**
 * Returns "von Lukas" or "vom CEO", and with a capital for the beginning of a sentence. German possessives go wrong with
 * names such as Lukas.
 */
export function ofAgent(name: string, form: 'inside' | 'start' = 'inside'): string {
  return `${form === 'start' ? 'V' : 'v'}${name === CEO_TITLE ? 'om' : 'on'} ${name}`;
}

const ARTICLES = { inside: 'der', start: 'Der', accusative: 'den', dative: 'dem' };

/**
 * Returns "Lukas" or "der CEO", and "Der CEO" for the beginning of a sentence. Words such as "für" need the accusative
 * ("den CEO"), and words such as "mit" the dative ("dem CEO").
 */
export function theAgent(name: string, form: keyof typeof ARTICLES = 'inside'): string {
  return name === CEO_TITLE ? `${ARTICLES[form]} ${name}` : name;
}

/** The maximum length of a line. Replacing the white space in millions of characters takes more than a second. */
export const LINE_MAX = 100_000;

/** Returns a text as one line with single spaces. Anything beyond `LINE_MAX` characters is cut off. */
export function singleLine(text: string): string {
  return cut(text, LINE_MAX).replace(/\s+/g, ' ').trim();
}

/** Invisible characters that can disguise a name. The joiner U+200D is missing on purpose, because it joins emoji. */
const UNSAFE_NAME_CHARACTERS =
  '\\p{Cc}\\u061C\\u200B\\u200E\\u200F\\u2028\\u2029\\u202A-\\u202E\\u2066-\\u2069\\uFE00-\\uFE0F\\uFEFF' +
  '\\u{E0000}-\\u{E007F}\\u{E0100}-\\u{E01EF}';
const UNSAFE_NAME = new RegExp(`[${UNSAFE_NAME_CHARACTERS}]`, 'u');
const UNSAFE_NAME_ALL = new RegExp(UNSAFE_NAME, 'gu');

/**
 * Whether a name contains control characters, direction marks or other characters that can make it look like another
 * name.
 */
export function unsafeName(name: string): boolean {
  return UNSAFE_NAME.test(name);
}

/** Removes the characters from a name that `unsafeName` detects. */
export function cleanName(name: string): string {
  return name.replace(UNSAFE_NAME_ALL, '');
}

/** Escapes a text for HTML content and for attributes in double quotes. */
export function escapeHtml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;');
}

/**
 * Converts literal "\n" into line breaks, because some models write Markdown like that. A text with real line breaks
 * stays unchanged, because its literal ones may belong to code samples.
 */
export function unescapeNewlines(text: string): string {
  if (text.includes('\n') || !text.includes('\\n')) return text;
  return text.replaceAll('\\n', '\n').replaceAll('\\t', '\t');
}

/** Matches an invisible character. With one of these, a command line looks different from the command that it runs. */
export const INVISIBLE = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/u;
const INVISIBLE_ALL = new RegExp(INVISIBLE, 'gu');

/** Replaces each invisible character by its visible escape sequence. */
export function visible(text: string): string {
  return text.replace(INVISIBLE_ALL, (character) => {
    const code = character.codePointAt(0) ?? 0;
    const hex = code.toString(16);
    return code > 0xffff ? `\\u{${hex}}` : `\\u${hex.padStart(4, '0')}`;
  });
}

/** The name of a file without the number that a browser adds when it downloads the file again: "Angebot (1).docx". */
export function withoutCopyNumber(fileName: string): string {
  return fileName.replace(/ ?\(\d{1,2}\)(?=\.\w+$)/, '');
}

/** Escapes a text for use in a regular expression, which then matches exactly this text. */
export function escapeRegExp(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
}

/**
 * Removes the HTML comments from a Markdown text of the data folder, for prompts and pages. New files begin with such
 * comments as hints for people who edit them.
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

/** Whether the text is exactly one emoji. An emoji can consist of several code points. */
export function isSingleEmoji(text: string): boolean {
  if (text === '' || text.length > 32 || [...new Intl.Segmenter('de').segment(text)].length !== 1)
    return false;
  return /\p{Extended_Pictographic}|^\p{Regional_Indicator}{2}$|^[0-9#*]\uFE0F?\u20E3$/u.test(text);
}
