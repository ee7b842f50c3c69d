/** Ends the running state of a pass: it rests, waits for a person, or pauses with a card on which people decide. */

import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { GroupPauseReason } from '@norv/shared/records/round';
import type { GroupCycle } from '#db/store/cycles.ts';
import { tellPeople } from '../../announce.ts';
import { emitChat, storeNote } from '../announce.ts';
import { summarizeRoundSoon } from '../running-summary.ts';
import type { RoundsEngine } from '../types.ts';
import type { KeptPlan, Live, Turn } from './state.ts';
import { planFirst, requestedTurns } from './turns.ts';

/** The largest number of characters of an agent's error that a note or card quotes. */
export const ERROR_MAX = 160;

/** The reason for a pause, and the text of its card. */
export interface Pause {
  reason: GroupPauseReason;
  text: string;
}

/**
 * Ends the running state of a pass. `note` is written into the chat and stored as the end reason; `pause` becomes a
 * card. With `waitsForTasks`, the pass goes on once a task has ended, or once the model can be reached again.
 * Everything is stored first and in one transaction, so the call can be repeated after a failure.
 */
export function rest(
  engine: RoundsEngine,
  chatId: string,
  live: Live,
  status: Exclude<GroupCycle['status'], 'running'>,
  note: string | null = null,
  pause: Pause | null = null,
  waitsForTasks = false,
): void {
  const { store, groups } = engine;
  const { passes } = groups;
  const { cycleId } = live;
  const messages = store.transaction(() => {
    const costEur = cycleCost(engine, cycleId);
    store.updateCycle(cycleId, { status, costEur, endReason: note, waitsForTasks });
    store.noteWish(chatId);
    return [
      ...(note ? [storeNote(engine, chatId, { kind: 'rest', text: note, cycleId })] : []),
      ...(pause ? [storePauseCard(engine, chatId, cycleId, pause)] : []),
    ];
  });
  // Give up the reservation in the shared budget, which would hold up other external runs.
  if (live.external) engine.externalBudget.forget(budgetKey(chatId));
  if (passes.live.get(chatId) === live) passes.live.delete(chatId);
  if (status === 'idle' || status === 'stopped') passes.kept.delete(chatId);
  else passes.kept.set(chatId, keptPlan(engine, live, status));
  if (status !== 'paused') passes.dropWakes(chatId);
  for (const message of messages) engine.emitMessage(message, false);
  emitChat(engine, chatId);
  summarizeRoundSoon(engine, chatId);
}

/** Ends a pass whose work round its lead has closed. */
export function restClosed(engine: RoundsEngine, chatId: string, live: Live): void {
  rest(engine, chatId, live, 'idle', 'Arbeitsrunde abgeschlossen — die Runde ruht.');
}

/** Pauses a pass with a card. `turn` is the turn that could not begin; it comes first when the pass continues. */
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
 * The turns to keep. A paused pass keeps its whole plan. If the round waits for an answer, only agents whom somebody
 * asked keep their turn, because the answer starts a new pass.
 */
function keptPlan(engine: RoundsEngine, live: Live, status: 'paused' | 'waiting'): KeptPlan {
  const { cycleId, queue, moved, undecided, flags } = live;
  if (status === 'paused') return { cycleId, queue, moved, undecided, flags };
  return { cycleId, queue: requestedTurns(engine, live), moved: [], undecided: null, flags };
}

/** The cost of a pass in euros, including its tasks and the moderator. */
export function cycleCost({ store }: Pick<RoundsEngine, 'store'>, cycleId: string): number {
  return store.costsForRuns(store.cycleRunIds(cycleId));
}

/** The key under which a round reserves its share of the budget for external runs. */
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

/** Closes the open pause card of a round, if there is one. */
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

/** How many messages are searched for the last one with words. */
export const LAST_WORD_WINDOW = 20;

const RESTARTED: Pause = {
  reason: 'restart',
  text: 'norvd wurde neu gestartet, während die Arbeitsrunde lief.',
};

const NOBODY_ANSWERED =
  'norvd wurde neu gestartet, bevor jemand geantwortet hat. Schreib weiter, dann lesen alle auch deine letzte Nachricht.';

