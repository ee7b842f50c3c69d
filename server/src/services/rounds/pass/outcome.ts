/** Chooses the next move of a pass from the result of a post. Pure functions without access to the store. */

import type { GroupPostResult } from '../types.ts';
import type { Turn } from './state.ts';

export interface PostFacts {
  turn: Pick<Turn, 'again' | 'drive'>;
  result: GroupPostResult;
  /** The agents that the post mentions, and the people whom it asks something. */
  mentioned: readonly string[];
  asked: readonly string[];
  /** Whether the work round was closed during the post. */
  closing: boolean;
  askWaived: boolean;
}

export type NextMove =
  | { kind: 'close' }
  /** The agent said nothing. `error` is null if it chose to pass. */
  | { kind: 'skip'; error: string | null }
  | { kind: 'drive-again'; error: string | null }
  | { kind: 'wait' }
  | { kind: 'mentioned' }
  | { kind: 'continue' };

/** Whether the agent wrote a message instead of passing or failing. */
export function hasSaid({ ok, passed, messageId }: GroupPostResult): boolean {
  return ok && passed === null && messageId !== null;
}

/**
 * Whether the post counts towards the limits. Repeated turns always count, because one that always fails would
 * otherwise repeat for ever.
 */
export function counts({ again }: Pick<Turn, 'again'>, result: GroupPostResult): boolean {
  return again === true || hasSaid(result);
}

export function nextMove(facts: PostFacts): NextMove {
  const { turn, result, mentioned, asked, closing, askWaived } = facts;
  if (closing) return { kind: 'close' };
  if (!hasSaid(result)) {
    const error = result.passed === null ? (result.error ?? 'kein Ergebnis') : null;
    return { kind: turn.drive ? 'drive-again' : 'skip', error };
  }
  if (asked.length > 0 && !askWaived) return { kind: 'wait' };
  return { kind: mentioned.length > 0 ? 'mentioned' : 'continue' };
}
