/** Finds what a person has said in a call that an agent, which still works on an earlier order, doesn't know yet. */

import { openSentence, saidAfter } from '../approval/unread-words.ts';
import type { CallSession } from './index.ts';
import { newWordsNote } from './texts.ts';
import type { Turn } from './turn.ts';

/**
 * Returns a note for the agent that works on this turn, and counts the words as told. Null if there are none. With
 * `letsFinish`, waits for a sentence that the person has begun.
 */
export async function newWords(call: CallSession, turn: Turn, letsFinish: boolean): Promise<string | null> {
  if (letsFinish) await openSentence(call.engine, [call.chat.id]);
  if (turn.callTurn?.cancelled) return null;
  const untold = wordsAfter(call, turn).filter((text) => text !== '' && !call.toldWords.has(text));
  for (const text of untold) call.toldWords.add(text);
  return untold.length > 0 ? newWordsNote(untold) : null;
}

function wordsAfter(call: CallSession, turn: Turn): readonly string[] {
  const { ended, lastWords, working, unheard, pending } = call;
  if (ended) {
    const last = lastWords?.unanswered ?? [];
    // After the hang-up, the last words also stand in the chat as one message, which must not count twice.
    const later = saidSince(call).filter((text) => text !== last.join(' '));
    return [...last, ...later];
  }
  const later = working.slice(working.indexOf(turn) + 1);
  return [...later.map(({ question }) => question), unheard, pending?.text ?? ''];
}

/** The person's words in the chat and in a new call, after the last line of this call. */
function saidSince({ engine, chat, transcript, startTime }: CallSession): string[] {
  const lastLine = transcript.at(-1)?.time ?? startTime;
  return saidAfter(engine, [chat.id], [lastLine, Number.POSITIVE_INFINITY]).map(({ text }) => text);
}
