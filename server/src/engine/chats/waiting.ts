/**
 * Messages that wait for their agent.
 *
 * Each message gets an entry in the transaction that stores it. The entry goes when the agent begins to answer, which
 * means its first word or tool call, or when the chat says why there is no answer. After a start of the daemon, the
 * remaining entries are queued again in their order, so no message is forgotten and none is answered twice.
 *
 * An entry outlives a deleted chat, so it never holds the person's words.
 */

import { fields, parseJson, textOf, textsOf } from '@norv/shared/json';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { oneLineShort } from '#services/text.ts';
import type { Engine } from '../index.ts';
import { recentNorvFiles } from '../reception/recent-files.ts';
import { agentPrompt, type HandOffNote, receptionPrompt } from './hand-off-prompt.ts';

/** The prefix of the key of a waiting message's entry. The message's id follows. */
const WAITING_KEY = 'chat:order:';
/** People expect no answer to older messages after a start. */
const MAX_AGE_MS = 2 * 60 * 60_000;
/** A message that brings the daemon down would do so at every start, so it is taken up only twice. */
const MAX_STARTS = 3;

/** How to answer a waiting message. */
export interface WaitingOrder {
  /** The live artifact that the message is about. */
  artifactId?: string | undefined;
  /** Set if a colleague or the reception handed the request over. */
  handOff?: HandOffNote | undefined;
  /** The agents that had the request before. */
  chain?: string[] | undefined;
}

interface StoredOrder extends WaitingOrder {
  /** How many turns have started for the message. */
  starts?: number;
  /** The empty answer of the latest of these turns. */
  responseId?: string | undefined;
}

/** Stores that the message waits for an answer. Call in the transaction that stores it, and then `queueWaiting`. */
export function addWaiting({ store }: Pick<Engine, 'store'>, messageId: string, order: StoredOrder): void {
  store.writeSetting(WAITING_KEY + messageId, JSON.stringify(order));
}

/** Queues the turn that answers a waiting message. Call after the commit of its transaction. */
export function queueWaiting(engine: Engine, chat: Chat, message: Message, order: StoredOrder): void {
  const queuedAt = engine.now().getTime();
  engine.enqueue(chat.id, async () => {
    try {
      await answer(engine, chat, message, order, queuedAt);
    } finally {
      skipDuringOutage(() => endWaiting(engine, message.id));
    }
  });
}

function answer(
  engine: Engine,
  chat: Chat,
  { id: messageId, text, attachments = [] }: Message,
  { starts = 0, responseId, ...order }: StoredOrder,
  queuedAt: number,
): Promise<unknown> {
  const { artifactId, handOff, chain } = order;
  /** A turn that a restart cuts off before its first word is repeated in the same answer. */
  const onAnswerOpened = (id: string) =>
    addWaiting(engine, messageId, { ...order, starts: starts + 1, responseId: id });
  if (chat.type === 'norv' && !chat.agentId) {
    const files =
      attachments.length > 0 || handOff ? attachments : recentNorvFiles(engine, chat.id, messageId);
    const request = handOff ? receptionPrompt(handOff, text) : text;
    const origin = handOff ? { forwarded: true } : { messageId };
    return engine.runConcierge(chat, request, { ...origin, attachments: files, responseId, onAnswerOpened });
  }
  return engine.runAgent(chat, handOff ? agentPrompt(handOff, text) : text, {
    attachments,
    artifactId,
    ...(chain && { chain }),
    queuedAt,
    messageId,
    ...(responseId && { retry: { count: 0, responseId } }),
    onAnswerOpened,
  });
}

/** Removes the message's entry: its agent has begun to answer, or the chat says why there is no answer. */
export function endWaiting({ store }: Pick<Engine, 'store'>, messageId: string): void {
  if (store.readSetting(WAITING_KEY + messageId)) store.deleteSetting(WAITING_KEY + messageId);
}

/** The beginning of the chat's next waiting message, after the one whose turn is running. Null if none waits. */
export function nextWaitingText(engine: Engine, chatId: string): string | null {
  const { store, starting } = engine;
  const running = starting.get(chatId)?.messageId;
  const next = store
    .messagesWithEntry(WAITING_KEY)
    .find((waiting) => waiting.chatId === chatId && waiting.messageId !== running);
  const message = next && store.message(next.messageId);
  return message
    ? oneLineShort(store.mask(Attachments.shortText(message), engine.maskUserFor(chatId)))
    : null;
}

/** Queues the messages that waited when the daemon was stopped. Tells people about those that are too old. */
export function resumeWaiting(engine: Engine): void {
  const { store, now } = engine;
  const waiting = store.messagesWithEntry(WAITING_KEY);
  for (const chatId of new Set(waiting.map((entry) => entry.chatId))) {
    const entries = waiting.filter((entry) => entry.chatId === chatId);
    attempt('Wartende Nachrichten', () => {
      const chat = store.chatDeleted(chatId) ? null : store.chat(chatId);
      const messages = entries.flatMap(({ messageId, value }) => {
        const message = chat && store.message(messageId);
        return message ? [{ message, order: readOrder(value) }] : [];
      });
      const oldest = now().getTime() - MAX_AGE_MS;
      const isDue = ({ message, order }: (typeof messages)[number]) =>
        Date.parse(message.created) >= oldest && (order.starts ?? 0) < MAX_STARTS;
      const due = messages.filter(isDue);
      const note = store.transaction(() => {
        const dueIds = new Set(due.map(({ message }) => message.id));
        for (const { messageId } of entries) {
          if (!dueIds.has(messageId)) store.deleteSetting(WAITING_KEY + messageId);
        }
        const count = messages.length - due.length;
        if (count === 0) return null;
        const text = unansweredText(count, due.length > 0);
        return store.addMessage({ chatId, author: 'system', text });
      });
      if (note) engine.emitMessage(note, true);
      if (chat) for (const { message, order } of due) queueWaiting(engine, chat, message, order);
    });
  }
}

function unansweredText(count: number, othersFollow: boolean): string {
  const which = othersFollow ? 'frühere' : 'letzte';
  return count === 1
    ? `Auf deine ${which} Nachricht kam keine Antwort, weil norvd nicht lief. Gilt sie noch, schreib sie noch einmal.`
    : `Auf deine ${which}n ${count} Nachrichten kam keine Antwort, weil norvd nicht lief. Gilt etwas davon noch, schreib es noch einmal.`;
}

function readOrder(value: string | null): StoredOrder {
  const { artifactId, handOff, chain, starts, responseId } = fields(parseJson(value));
  const note = fields(handOff);
  return {
    artifactId: textOf(artifactId) || undefined,
    ...(handOff !== undefined && {
      handOff: {
        from: textOf(note.from),
        reason: textOf(note.reason),
        context: textOf(note.context),
        call: note.call === true,
        written: textOf(note.written) || undefined,
      },
    }),
    ...(chain !== undefined && { chain: textsOf(chain) }),
    starts: typeof starts === 'number' ? starts : 0,
    responseId: textOf(responseId) || undefined,
  };
}
