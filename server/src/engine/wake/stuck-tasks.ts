/**
 * Promises whose task is stuck. The agent tells people once for each time that the task gets stuck. Then the promise
 * waits on for the result.
 */

import type { Message } from '@norv/shared/records/message';
import type { Engine } from '../index.ts';
import type { WakeReason } from '../types.ts';

type CommitmentDue = Extract<WakeReason, { kind: 'commitment' }>;

/** The prefix of the key that says that people know of the stuck task. The commitment's id follows. */
const TOLD_KEY = 'wake:told:';

/** Adds to a wake-up's cause whether the task that it waits for is stuck. Call right before building its prompt. */
export function withStuckTask(
  { store }: Pick<Engine, 'store'>,
  { kind, commitmentId }: CommitmentDue,
): CommitmentDue {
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
  if (store.commitment(commitmentId)?.status !== 'open') return null;
  store.writeSetting(TOLD_KEY + commitmentId);
  return setHint(store, commitmentId, null);
}

/** Call when the task gets stuck again, and when the commitment ends. */
export function unmarkTold(store: Engine['store'], commitmentId: string): void {
  if (store.readSetting(TOLD_KEY + commitmentId)) store.deleteSetting(TOLD_KEY + commitmentId);
}

/** Stores why the commitment waits, also on its card. Returns the card if it has changed. */
export function setHint(store: Engine['store'], commitmentId: string, hint: string | null): Message | null {
  const commitment = store.commitment(commitmentId);
  if (!commitment || commitment.hint === hint) return null;
  store.updateCommitment(commitmentId, { hint });
  const shown = commitment.messageId ? store.message(commitment.messageId) : null;
  if (shown?.card?.type !== 'commitment') return null;
  const { hint: _before, ...card } = shown.card;
  return store.updateMessage(shown.id, { card: { ...card, ...(hint !== null && { hint }) } });
}
