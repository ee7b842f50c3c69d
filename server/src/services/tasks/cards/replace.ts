/**
 * Handles a person's message that was written instead of deciding on a card. The open cards are closed and nothing is
 * approved. The agent receives the message exactly once: as the result of one waiting call, or in the prompt of one new
 * run.
 */

import { listOf } from '@norv/shared/json';
import { INSTEAD_OF, type InsteadCard, replaceableType } from '@norv/shared/messages/replaceable-cards';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isUnfinished } from '@norv/shared/tasks';
import { truncate } from '@norv/shared/text';
import { now } from '#db/store/core.ts';
import type { Engine } from '#engine/index.ts';
import type { SendOptions } from '#engine/types.ts';
import { sections } from '#prompts/text.ts';
import { changeCard } from '#services/announce.ts';
import { addPendingStep, addStep, masked } from '../status.ts';
import { SOURCE_NAME } from '../supplements/texts.ts';
import type { InsteadFrom } from '../types.ts';
import { cardSubject, INSTEAD_MAX, insteadPrompt } from './texts.ts';

type ReplaceEngine = Pick<Engine, 'store' | 'emit' | 'tasks' | 'updateAgentStatus'>;

export type ReleaseOptions = Pick<SendOptions, 'cardsSince' | 'deciding'>;

export interface ReplaceOptions extends Pick<SendOptions, 'deciding'> {
  /** Only cards from before this time are replaced. */
  before?: Timestamp;
}

export type InsteadMessage = Message & { card: InsteadCard };

/** Returns the open cards that a message of the task's requester would replace now, newest first. */
export function replaceableCards(
  { store, tasks }: Pick<Engine, 'store' | 'tasks'>,
  task: Task,
): InsteadMessage[] {
  if (!isUnfinished(task)) return [];
  const open = store.openCardsForTask(task.id).filter(hasInsteadCard);
  const isWorking = task.status === 'new' || task.status === 'running';
  if (!isWorking) return open;
  return tasks.liveRun(task.id) && open.some(({ id }) => tasks.cards.isAwaited(id)) ? open : [];
}

export function waitingOn(
  engine: Pick<Engine, 'store' | 'tasks'>,
  taskId: string,
): { kind: string; text: string } | null {
  const task = engine.store.task(taskId);
  const card = task && replaceableCards(engine, task)[0]?.card;
  return card ? { kind: INSTEAD_OF[card.type], text: truncate(cardSubject(card), INSTEAD_MAX) } : null;
}

export function replaceOpenCards(
  engine: ReplaceEngine,
  taskId: string,
  text: string,
  from: InsteadFrom,
  { before, deciding }: ReplaceOptions = {},
): boolean {
  const { store, tasks } = engine;
  const task = store.task(taskId);
  if (!task) return false;
  const open = replaceableCards(engine, task).filter(
    ({ created }) => before === undefined || created < before,
  );
  const messages = withoutOthers(engine, open, deciding);
  if (!messages.length) return false;

  const cards = messages.map(({ card }) => card);
  const told = sections(text, from.agentNote);
  const step = { tool: 'instead', text: insteadStep(cards, excerpt(engine, taskId, text), from) };
  // The active run can receive the message only if one of its calls waits for a card. It may be waiting for the screen.
  const receivingRun = messages.some(({ id }) => tasks.cards.isAwaited(id)) ? tasks.liveRun(taskId) : null;

  store.transaction(() => {
    for (const message of messages) closeInstead(engine, message, text, from);
    if (receivingRun) addStep(engine, receivingRun.context, step.tool, 'internal', step.text, 'auto');
    else addPendingStep(engine, taskId, step);
    if ((receivingRun || !tasks.state.active.has(taskId)) && !tasks.hasOpenCards(taskId)) {
      tasks.setStatus(taskId, 'running', { step: 'macht mit deiner Nachricht weiter' });
    }
    store.afterCommit(() => {
      const resolvers = messages.flatMap(({ id }) => tasks.cards.take(id));
      if (receivingRun) resolvers.shift()?.({ kind: 'instead', text: told });
      for (const resolve of resolvers)
        resolve({ kind: 'instead', text: told, elsewhere: receivingRun ? 'other' : 'next' });
      if (task.agentId) engine.updateAgentStatus(task.agentId);
    });
    if (!receivingRun) {
      tasks.start(taskId, insteadPrompt(cards, told), { from: 'requester', card: messages[0]?.id });
    }
  });
  return true;
}

export function releaseChatCards(
  engine: ReplaceEngine,
  chatId: string,
  text: string,
  from: InsteadFrom,
  { cardsSince = '', deciding }: ReleaseOptions = {},
): number {
  const { store, tasks } = engine;
  const waiting = awaitedInChat(engine, chatId).filter(({ created }) => created >= cardsSince);
  const messages = withoutOthers(engine, waiting, deciding);
  if (!messages.length) return 0;
  store.transaction(() => {
    for (const message of messages) {
      closeInstead(engine, message, text, from);
      // The message itself starts the chat's next turn, so the ended calls only refer to it.
      store.afterCommit(() => tasks.cards.resolve(message.id, { kind: 'instead', text, elsewhere: 'next' }));
    }
  });
  return messages.length;
}

