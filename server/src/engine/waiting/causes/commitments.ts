import type { Message } from '@norv/shared/records/message';
import type { Commitment } from '@norv/shared/records/routine';
import { theAgent } from '@norv/shared/text';
import type { Store } from '#db/store/index.ts';
import { stoppedText } from '#services/people/profile.ts';
import { SEE_WHAT_IS_DONE } from '#services/wake-ups.ts';
import type { Engine } from '../../index.ts';
import type { WakeReason } from '../../types.ts';
import { quotedPromise, settleCommitment, tellCancelled, wordsSince } from '../../wake/commitments.ts';
import { markTold, setHint, withStuckTask } from '../../wake/stuck-tasks.ts';
import { isLate } from '../../wake/wake-texts.ts';
import { agentObstacle, isPlaceGone } from '../obstacles.ts';
import type { CauseActions, Over } from '../rules.ts';
import { showAsNew } from '../start.ts';

export const commitment: CauseActions = {
  obstacle: agentObstacle,

  isGone: (engine, entry) =>
    isPlaceGone(engine, entry) || engine.store.commitment(entry.ref)?.status !== 'open',

  start(engine, { agentId, ref }, start) {
    const { store } = engine;
    let reason: Extract<WakeReason, { kind: 'commitment' }> = { kind: 'commitment', commitmentId: ref };
    engine.wake(agentId ?? '', reason, {
      ...start,
      take: () => {
        reason = withStuckTask(engine, reason);
        return start.take().length > 0 ? reason : null;
      },
      onRead: () => {
        start.onRead();
        const [entry] = store.waitingTurns({ cause: 'commitment', ref });
        // An answer in a round may have been opened before people read that the promise waits.
        const newest = entry?.reason ? store.messages(entry.chatId, undefined, true) : [];
        const answer = newest.find(({ status }) => status === 'streaming');
        if (answer) showAsNew(engine, answer.id);
      },
      onEnd: (outcome) => {
        const { kind } = outcome;
        let card: Message | null = null;
        const promise = store.commitment(ref);
        if (kind === 'silent' && promise?.status === 'open' && mayBeMissed(engine, promise)) {
          card = settleCommitment(store, ref, 'cancelled').card;
          tellCancelled(engine, promise, store.agent(promise.agentId)?.name ?? 'dem Agenten');
        } else if (kind === 'ok' || kind === 'silent') {
          // If the task is stuck, the promise stays open for the result. After a cancelled task there won't be one.
          const isOff = store.task(promise?.taskId ?? '')?.status === 'cancelled';
          const hint = promise && !isOff ? openWorkHint(engine, promise) : undefined;
          card = reason.isTaskStuck
            ? markTold(store, ref)
            : settleCommitment(store, ref, isOff ? 'cancelled' : 'fulfilled', hint).card;
        } else if (kind === 'none') card = setHint(store, ref, null);
        if (card) store.afterCommit(() => engine.emit({ type: 'message.updated', message: card }));
        start.onEnd(outcome);
      },
    });
  },

  queueReason({ store, active, starting }, { agentId, chatId }) {
    const speaker = (active.get(chatId) ?? starting.get(chatId))?.agentId;
    if (!speaker && store.isRound(chatId)) return 'in der Runde sind gerade andere dran';
    const { name = '' } = store.agent(speaker ?? agentId ?? '') ?? {};
    return `${theAgent(name, 'inside')} arbeitet gerade`;
  },

  waiting(engine, [entry], reason) {
    const { store } = engine;
    const promise = entry && store.commitment(entry.ref);
    if (!promise) return null;
    const card = setHint(store, promise.id, reason);
    if (card) store.afterCommit(() => engine.emit({ type: 'message.updated', message: card }));
    // Version 0.40 has told people of this wait already.
    return promise.hint === null ? `Zusage wartet: ${quotedPromise(promise)} — ${reason}` : null;
  },

  over(engine, [entry], why) {
    const { store } = engine;
    const hint = entry ? hintOf(why, store, entry.chatId) : null;
    if (!entry || hint === null) return null;
    const { commitment, card } = settleCommitment(store, entry.ref, 'expired', hint);
    if (card) store.afterCommit(() => engine.emit({ type: 'message.updated', message: card }));
    return commitment && `Zusage nicht eingelöst: ${quotedPromise(commitment)} — ${hint}`;
  },
};

/**
 * Returns the text for the card of a kept promise while the agent's work in the chat goes on or waits for an approval.
 * People may also have asked it meanwhile not to use a task's result yet. Without a text, the card says "Erledigt."
 */
function openWorkHint(engine: Engine, promise: Commitment): string | undefined {
  const { store } = engine;
  const { agentId, chatId, trigger, requestedBy } = promise;
  const person = requestedBy ?? store.chatOwner(chatId);
  const isHere = (one: { agentId: string | null; chatId: string | null }) =>
    one.agentId === agentId && one.chatId === chatId;
  const isOpen =
    store.unfinishedTaskHeads().some(isHere) ||
    store.openCards(null, 'approval').some(isHere) ||
    (trigger === 'task' && wordsSince(engine, promise).some(({ userId }) => !userId || userId === person));
  return isOpen ? 'Was noch offen ist, steht im Chat.' : undefined;
}

/**
 * Whether people may still count on a reminder for which the agent sees no need any more. It may have taken their words
 * since then for a refusal, or has begun too late.
 */
function mayBeMissed(engine: Engine, promise: Commitment): boolean {
  if (wordsSince(engine, promise).length > 0) return true;
  const [entry] = engine.store.waitingTurns({ cause: 'commitment', ref: promise.id });
  if (!entry?.begun || !promise.due) return false;
  return isLate(new Date(entry.begun), new Date(promise.due));
}

/** Why the promise expires; null if it is over already. */
function hintOf({ kind, reason }: Over, store: Store, chatId: string): string | null {
  switch (kind) {
    case 'restarted':
    case 'crashed':
      return `norvd wurde dabei neu gestartet. ${SEE_WHAT_IS_DONE}`;
    case 'stopped':
      return stoppedText(store, chatId);
    case 'failed':
      return reason;
    case 'gone':
      return 'Chat nicht gefunden';
    case 'old':
    case 'unused':
      return null;
  }
}
