import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { useState } from 'react';
import { useMyUserId } from '../../client/selectors.ts';
import { seenMarker } from '../seen.ts';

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
  const [newFrom, setNewFrom] = useState<string | null>();
  if (newFrom !== undefined || !messages || !ready) return newFrom ?? null;
  const first = firstNew(messages, opening, myId);
  setNewFrom(first);
  return first;
}

export function firstNew(messages: readonly Message[], { seen, last }: Opening, myId: string): string | null {
  const first = messages.find(
    ({ created, card, author, userId, status }) =>
      created > seen &&
      created <= last &&
      status !== 'streaming' &&
      card?.type !== 'group-note' &&
      !(author === 'human' && (!userId || userId === myId)),
  );
  // The chat of an agent that has only just been made has no before.
  if (first === messages[0] && first?.card?.type === 'agent-created') return null;
  return first?.id ?? null;
}
