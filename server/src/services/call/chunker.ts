/** Cuts an answer into sentences while it streams in, so that speech begins long before the answer is complete. */

import { plainText } from '@norv/shared/messages/plain-text';
import { singleLine } from '@norv/shared/text';

/** A text with more words than this may be cut at a comma. */
const MAX_WORDS = 12;
/** A cut at a comma leaves at least this many characters in front of it, if there is such a comma. */
const MIN_COMMA_POSITION = 20;

/** Words that end sentences although they are as short as an abbreviation. */
const SHORT_ENDINGS = new Set(['ja', 'ok', 'so', 'da', 'du', 'es', 'er', 'sie', 'wir']);

export class SentenceChunker {
  #buffer = '';
  #endsInSpace = true;

  /** Returns the sentences that are complete now, ready to be spoken. */
  push(delta: string): string[] {
    if (!delta) return [];
    // Every cut needs white space. Without any in or directly before the new text, skip the search, which would scan
    // a long unbroken text again and again.
    const hasNewSpace = this.#endsInSpace || /\s/.test(delta);
    this.#endsInSpace = /\s$/.test(delta.slice(-1));
    this.#buffer += delta;
    const sentences: string[] = [];
    if (!hasNewSpace) return sentences;
    for (let end = findCut(this.#buffer); end > 0; end = findCut(this.#buffer)) {
      const sentence = speakable(this.#buffer.slice(0, end));
      this.#buffer = this.#buffer.slice(end);
      if (sentence) sentences.push(sentence);
    }
    return sentences;
  }

  /** Returns the remaining text at the end of the answer; null if there is nothing to speak. */
  flush(): string | null {
    const rest = speakable(this.#buffer);
    this.#buffer = '';
    return rest || null;
  }
}

/** The length of the first piece of the text, or 0 while it is incomplete. */
function findCut(text: string): number {
  return sentenceEnd(text) || commaCut(text);
}

function sentenceEnd(text: string): number {
  const candidates = /[.!?…]+|[\r\n]+/g;
  for (let match = candidates.exec(text); match; match = candidates.exec(text)) {
    const [marks] = match;
    if (/^[\r\n]/.test(marks)) return candidates.lastIndex;
    const after = /["“”»)]?\s+/y;
    after.lastIndex = candidates.lastIndex;
    const following = after.exec(text);
    if (!following) continue;
    const isBarePeriod = marks === '.' && /^\s/.test(following[0]);
    if (!isBarePeriod || !isAbbreviation(text, match.index)) return after.lastIndex;
    candidates.lastIndex = after.lastIndex;
  }
  return 0;
}

/** Whether the period at this position belongs to a number or to a short word, as in "am 3. Mai" and "z. B.". */
function isAbbreviation(text: string, period: number): boolean {
  const before = text.slice(Math.max(0, period - 4), period);
  if (/\d$/.test(before)) return true;
  const word = /(?:^|[^A-Za-zäöüÄÖÜ\d])([A-Za-zäöüÄÖÜ]{1,3})$/.exec(before)?.[1];
  return word !== undefined && !SHORT_ENDINGS.has(word.toLowerCase());
}

function commaCut(text: string): number {
  if ((text.match(/\S+/g)?.length ?? 0) <= MAX_WORDS) return 0;
  const positions = Array.from(text.matchAll(/[,;:–—](?=\s)/g), ({ index }) => index);
  const last = positions.at(-1) ?? 0;
  const position = last > MIN_COMMA_POSITION ? last : (positions[0] ?? 0);
  return position > 0 ? position + 2 : 0;
}

/**
 * The text without Markdown, code blocks and addresses, on one line. May be empty. A number at its start is spoken: it
 * can be the day in "12. Mai passt mir".
 */
export function speakable(text: string): string {
  const readable = text
    .replace(/```[\s\S]*?```/g, ' ')
    .replace(/!\[[^\]]{0,500}\]\([^)]{0,500}\)/g, ' ')
    .replace(/\[([^\]]{0,500})\]\([^)]{0,500}\)/g, '$1')
    .replace(/https?:\/\/\S*/gi, ' ');
  const plain = plainText(readable).replace(/^[^\S\n]*[-+]\s+|~~/gm, '');
  return singleLine(plain);
}