/** The keys of people's messages whose pass is not stored yet. The message's id follows, and the value is its round. */
const UNTAKEN = 'round:untaken:';

/**
 * Marks a person's message until its pass is stored. Call in the transaction that stores the message, so that people
 * are told after a kill in between: the page has its answer then, and does not send the message again.
 */
export function markUntaken({ store }: Pick<RoundsEngine, 'store'>, chatId: string, messageId: string): void {
  if (store.groupMembers(chatId).length > 0) store.writeSetting(UNTAKEN + messageId, chatId);
}

/** Call in the transaction that stores the message's pass. */
export function unmarkUntaken({ store }: Pick<RoundsEngine, 'store'>, messageId: string): void {
  store.deleteSetting(UNTAKEN + messageId);
}

/**
 * Ends the passes that were running when the daemon last stopped: a conversation rests, and a work round pauses with
 * a card. People are told if nobody has answered the message that started the pass, or if its pass had not begun. Call
 * at start-up. Returns the plans with which conversations have to continue, by chat: a person has mentioned these
 * agents, and they have not begun.
 */
export function settleInterrupted(engine: RoundsEngine): Map<string, KeptPlan> {
  const { store, groups } = engine;
  const requested = requestedPlans(engine);
  const unfinished = new Map<string, KeptPlan>();
  store.transaction(() => {
    for (const key of store.heartbeatKeys(UNTAKEN)) {
      const chatId = store.readSetting(key)?.value ?? '';
      store.deleteSetting(key);
      const [lastSaid] = store.chatDeleted(chatId) ? [] : store.lastSaid(chatId, 1, LAST_WORD_WINDOW, null);
      if (lastSaid?.id === key.slice(UNTAKEN.length)) tellPeople(engine, chatId, NOBODY_ANSWERED);
    }
    for (const { id, chatId, startMessage } of store.resetRunningCycles()) {
      const isLast = store.lastCycle(chatId)?.id === id;
      if (!isLast || store.chatDeleted(chatId)) continue;
      const [lastSaid] = store.lastSaid(chatId, 1, LAST_WORD_WINDOW, null);
      const plan = requested.get(chatId);
      if (groups.workMode(chatId)) pauseAfterRestart(engine, chatId, id);
      else if (plan?.cycleId === id) unfinished.set(chatId, plan);
      else if (lastSaid?.author === 'human' && lastSaid.id === startMessage)
        tellPeople(engine, chatId, NOBODY_ANSWERED);
    }
  });
  for (const [chatId, plan] of requested) {
    if (!unfinished.has(chatId)) groups.passes.kept.set(chatId, plan);
  }
  return unfinished;
}

/** The turns of agents whom a person has mentioned and who had not begun when the daemon stopped, by chat. */
function requestedPlans(engine: RoundsEngine): Map<string, KeptPlan> {
  const { store } = engine;
  const plans = new Map<string, KeptPlan>();
  for (const { cycleId, chatId, messageId, begun } of store.openRequests()) {
    const message = store.chatDeleted(chatId) ? null : store.message(messageId);
    if (!message) continue;
    const flags = { requestedBy: message.userId };
    const asked = requestedTurns(engine, { queue: [], moved: [], undecided: messageId, flags });
    const unbegun = asked.filter(({ agentId }) => !begun.includes(agentId));
    const queue = planFirst(unbegun, plans.get(chatId)?.queue ?? []);
    const undecided = asked.length === 0 && begun.length === 0 ? messageId : null;
    if (queue.length > 0) plans.set(chatId, { cycleId, queue, moved: [], undecided, flags });
  }
  return plans;
}

/** Pauses a work round with a card that asks whether to continue. Call in a transaction. */
export function pauseAfterRestart(engine: RoundsEngine, chatId: string, cycleId: string): void {
  const { store } = engine;
  store.updateCycle(cycleId, { status: 'paused' });
  const card = storePauseCard(engine, chatId, cycleId, RESTARTED);
  store.afterCommit(() => engine.emitMessage(card, false));
}
