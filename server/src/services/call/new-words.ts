/** Finds what a person has said in a call that an agent, which still works on an earlier order, doesn't know yet. */

import { setTimeout as sleep } from 'node:timers/promises';
import type { CallSession } from './index.ts';
import { newWordsNote } from './texts.ts';
import type { Turn } from './turn.ts';

/** How long the agent waits at most for the end of a sentence and its recognition. */
const SENTENCE_MS = 8000;
const CHECK_MS = 50;

/**
 * Returns a note for the agent that works on this turn, and counts the words as told. Null if there are none. With
 * `letsFinish`, waits for a sentence that the person has begun.
 */
export async function newWords(call: CallSession, turn: Turn, letsFinish: boolean): Promise<string | null> {
  const end = performance.now() + SENTENCE_MS;
  while (letsFinish && isListening(call) && performance.now() < end) await sleep(CHECK_MS);
  if (turn.callTurn?.cancelled) return null;
  const untold = wordsAfter(call, turn).filter((text) => text !== '' && !call.toldWords.has(text));
  for (const text of untold) call.toldWords.add(text);
  return untold.length > 0 ? newWordsNote(untold) : null;
}

function isListening({ utterance, openTranscripts }: CallSession): boolean {
  return utterance !== null || openTranscripts > 0;
}

function wordsAfter(call: CallSession, turn: Turn): readonly string[] {
  const { ended, lastWords, working, unheard, pending } = call;
  if (ended) return lastWords?.unanswered ?? [];
  const later = working.slice(working.indexOf(turn) + 1);
  return [...later.map(({ question }) => question), unheard, pending?.text ?? ''];
}
