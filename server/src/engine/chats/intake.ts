/**
 * Chats: receiving messages (this file), the turn queue, handing work to other agents, and creating, naming and
 * deleting chats.
 *
 * A message is validated, stored, emitted and then queued for a turn; in a round, the rounds service takes it
 * instead. A refused message changes nothing, and a chat runs only one turn at a time.
 */

import { OWNER_ID } from '@norv/shared/people';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { tx } from '#db/tx.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { oneLineShort } from '#services/text.ts';
import type { Engine } from '../index.ts';
import type { SendOptions } from '../types.ts';

const STOP = /^\/stopp?\b/i;

/** Stores and shows the message at once, whatever the chat is doing; its turn waits in the queue. */
export function sendMessage(
  engine: Engine,
  chatId: string,
  written: string,
  attachmentIds: unknown,
  options: SendOptions,
): Message {
  const { store, attachments, groups, tasks } = engine;
  const chat = reachableChat(engine, chatId);
  const text = written.trim();
  const files = attachments.check(chatId, attachmentIds);
  if (!text && !files.length) throw new HttpError(400, 'Leere Nachricht');
  const round = store.isRound(chatId);
  if (!files.length && STOP.test(text) && !(round && !store.groupMembers(chatId).length)) {
    return stopped(engine, chatId, round);
  }
  const threadId = round ? groups.threadFor(chatId, options.threadId) : null;

  // Nothing refuses the message any more: only now may it change its chat.
  const message = tx(store.db, () => {
    if (text && !isReception(chat)) store.setTopic(chatId, oneLineShort(text));
    if (isCeoConversation(chat) && chat.archived) store.updateNorvChat(chatId, { archived: false });
    const { id } = store.addMessage({
      chatId,
      author: 'human',
      text: round ? groups.normalize(chatId, text) : text,
      threadId,
      userId: options.userId,
    });
    if (options.byNorvd) tasks.markWrittenByNorvd(id);
    attachments.bind(files, id);
    if (chat.agentId) store.writeHeartbeat(`unanswered:${chat.agentId}`, '0');
    return store.message(id);
  });
  if (!message) throw new Error('The new message is missing');
  engine.emitMessage(message, true);

  // The message stands: a failure from here on would only have the person send it once more.
  attempt('Lernschleife', () => engine.learning.humanMessage(chatId, message));
  if (text && !store.topicAi(chatId) && ((chat.projectId && !round) || isCeoConversation(chat))) {
    engine.determineTopic(chatId).catch((error) => console.error('[norvd] Chat-Thema', error));
  }
  if (round) {
    attempt('Runde', () => groups.humanMessage(chat, message));
    return message;
  }
  if (!options.byNorvd) {
    // A turn that waits for a decision holds the queue: the person's words end the wait.
    const user = options.userId ?? store.chatOwner(chatId) ?? OWNER_ID;
    const words = Attachments.shortText(message);
    attempt('Wartende Karten', () => {
      tasks.releaseChatCards(chatId, words, { user, source: 'chat', messageId: message.id });
    });
  }
  queueTurn(engine, chat, text, message, options.artifactId);
  return message;
}

function reachableChat({ store }: Engine, chatId: string): Chat {
  const chat = store.chat(chatId);
  if (!chat) throw new HttpError(404, 'Chat nicht gefunden');
  if (chat.agentId && store.archived(chat.agentId)) throw new HttpError(410, 'Dieser Agent wurde gelöscht.');
  if (store.chatDeleted(chatId)) throw new HttpError(410, 'Dieser Chat wurde gelöscht.');
  return chat;
}

/** A main chat from before there was a CEO, or after the CEO was archived. */
function isReception(chat: Chat): boolean {
  return chat.type === 'norv' && !chat.agentId;
}

function isCeoConversation(chat: Chat): boolean {
  return chat.type === 'norv' && Boolean(chat.agentId);
}

/** The command itself is not stored; only the line that answers it. */
function stopped(engine: Engine, chatId: string, round: boolean): Message {
  const text = round ? stopRound(engine, chatId) : stopChat(engine, chatId);
  const line = engine.store.addMessage({ chatId, author: 'system', text });
  engine.emitMessage(line, true);
  return line;
}

function stopRound({ groups }: Engine, chatId: string): string {
  return groups.stop(chatId) ? 'Runde gestoppt.' : 'In der Runde läuft gerade nichts.';
}

function stopChat(engine: Engine, chatId: string): string {
  const turn = engine.stop(chatId);
  const runs = engine.tasks.stopChat(chatId);
  return turn || runs ? 'Gestoppt.' : 'Es läuft gerade nichts.';
}

function queueTurn(
  engine: Engine,
  chat: Chat,
  text: string,
  { id: messageId, attachments = [] }: Message,
  artifactId?: string,
): void {
  const queuedAt = engine.now().getTime();
  engine.enqueue(chat.id, () => {
    if (!isReception(chat)) {
      return engine.runAgent(chat, text, { attachments, artifactId, queuedAt, messageId });
    }
    const files = attachments.length ? attachments : engine.recentNorvFiles(chat.id, messageId);
    return engine.runConcierge(chat, text, { attachments: files, messageId });
  });
}
