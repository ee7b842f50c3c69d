/** How a pass stops running: it rests, waits for a person, or pauses and asks the people to decide. */

import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { GroupPauseReason, GroupStatus } from '@norv/shared/records/round';
import { emitChat, storeNote } from '../announce.ts';
import type { RoundsEngine } from '../types.ts';
import type { KeptPlan, Live, Turn } from './state.ts';
import { requestedTurns } from './turns.ts';

/** How much of an agent's error a line or a card quotes. */
export const ERROR_MAX = 160;

/** Why a pass pauses, with the text of the card that says so. */
export interface Pause {
  reason: GroupPauseReason;
  text: string;
}

/**
 * Ends the running state of a pass. `note` becomes a quiet line and the end reason; `pause` becomes a card. What is
 * stored is one transaction and comes first, so the call can be repeated after a failure.
 */
export function rest(
  engine: RoundsEngine,
  chatId: string,
  live: Live,
  status: Exclude<GroupStatus, 'running'>,
  note: string | null = null,
  pause: Pause | null = null,
): void {
  const { store, groups } = engine;
  const { passes } = groups;
  const { cycleId } = live;
  const messages = store.transaction(() => {
    const costEur = cycleCost(engine, cycleId);
    store.updateCycle(cycleId, { status, costEur, endReason: note });
    return [
      ...(note ? [storeNote(engine, chatId, { kind: 'rest', text: note, cycleId })] : []),
      ...(pause ? [storePauseCard(engine, chatId, cycleId, pause)] : []),
    ];
  });
  // The place in the line for the shared budget would hold up other runs from outside.
  if (live.external) engine.externalBudget.forget(budgetKey(chatId));
  if (passes.live.get(chatId) === live) passes.live.delete(chatId);
  const plan = status === 'idle' ? null : keptPlan(engine, live, status);
  if (plan) passes.kept.set(chatId, plan);
  else passes.kept.delete(chatId);
  if (status !== 'paused') passes.dropWakes(chatId);
  for (const message of messages) engine.emitMessage(message, false);
  emitChat(engine, chatId);
  groups.summarizeSoon(chatId);
}

/** Ends a pass whose work round its lead has closed. */
export function restClosed(engine: RoundsEngine, chatId: string, live: Live): void {
  rest(engine, chatId, live, 'idle', 'Arbeitsrunde abgeschlossen — die Runde ruht.');
}

/** Pauses a pass with a card. `turn` was next, and comes first when the pass goes on. */
export function pauseAt(
  engine: RoundsEngine,
  chatId: string,
  live: Live,
  pause: Pause,
  turn: Turn | null = null,
): void {
  if (turn) live.queue.unshift(turn);
  rest(engine, chatId, live, 'paused', null, pause);
}

/**
 * A pause keeps the whole plan. While the round waits for an answer, only the agents whom a person asked by name keep
 * their turn: the answer starts a new pass.
 */
function keptPlan(engine: RoundsEngine, live: Live, status: 'paused' | 'waiting'): KeptPlan | null {
  const { cycleId, queue, moved, undecided } = live;
  if (status === 'paused') return { cycleId, queue, moved, undecided };
  const requested = requestedTurns(engine, live);
  return requested.length > 0 ? { cycleId, queue: requested, moved: [], undecided: null } : null;
}

/** The euros of a pass: its posts, its tasks and the moderator. */
export function cycleCost({ store }: Pick<RoundsEngine, 'store'>, cycleId: string): number {
  return store.costsForRuns(store.cycleRunIds(cycleId));
}

/** Under this key a round reserves its share of the budget for runs from outside. */
export function budgetKey(chatId: string): string {
  return `round:${chatId}`;
}

function storePauseCard(
  engine: Pick<RoundsEngine, 'store' | 'emit'>,
  chatId: string,
  cycleId: string,
  { reason, text }: Pause,
): Message {
  const { store } = engine;
  resolvePauseCards(engine, chatId, 'continued');
  const { posts = 0, costEur = 0 } = store.cycle(cycleId) ?? {};
  const { id } = store.addMessage({
    chatId,
    author: 'system',
    card: {
      type: 'group-paused',
      cycleId,
      reason,
      agentId: null,
      text,
      posts,
      costEur,
      status: 'open',
    },
  });
  store.setMessageGroup(id, { cycleId });
  const message = store.message(id);
  if (!message) throw new Error('The new message is missing');
  return message;
}

/** Closes the open pause card of a round, which has at most one. */
export function resolvePauseCards(
  engine: Pick<RoundsEngine, 'store' | 'emit'>,
  chatId: string,
  status: Exclude<CardOf<'group-paused'>['status'], 'open'>,
): void {
  const { store } = engine;
  for (const { id, card } of store.openGroupPauseCards(chatId)) {
    if (card?.type !== 'group-paused') continue;
    const message = store.updateMessage(id, { card: { ...card, status } });
    if (message) store.afterCommit(() => engine.emit({ type: 'message.updated', message }));
  }
}

const RESTARTED: Pause = {
  reason: 'restart',
  text: 'norvd wurde neu gestartet, während die Arbeitsrunde lief.',
};

/**
 * Settles the passes that the last process left running: a conversation rests, and a work round pauses with a card.
 * Called at start-up, when no client is connected, so nothing is announced.
 */
export function settleInterrupted({ store, groups }: Pick<RoundsEngine, 'store' | 'groups'>): void {
  store.transaction(() => {
    for (const { id, chatId } of store.resetRunningCycles()) {
      const isLast = store.lastCycle(chatId)?.id === id;
      if (!isLast || store.chatDeleted(chatId) || !groups.workMode(chatId)) continue;
      pauseAfterRestart(store, chatId, id);
    }
  });
}

/** Asks the people of a work round whether it goes on. Call only at start-up, because it announces nothing. */
export function pauseAfterRestart(store: RoundsEngine['store'], chatId: string, cycleId: string): void {
  store.updateCycle(cycleId, { status: 'paused' });
  storePauseCard({ store, emit: () => {} }, chatId, cycleId, RESTARTED);
}
