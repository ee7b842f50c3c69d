import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { useEffect, useState } from 'react';
import { seenMarker, skipNewMarker, skipsNewMarker } from '../../client/seen.ts';
import { useMyUserId } from '../../client/selectors.ts';

/** The times between which messages were unread when the chat was opened. */
interface Opening {
  /** The person had seen the chat up to this time. */
  seen: string;
  /** The time of the chat's last message. */
  last: string;
}

/**
 * Returns the id of the message before which the "Neu" marker stands. It is determined once, when the messages are
 * `ready`, and then stays: messages that arrive in the open chat are not new to the person.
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
    skipsNewMarker(chat.id) ? null : undefined,
  );
  useEffect(() => {
    skipNewMarker(undefined);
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
