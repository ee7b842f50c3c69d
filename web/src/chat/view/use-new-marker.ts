import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { useEffect, useState } from 'react';
import { useMyUserId } from '../../client/selectors.ts';
import { awaitedChat, seenMarker } from '../seen.ts';

/** What was new when the chat was opened. */
interface Opening {
  /** The person had seen the chat up to then … */
  seen: string;
  /** … and it went on until then. */
  last: string;
}

/**
 * The message before which "Neu" stands. It is chosen once, from the first messages that are `ready`, and stays: what
 * arrives under the person's eyes is not new to them.
 */
export function useNewMarker(
  chat: Chat,
  messages: readonly Message[] | undefined,
  ready: boolean,
): string | null {
  const myId = useMyUserId();
  const [opening] = useState<Opening>(() => ({
    seen: seenMarker(chat.id),
    last: chat.lastMessage?.created ?? '',
  }));
  const [newFrom, setNewFrom] = useState<string | null | undefined>(
    awaitedChat.id === chat.id ? null : undefined,
  );
  useEffect(() => {
    awaitedChat.id = undefined;
  }, []);
  if (newFrom !== undefined || !messages || !ready) return newFrom ?? null;
  const first = firstNew(messages, opening, myId);
  setNewFrom(first);
  return first;
}

export function firstNew(messages: readonly Message[], { seen, last }: Opening, myId: string): string | null {
  const first = messages.find(
    ({ created, card, author, userId }) =>
      created > seen &&
      created <= last &&
      card?.type !== 'group-note' &&
      !(author === 'human' && (!userId || userId === myId)),
  );
  return first?.id ?? null;
}
