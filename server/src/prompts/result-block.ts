/** Makes text that agents, people or the outside world wrote harmless before it goes into a prompt. */

import { randomBytes } from 'node:crypto';
import { RESULT_NOTICE } from '@norv/shared/tasks';
import { escapeRegExp, truncate } from '@norv/shared/text';

const OWN_TAGS = /<(?=\/?(?:result|wake_up)\b)/gi;

/**
 * The random part in the name of a tag that fences outside text: the text can't close a tag whose name it
 * doesn't know. Every block gets a fresh one.
 */
export function markNonce(): string {
  return randomBytes(6).toString('hex');
}

/** A longer text, such as the result of a task, as data between tags of its own. */
export function resultBlock(content: string, max = 3000): string {
  const tag = `result-${markNonce()}`;
  const short = truncate(content, max);
  return [RESULT_NOTICE, `<${tag}>`, short.replace(OWN_TAGS, '&lt;'), `</${tag}>`].join('\n');
}

/** The text without angle brackets, so that it forms no tag. */
export function inertText(text: string): string {
  return text.replaceAll('<', '‹').replaceAll('>', '›');
}

/**
 * A short text for one line of a prompt, also between German quotation marks: it forms no tag, ends no quotation
 * and begins no line of its own. It isn't shortened; whoever cuts it does so afterwards.
 */
export function inertLine(text: string): string {
  return inertText(text)
    .replace(/[\s\u0085]+/g, ' ')
    .trim()
    .replaceAll('„', '‚')
    .replace(/[“”"]/g, '‘');
}

/** All characters that an editor or a model takes for the end of a line. */
const LINE_BREAK = /\r\n|[\r\n\u0085\u2028\u2029]/g;

/** A message for a transcript. Its further lines are indented, or it could put words into somebody else's mouth. */
export function indented(text: string, max: number): string {
  return truncate(text, max).replace(LINE_BREAK, '\n  ');
}

/**
 * Keeps a text from opening or closing any of these tags, whose names are fixed because the system prompt refers to
 * them. Other tags in the text stay as they are.
 */
export function fenced(text: string, ...tags: string[]): string {
  return text.replace(new RegExp(`<(?=/?(?:${tags.map(escapeRegExp).join('|')})\\b)`, 'gi'), '&lt;');
}
