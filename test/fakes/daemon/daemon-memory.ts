/*
 * Keeps the fake's state in step with the events it sends. `emit` calls `remember` before it sends
 * the frame, so a page that reloads data on an event already finds the change. Events without a
 * case of their own leave the state as it is.
 */
import type { ServerEvent } from '../../../shared/src/events.ts';
import type { Message } from '../../../shared/src/records/message.ts';
import type { FakeState } from './daemon.ts';

/** Changes the fake's state as the event says, so that routes and events agree. */
export function remember(state: FakeState, event: ServerEvent): void {
  const { app } = state;
  switch (event.type) {
    case 'message.new':
      rememberMessage(state, event.message);
      touchChat(state, event.message);
      return;
    case 'message.updated':
      rememberMessage(state, event.message);
      return;
    case 'message.delta': {
      const message = findMessage(state, event.messageId);
      // Appends to the stored message in place. A delta for an unknown message is dropped.
      if (message) message.text += event.delta;
      return;
    }
    case 'chat.updated':
      put(app.chats, event.chat);
      return;
    case 'chat.removed':
      app.chats = app.chats.filter(({ id }) => id !== event.chatId);
      // Open cards and messages go with the chat, otherwise `needsYou` would still point to it.
      state.needsYou = state.needsYou.filter(({ chatId }) => chatId !== event.chatId);
      delete state.messages[event.chatId];
      return;
    default:
  }
}

export function findMessage(state: FakeState, messageId: string): Message | undefined {
  return Object.values(state.messages)
    .flat()
    .find(({ id }) => id === messageId);
}

/**
 * Also keeps `needsYou` current. The message is taken out first and put back in front only while
 * its card is `open` or `new`, so it can't appear twice and an `approved` card disappears.
 */
function rememberMessage(state: FakeState, message: Message): void {
  const { card, chatId } = message;
  state.messages[chatId] ??= [];
  put(state.messages[chatId], message);
  const status = card && card.type !== 'commitment' && 'status' in card ? card.status : undefined;
  const others = state.needsYou.filter(({ id }) => id !== message.id);
  state.needsYou = status === 'open' || status === 'new' ? [message, ...others] : others;
}

function touchChat({ app }: FakeState, { chatId, text, author, created, agentId, userId }: Message): void {
  const chat = app.chats.find(({ id }) => id === chatId);
  if (!chat) return;
  chat.lastMessage = { text, author, created, agentId, userId };
  chat.updated = created;
}

/**
 * A known id keeps its place in the list, so an update doesn't disturb the order.
 */
function put<T extends { id: string }>(list: T[], item: T): void {
  const index = list.findIndex(({ id }) => id === item.id);
  // Store a copy, because later changes of the test's record must not change the daemon's state.
  if (index < 0) list.push({ ...item });
  else list[index] = { ...item };
}
