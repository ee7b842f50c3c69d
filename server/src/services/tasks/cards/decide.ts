/**
 * Closes cards after an answer, a decided app request, a seen result or expiry. Approvals are decided in `approval.ts`.
 */

import { replaceableType } from '@norv/shared/messages/replaceable-cards';
import type { Message } from '@norv/shared/records/message';
import { isUnfinished } from '@norv/shared/tasks';
import { HttpError } from '#base/http-error.ts';
import { now } from '#db/store/core.ts';
import type { Engine } from '#engine/index.ts';
import { changeCard } from '#services/announce.ts';
import { screenReturnedPrompt, takeoverCards } from '#services/computers/browser-tools/obstacle.ts';
import { addWaitingPrompt, isMarkedStopped, NOT_REJECTED } from '../prompts.ts';
import { masked } from '../status.ts';
import type { Verdict } from '../types.ts';
import { answerHeading, GO_ON } from './texts.ts';

type CardEngine = Pick<Engine, 'store' | 'emit' | 'tasks'>;

export function answerQuestion(engine: CardEngine, messageId: string, answer: string): Message {
  const { store } = engine;
  const message = store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'question') throw new HttpError(404, 'Keine Rückfrage gefunden');
  if (card.status === 'expired') throw new HttpError(409, 'Rückfrage ist verfallen');
  if (card.status !== 'open') throw new HttpError(409, 'Rückfrage wurde schon beantwortet');
  const text = answer.trim();
  if (!text) throw new HttpError(400, 'Leere Antwort');

  return store.transaction(() => {
    const answered = changeCard(engine, message.id, {
      ...card,
      status: 'answered',
      answer: text,
      answered: now(),
    });
    const response = card.taskId ? masked(engine, card.taskId, text) : text;
    store.audit('human', 'question.answered', messageId, { response });
    deliver(engine, messageId, { kind: 'answer', text }, card.taskId, `${answerHeading(card)} ${text}`);
    return answered;
  });
}

export function resultReturned(engine: CardEngine, taskId: string): void {
  for (const { id, card } of engine.store.messagesForTask(taskId)) {
    if (card?.type !== 'result' || card.taskId !== taskId || card.returned) continue;
    changeCard(engine, id, { ...card, status: 'seen', returned: true });
  }
}

export function taskResultSeen(engine: CardEngine, messageId: string): Message {
  const message = engine.store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'result') throw new HttpError(404, 'Kein Ergebnis gefunden');
  return changeCard(engine, message.id, { ...card, status: 'seen' });
}

export function cardDecided(
  engine: CardEngine,
  messageId: string,
  taskId: string | null,
  { ok, text }: { ok: boolean; text: string },
): boolean {
  const task = taskId === null ? null : engine.store.task(taskId);
  return deliver(
    engine,
    messageId,
    ok ? { kind: 'answer', text } : { kind: 'rejected', rationale: text, byCeo: false },
    task && isUnfinished(task) ? task.id : null,
    ok ? text + GO_ON : text,
  );
}

export function expired(engine: CardEngine, messageId: string): void {
  const { store, tasks } = engine;
  const message = store.message(messageId);
  const card = message?.card;
  if (!message || !replaceableType(card) || card.status !== 'open') return;
  store.transaction(() => {
    if (card.type === 'approval') store.decideApproval(card.approvalId, 'expired');
    changeCard(engine, message.id, { ...card, status: 'expired' });
    const verdict: Verdict = { kind: 'rejected', rationale: 'Auftrag wurde abgebrochen.', byCeo: false };
    store.afterCommit(() => tasks.cards.resolve(messageId, verdict));
  });
}

/**
 * Closes the cards that asked for a computer's screen, after the person has handed it back. A task with several such
 * cards gets at most one new run.
 */
export function screenReturned(
  engine: CardEngine & Pick<Engine, 'chatRun' | 'workKey'>,
  key: string,
  note: string,
): void {
  const continued = new Set<string>();
  for (const { id, card } of takeoverCards(engine, key)) {
    const { taskId } = card;
    const closed = changeCard(engine, id, { ...card, status: 'done', ...(note && { note }) });
    const prompt = screenReturnedPrompt(note);
    const isAwaited = deliver(engine, id, { kind: 'answer', text: note }, null, prompt);
    if (taskId !== null) {
      if (!isAwaited && !continued.has(taskId)) startUnlessStopped(engine, taskId, prompt, id);
      continued.add(taskId);
    } else if (!isAwaited) engine.chatRun.takeoverReturned(closed, note);
  }
}

/**
 * Delivers a verdict to the waiting calls, or else starts a run of the task with the prompt, unless the task's working
 * run reads it before. Returns false if there is neither a call nor a task. Call last in the decision's transaction, so
 * that decision and prompt are stored together.
 */
export function deliver(
  { store, tasks }: Pick<Engine, 'store' | 'tasks'>,
  messageId: string,
  verdict: Verdict,
  taskId: string | null,
  prompt: string,
): boolean {
  if (tasks.cards.isAwaited(messageId)) {
    store.afterCommit(() => tasks.cards.resolve(messageId, verdict));
    return true;
  }
  if (taskId === null) return false;
  // The decision continues a stopped task, whose other calls were cut off.
  if (isStopped(store, taskId)) addWaitingPrompt(store, taskId, { from: 'norv', text: NOT_REJECTED });
  tasks.start(taskId, prompt, { card: messageId });
  return true;
}

/**
 * Starts a run of the task with the prompt about the card. A stopped task stays so: its agent reads the prompt when a
 * person continues it.
 */
export function startUnlessStopped(
  { store, tasks }: Pick<Engine, 'store' | 'tasks'>,
  taskId: string,
  text: string,
  messageId: string,
): void {
  if (isStopped(store, taskId)) addWaitingPrompt(store, taskId, { from: 'norv', text, card: messageId });
  else tasks.start(taskId, text, { card: messageId });
}

function isStopped(store: Engine['store'], taskId: string): boolean {
  return store.task(taskId)?.status === 'paused' || isMarkedStopped(store, taskId);
}
