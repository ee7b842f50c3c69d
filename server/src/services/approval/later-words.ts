import { endOf } from '@norv/shared/text';
import { messageTimeText } from '#base/time/berlin-time.ts';
import type { Said as SaidWords } from '#db/store/words.ts';
import { indented, inertLine } from '#prompts/result-block.ts';
import { lines } from '#prompts/text.ts';
import { Attachments } from '#services/files/attachments/index.ts';

type Said = Pick<SaidWords, 'text' | 'attachments' | 'created' | 'saidTo' | 'after'>;

const MESSAGE_MAX = 4000;
const ALL_MAX = 40_000;
const AFTER_MAX = 300;

/**
 * Repeats what people have written since an approval that is carried out late, for example after a new sign-in. The
 * agent has read these messages, but would take the approval for the newer word. Empty if nobody has written anything.
 */
export function laterWords(words: readonly Said[]): string {
  if (words.length === 0) return '';
  return lines(
    'Seit dieser Freigabe hat der Nutzer noch geschrieben, und du kennst es schon. Hat er die Aktion darin abgesagt oder geändert, gilt das, und du führst sie nicht aus:',
    ...historyLines(words),
  );
}

/** Earlier messages with their times, as the entries of a list. */
export function historyLines(words: readonly Said[]): string[] {
  const texts = quotedWords(words);
  return words.map(({ created }, nr) => `- ${messageTimeText(new Date(created))}: ${texts[nr]}`);
}

/**
 * The texts of messages for a prompt. None is left out, because a single one may take an action back. If there are many,
 * the long ones are shortened. "Passt so" to a colleague is no answer to this agent, so such words name the colleague,
 * and what they answer.
 */
export function quotedWords(words: readonly Omit<Said, 'created'>[]): string[] {
  const max = lengthMax(words);
  return words.map((said) => {
    const text = indented(Attachments.shortText(said), max);
    const after = said.after ? `, nach „${endOf(inertLine(said.after), Math.min(AFTER_MAX, max))}“` : '';
    return said.saidTo ? `(an ${inertLine(said.saidTo)}${after}) ${text}` : text;
  });
}

/** Returns the words that `quotedWords` does not shorten. The end of a message can take an action back, too. */
export function quotedWhole<T extends Omit<Said, 'created'>>(words: readonly T[]): T[] {
  const max = lengthMax(words);
  return words.filter((said) => Attachments.shortText(said).length <= max);
}

function lengthMax({ length }: readonly unknown[]): number {
  return Math.min(MESSAGE_MAX, Math.ceil(ALL_MAX / length));
}
