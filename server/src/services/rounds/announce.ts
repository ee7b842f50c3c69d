/** Emits the events of rounds and writes their notes: small system lines in the chat, such as "Paula ist dran". */

import type { GroupNoteCard } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { GroupInfo } from '@norv/shared/records/round';
import type { RoundsEngine } from './types.ts';

type Announcer = Pick<RoundsEngine, 'store' | 'emit' | 'groups'>;

/** Emits a round's new state to all clients that show it. Returns the round, or null if it is missing. */
export function emitChat(engine: Announcer, chatId: string): Chat | null {
  const chat = engine.store.chat(chatId);
  if (!chat) return null;
  engine.emit({ type: 'chat.updated', chat });
  emitGroup(engine, chat, null);
  return chat;
}

/** Emits who speaks and who is next, with the reason. Returns the round, or null if it is missing. */
export function emitState(engine: Announcer, chatId: string, reason: string | null = null): Chat | null {
  const chat = engine.store.chat(chatId);
  if (chat) emitGroup(engine, chat, reason);
  return chat;
}

function emitGroup(engine: Announcer, chat: Chat, reason: string | null): void {
  const group = liveInfo(engine, chat);
  if (group) engine.emit({ type: 'group.state', chatId: chat.id, group, reason });
}

/** The state of a round with its current and next speakers; null for other chats. */
export function liveInfo({ groups }: Pick<RoundsEngine, 'groups'>, { id, group }: Chat): GroupInfo | null {
  if (!group) return null;
  const pass = groups.passes.live.get(id);
  if (!pass) return group;
  return { ...group, speaker: pass.speaker, next: pass.queue.map(({ agentId }) => agentId) };
}

export interface Note {
  kind: GroupNoteCard['kind'];
  text: string;
  agentId?: string | null;
  cycleId?: string | null;
}

/** Stores a note without emitting an event, so that this can be part of a transaction. */
export function storeNote({ store }: Pick<RoundsEngine, 'store'>, chatId: string, note: Note): Message {
  const { kind, text, agentId = null, cycleId = null } = note;
  const card = { type: 'group-note', kind, agentId, text } as const;
  const message = store.addMessage({ chatId, author: 'system', agentId, card });
  if (cycleId) store.setMessageGroup(message.id, { cycleId });
  return message;
}

/** Stores and emits a note that says who speaks next, why a round rests, or who joined or left. */
export function postNote(
  engine: Pick<RoundsEngine, 'store' | 'emitMessage'>,
  chatId: string,
  note: Note,
): void {
  engine.emitMessage(storeNote(engine, chatId, note), false);
}
