/** Makes texts of agents, people and outsiders safe for use in a prompt. */

import { randomBytes } from 'node:crypto';
import { RESULT_NOTICE } from '@norv/shared/tasks';
import { cut, escapeRegExp, LINE_MAX, truncate } from '@norv/shared/text';
import { lines } from './text.ts';

const OWN_TAGS = /<(?=\/?(?:result|wake_up)\b)/gi;

/**
 * A random part for the name of a tag around outside text. The text can't close the tag, because it does not know the
 * name. Use a new one for every block.
 */
export function markNonce(): string {
  return randomBytes(6).toString('hex');
}

/**
 * The length up to which an agent reads a result or a new message whole. Agents send texts on as they read them, such
 * as a colleague's letter or a list of recipients, so a shorter excerpt would reach other people without its end.
 */
export const WHOLE_RESULT_MAX = 20_000;

/** Follows a shortened result or message. People would otherwise take what the agent sends on for the whole text. */
const END_MISSING = 'Das Ende dieses Textes fehlt hier. Sag das, wenn es darauf ankommt.';

/** Keeps a reviewer from sending back a long handbook because of the chapters that it can't read. */
export const ONLY_SHORTENED =
  'Endet ein sehr langer Text mit „…“, ist er nur für dich gekürzt: Was danach kommt, fehlt nicht, du kannst es nur nicht prüfen.';

/** Encloses a longer text, such as a task's result, in tags that mark it as data. */
export function resultBlock(content: string, max = WHOLE_RESULT_MAX): string {
  const tag = `result-${markNonce()}`;
  const short = truncate(content, max).replace(OWN_TAGS, '&lt;');
  return lines(RESULT_NOTICE, `<${tag}>\n${short}\n</${tag}>`, content.length > max && END_MISSING);
}

/** Replaces angle brackets, so that the text can't form a tag. */
export function inertText(text: string): string {
  return text.replaceAll('<', '‹').replaceAll('>', '›');
}

/** Matches a line that `inertLine` would return unchanged. */
const PLAIN_LINE = /^[^\s\u0085<>„“”"]+(?: [^\s\u0085<>„“”"]+)*$/;

/**
 * Makes a short text safe for one line of a prompt, even between German quotation marks. It can't form a tag, end the
 * quotation or start a new line. Shorten a text only after this call. Anything beyond `LINE_MAX` characters is cut off.
 */
export function inertLine(text: string): string {
  const line = cut(text, LINE_MAX);
  // Every prompt passes hundreds of names and roles through this function, and nearly all need no change.
  if (PLAIN_LINE.test(line)) return line;
  return inertText(line)
    .replace(/[\s\u0085]+/g, ' ')
    .trim()
    .replaceAll('„', '‚')
    .replace(/[“”"]/g, '‘');
}

/** Like `inertLine`, with at most `max` characters. Without a text, the result is empty. */
export function shortInertLine(text: string | null | undefined, max: number): string {
  return truncate(inertLine(text ?? ''), max);
}

/** All characters that editors or models treat as a line break. */
const LINE_BREAK = /\r\n|[\r\n\u0085\u2028\u2029]/g;

/** Formats a message for a transcript. Further lines are indented, so that they can't imitate another speaker. */
export function indented(text: string, max: number): string {
  return truncate(text, max).replace(LINE_BREAK, '\n  ');
}

/** Formats a result or a new message like `indented`, and says so if it is too long to be read whole. */
export function indentedWhole(text: string): string {
  return lines(indented(text, WHOLE_RESULT_MAX), text.length > WHOLE_RESULT_MAX && `  ${END_MISSING}`);
}

/**
 * Prevents a text from opening or closing the given tags. These have fixed names, because the system prompt refers to
 * them. Other tags in the text are not changed.
 */
export function fenced(text: string, ...tags: string[]): string {
  return text.replace(new RegExp(`<(?=/?(?:${tags.map(escapeRegExp).join('|')})\\b)`, 'gi'), '&lt;');
}
