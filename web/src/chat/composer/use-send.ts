import type { Message } from '@norv/shared/records/message';
import { draftOf, queueKey, setDraft } from '../../client/draft.ts';
import { stopSpeaking } from '../../client/events/speaking.ts';
import { endTyping } from '../../client/events/typing.ts';
import { useSlow } from '../../client/use-slow.ts';
import { type ChatOrThread, postMessage, useOutbox, useShowsErrors } from './outbox.ts';

export interface Sending {
  /** Sends the text of the field. */
  sendDraft: () => void;
  /** Sends a suggestion, and leaves the field unchanged. Does nothing while the same text is being sent. */
  sendText: (text: string) => void;
  /** Why sending the last message failed. */
  error: string | null;
  /** Sending takes noticeably long. */
  slow: boolean;
  /** There is no connection. The messages are sent as soon as there is one. */
  isWaiting: boolean;
}

export function useSend(place: ChatOrThread, onSent: (message: Message) => void): Sending {
  const { pending, isWaiting, error } = useOutbox(place);
  useShowsErrors(place);
  const slow = useSlow(pending.length > 0);

  async function post(text: string): Promise<void> {
    stopSpeaking();
    endTyping(place.chatId);
    const message = await postMessage(place, text.trim());
    if (message) onSent(message);
  }

  function sendDraft(): void {
    const key = queueKey(place.chatId, place.threadId);
    const text = draftOf(key);
    setDraft(key, '');
    void post(text);
  }

  return {
    sendDraft,
    sendText(text) {
      // The suggestions stay until the daemon has the message, so people press them again on a slow line.
      if (!pending.some(({ message }) => message.text === text.trim())) void post(text);
    },
    error,
    slow,
    isWaiting,
  };
}