export function replaceChatCard(
  engine: Pick<Engine, 'store' | 'emit'>,
  messageId: string,
  text: string,
  from: InsteadFrom,
): void {
  const message = engine.store.message(messageId);
  if (message && hasInsteadCard(message) && isOpenChatCard(message.card)) {
    closeInstead(engine, message, text, from);
  }
}

export function endChatWaits(engine: Pick<Engine, 'store' | 'tasks'>, chatId: string): void {
  for (const { id } of awaitedInChat(engine, chatId)) engine.tasks.cards.resolve(id, { kind: 'timeout' });
}

/** The open cards on which a turn of this chat waits. */
function awaitedInChat({ store, tasks }: Pick<Engine, 'store' | 'tasks'>, chatId: string): InsteadMessage[] {
  return tasks.cards
    .awaited()
    .flatMap((messageId) => store.message(messageId) ?? [])
    .filter(hasInsteadCard)
    .filter((message) => message.chatId === chatId && isOpenChatCard(message.card));
}

/**
 * Returns the cards that the person's message is meant to replace. The others stay open: their decisions are on their
 * way, or the message waited for a connection and was written before they existed. Their calls stop waiting: the agent
 * reads the message first, and then learns of the decision as of any late one.
 */
function withoutOthers(
  { store, tasks }: Pick<Engine, 'store' | 'tasks'>,
  messages: readonly InsteadMessage[],
  deciding: unknown,
): InsteadMessage[] {
  const staysOpen = ({ id, created }: Message) =>
    listOf(deciding).includes(id) || store.isOvertaken(id, created);
  const others = new Set(messages.filter(staysOpen));
  for (const { id } of others) tasks.cards.resolve(id, { kind: 'timeout' });
  return messages.filter((message) => !others.has(message));
}

/**
 * Shortens a person's words for a step. Mask them before cutting, because the store cannot recognise a part of a
 * secret.
 */
export function excerpt(engine: Pick<Engine, 'store'>, taskId: string, text: string): string {
  return truncate(masked(engine, taskId, text), INSTEAD_MAX);
}

function insteadStep(cards: readonly InsteadCard[], short: string, { source }: InsteadFrom): string {
  const kinds = [...new Set(cards.map(({ type }) => INSTEAD_OF[type]))].join(', ');
  return source === 'task'
    ? `Neue Anweisung statt ${kinds}: „${short}“`
    : `Neue Anweisung aus dem ${SOURCE_NAME[source]}: „${short}“ (statt ${kinds})`;
}

/**
 * Closes a card that a message replaces. An approval counts as rejected and a question as answered. A takeover card is
 * closed without changing who controls the screen.
 */
function closeInstead(
  engine: Pick<Engine, 'store' | 'emit'>,
  message: InsteadMessage,
  text: string,
  { user, source, messageId, runId }: InsteadFrom,
): Message {
  const { store } = engine;
  const { card, chatId } = message;
  const instead = truncate(store.mask(text, store.maskUser({ taskId: card.taskId, chatId })), INSTEAD_MAX);
  const note = `Stattdessen: ${instead}`;
  const data = { via: 'message', user, source, ...(messageId && { messageId }), ...(runId && { runId }) };
  switch (card.type) {
    case 'approval':
      store.decideApproval(card.approvalId, 'rejected', { rationale: note, decidedBy: user });
      store.audit(user, 'approval.rejected', card.approvalId, { ...data, tool: card.tool });
      return changeCard(engine, message.id, {
        ...card,
        status: 'rejected',
        rationale: note,
        instead,
        decidedBy: { kind: 'human', userId: user },
      });
    case 'question':
      store.audit('human', 'question.answered', message.id, { ...data, response: text });
      return changeCard(engine, message.id, {
        ...card,
        status: 'answered',
        answer: text,
        answered: now(),
        instead,
      });
    case 'takeover':
      store.audit('human', 'takeover.instead', message.id, data);
      return changeCard(engine, message.id, { ...card, status: 'done', instead });
    case 'app-request':
      store.audit('human', 'app.request.instead', message.id, { ...data, service: card.service });
      return changeCard(engine, message.id, { ...card, status: 'rejected', hint: note, instead });
  }
}

function hasInsteadCard(message: Message): message is InsteadMessage {
  return replaceableType(message.card);
}

function isOpenChatCard({ type, taskId, status }: InsteadCard): boolean {
  return (type === 'approval' || type === 'takeover') && taskId === null && status === 'open';
}
