/**
 * Open commitments whose agent can't fulfil them now.
 *
 * - No agent can run: the commitment stays open and says why. One line per wait tells people, also on their phones, and
 *   the minute tick tries again.
 * - Its task is stuck: the agent tells people once for each time that the task gets stuck. Then the commitment waits on
 *   for the result.
 */

import type { Message } from '@norv/shared/records/message';
import type { Commitment } from '@norv/shared/records/routine';
import { firstSentence } from '#prompts/text.ts';
import { publicRunError } from '#services/budget/texts.ts';
import { startObstacle } from '#services/routines/reasons.ts';
import { pauseWake, unmarkBegun } from '#services/wake-ups.ts';
import type { Engine } from '../index.ts';
import type { WakeReason } from '../types.ts';

/** The prefix of the key that says that people know of the stuck task. The commitment's id follows. */
const TOLD_KEY = 'wake:told:';

/** Why the commitment's agent can't be woken now; null if it can. */
export function wakeObstacle(engine: Engine, { agentId, chatId }: Commitment): string | null {
  const agent = engine.store.agent(agentId);
  return agent && startObstacle(engine, { chatId }, agent);
}

/** Leaves a commitment open whose agent could not begin. `pauseMs` is for an `error` that no known obstacle explains. */
export function postponeCommitment(
  engine: Engine,
  commitmentId: string,
  error: string,
  pauseMs?: number,
): void {
  const { store } = engine;
  engine.woken.delete(commitmentId);
  const commitment = store.commitment(commitmentId);
  if (commitment?.status !== 'open') return;
  // The run that meets the end of a quota reports the vendor's words, and from then on the obstacle is known.
  const obstacle = wakeObstacle(engine, commitment);
  if (!obstacle) pauseWake(engine, commitmentId, pauseMs);
  const hint = firstSentence(obstacle ?? publicRunError(store, error));
  if (commitment.hint === hint) return;
  const { card, line } = store.transaction(() => {
    const card = setHint(store, commitment, hint);
    // One line for each wait, and not for each reason.
    if (commitment.hint !== null || store.chatDeleted(commitment.chatId)) return { card, line: null };
    const text = `Zusage wartet: „${commitment.text}“ — ${hint}`;
    return { card, line: store.addMessage({ chatId: commitment.chatId, author: 'system', text }) };
  });
  if (card) engine.emit({ type: 'message.updated', message: card });
  if (!line) return;
  engine.emitMessage(line, true);
  engine.push?.notice(line);
}

function setHint(store: Engine['store'], { id, messageId }: Commitment, hint: string | null): Message | null {
  store.updateCommitment(id, { hint });
  const shown = messageId ? store.message(messageId) : null;
  if (shown?.card?.type !== 'commitment') return null;
  const { hint: _before, ...card } = shown.card;
  return store.updateMessage(shown.id, { card: { ...card, ...(hint !== null && { hint }) } });
}

// Stuck tasks

/** Adds to a wake-up's cause whether the task that it waits for is stuck. Call right before building its prompt. */
export function withStuckTask({ store }: Pick<Engine, 'store'>, reason: WakeReason): WakeReason {
  if (reason.kind !== 'commitment') return reason;
  const { kind, commitmentId } = reason;
  return { kind, commitmentId, ...(isTaskStuck(store, commitmentId) && { isTaskStuck: true }) };
}

function isTaskStuck(store: Engine['store'], commitmentId: string): boolean {
  const taskId = store.commitment(commitmentId)?.taskId;
  return Boolean(taskId) && store.task(taskId ?? '')?.status === 'blocked';
}

/** Whether people know already that the commitment's task is stuck. */
export function wasTold(store: Engine['store'], commitmentId: string): boolean {
  return isTaskStuck(store, commitmentId) && store.readSetting(TOLD_KEY + commitmentId) !== null;
}

/**
 * Records that people know of the stuck task. The commitment stays open for the result. Call in the transaction that
 * stores the agent's answer. Returns the changed card.
 */
export function markTold(store: Engine['store'], commitmentId: string): Message | null {
  unmarkBegun(store, commitmentId);
  const commitment = store.commitment(commitmentId);
  if (commitment?.status !== 'open') return null;
  store.writeSetting(TOLD_KEY + commitmentId);
  return commitment.hint === null ? null : setHint(store, commitment, null);
}

/** Call when the task gets stuck again, and when the commitment ends. */
export function unmarkTold(store: Engine['store'], commitmentId: string): void {
  if (store.readSetting(TOLD_KEY + commitmentId)) store.deleteSetting(TOLD_KEY + commitmentId);
}
