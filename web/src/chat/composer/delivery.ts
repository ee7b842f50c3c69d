import type { Message } from '@norv/shared/records/message';
import type { WishMark } from '@norv/shared/wishes';
import { aborted } from '../../client/aborted.ts';
import { api } from '../../client/api/index.ts';
import { dispatchServerEvent, onServerEvent } from '../../client/events/dispatch.ts';
import { emptyList, getAppState, setAppState, subscribeAppState } from '../../client/store.ts';
import { cardsBeingDecided } from '../../client/wishes/index.ts';
import { type Repeated, untilAnswered } from '../../client/wishes/repeat.ts';

export interface Delivery extends Pick<Repeated, 'kept' | 'wanted'> {
  /** Ends the delivery. */
  signal: AbortSignal;
  /** Learns whether the message waits for a connection. */
  onWaiting: (isWaiting: boolean) => void;
  /** Called right before the chat's list contains the message. */
  onStored: () => void;
}

/** Whether the daemon executes the message as a stop command. It has no effect on a message with files. */
export function isStopCommand({ text, attachments }: Message): boolean {
  return !attachments?.length && /^\/stopp?\b/i.test(text);
}

/**
 * Sends a message until the daemon has it, and puts it into the chat's list. The daemon stores it only once because of
 * its id. Rejects if the daemon refuses it, with the reason of `signal`, or with `Replaced`.
 */
export async function deliverMessage(message: Message, delivery: Delivery): Promise<Message> {
  const { kept, wanted, signal: ended, onWaiting, onStored } = delivery;
  const arrival = new AbortController();
  let isStored = false;
  const arrived = () => {
    if (!isStored) onStored();
    isStored = true;
  };
  let unwatch = () => {};
  const found = new Promise<Message>((resolve) => {
    unwatch = watchForMessage(message, (stored) => {
      arrived();
      resolve(stored);
    });
  });
  const answered = untilAnswered(
    {
      id: message.id,
      kept,
      wanted,
      kind: isStopCommand(message) ? 'stop' : 'message',
      isRevocable: false,
      signal: arrival.signal,
      onAttempt: (until) => onWaiting(until === null),
    },
    (mark, signal) => send(message, mark, signal),
  );
  try {
    const stored = await Promise.race([found, answered, aborted(ended)]);
    arrived();
    addToList(stored);
    return stored;
  } finally {
    unwatch();
    arrival.abort();
    answered.catch(() => {});
  }
}

/**
 * Calls `found` once the message turns up in the chat, through an event or because the chat was loaded again. Returns a
 * function that stops watching.
 */
export function watchForMessage(
  { id, chatId }: Pick<Message, 'id' | 'chatId'>,
  found: (message: Message) => void,
): () => void {
  const unlisten = onServerEvent((event) => {
    if (event.type === 'message.new' && event.message.id === id) found(event.message);
  });
  let list = getAppState().messages[chatId];
  const unsubscribe = subscribeAppState(() => {
    const now = getAppState().messages[chatId];
    if (now === list) return;
    list = now;
    const message = now?.findLast((one) => one.id === id);
    if (message) found(message);
  });
  return () => {
    unlisten();
    unsubscribe();
  };
}

async function send(message: Message, wish: WishMark, signal: AbortSignal): Promise<Message> {
  const { id: messageId, chatId, text, threadId, attachments = [] } = message;
  const ids = attachments.length > 0 ? attachments.map(({ id }) => id) : undefined;
  const deciding = cardsBeingDecided();
  return api.send(chatId, { text, attachments: ids, threadId, messageId, deciding, wish }, signal);
}

/** Shows a stored message also while the event socket is interrupted, or before the chat's messages have loaded. */
function addToList(message: Message): void {
  const { chatId } = message;
  const { messages } = getAppState();
  if (!messages[chatId]) setAppState({ messages: { ...messages, [chatId]: emptyList } });
  const list = getAppState().messages[chatId];
  if (!list?.some(({ id }) => id === message.id)) dispatchServerEvent({ type: 'message.new', message });
}
