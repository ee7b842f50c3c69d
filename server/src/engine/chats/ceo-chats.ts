/** A person's conversations with the CEO. Each person always has at least one that is not archived. */

import type { Chat } from '@norv/shared/records/chat';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { singleLine } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { ensureCeo } from '#services/ceo/index.ts';
import { limitedTitle } from '#services/text.ts';
import type { Engine } from '../index.ts';

const TOPIC_MAX = 80;

/** Opens a new conversation with the CEO, or returns an existing one that is still empty. */
export function newCeoChat(engine: Engine, userId: string): Chat {
  const { store } = engine;
  ensureCeo(engine);
  if (store.archived(CEO_ID)) {
    throw new HttpError(409, 'Der CEO ist archiviert — der Norvd-Chat läuft über den Empfang.');
  }
  const { chat, created } = store.newNorvChat(CEO_ID, userId);
  if (created) {
    store.audit('human', 'ceo.chat', chat.id, {});
    engine.emit({ type: 'chat.updated', chat });
  }
  return chat;
}

/** Renames, pins or archives a conversation with the CEO. Ignores unknown fields and values of the wrong type. */
export function updateCeoChat(
  engine: Pick<Engine, 'store' | 'emit'>,
  chatId: string,
  change: Record<string, unknown>,
): Chat {
  const { store } = engine;
  const before = conversation(engine, chatId);
  const patch = readChange(store, chatId, change);
  if (patch.archived && before.purpose === 'weekly') {
    throw new HttpError(
      400,
      'Den Wochencheck kann man lösen, aber nicht archivieren — abschalten geht über den Herzschlag im Profil.',
    );
  }
  store.updateNorvChat(chatId, patch);
  store.audit('human', 'ceo.chat.updated', chatId, patch);
  const chat = conversation(engine, chatId);
  engine.emit({ type: 'chat.updated', chat });
  if (patch.archived) replaceLast(engine, chat);
  return chat;
}

type Conversation = Chat & { agentId: string };

function conversation({ store }: Pick<Engine, 'store'>, chatId: string): Conversation {
  const chat = store.chat(chatId);
  if (chat?.type !== 'norv' || !chat.agentId || store.chatDeleted(chatId)) {
    throw new HttpError(404, 'Gespräch nicht gefunden');
  }
  return { ...chat, agentId: chat.agentId };
}

function readChange(
  store: Engine['store'],
  chatId: string,
  { topic, pinned, archived }: Record<string, unknown>,
) {
  return {
    ...(typeof topic === 'string' && { topic: readTopic(store, chatId, topic) }),
    ...(typeof pinned === 'boolean' && { pinned }),
    ...(typeof archived === 'boolean' && { archived }),
  };
}

function readTopic(store: Engine['store'], chatId: string, typed: string): string {
  const topic = limitedTitle(store, singleLine(typed), TOPIC_MAX, store.maskUser({ chatId }));
  if (!topic) throw new HttpError(400, 'Der Name darf nicht leer sein.');
  return topic;
}

/** Opens a new conversation if the person has none left, because hand-offs and notices need one. */
function replaceLast(engine: Pick<Engine, 'store' | 'emit'>, { agentId, userId = OWNER_ID }: Conversation) {
  if (engine.store.norvChatCount(agentId, userId) > 0) return;
  engine.emit({ type: 'chat.updated', chat: engine.store.newNorvChat(agentId, userId).chat });
}

/** The owner's conversation in which the CEO reports its weekly check. Created when it is first needed. */
export function weeklyCeoChat(engine: Pick<Engine, 'store' | 'emit'>, ceoId: string): Chat {
  const existed = engine.store.chats(OWNER_ID).some(({ purpose }) => purpose === 'weekly');
  const chat = engine.store.weeklyNorvChat(ceoId);
  if (!existed) engine.emit({ type: 'chat.updated', chat });
  return chat;
}
