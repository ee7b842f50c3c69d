import type { Attachment, Message } from '@norv/shared/records/message';
import { useEffect, useState } from 'react';
import { draftOf, queueKey, setDraft } from '../../client/draft.ts';
import { stopSpeaking } from '../../client/events/speaking.ts';
import { endTyping } from '../../client/events/typing.ts';
import { type ChatOrThread, postMessage, useOutbox } from './outbox.ts';

/** Delay before "sending" is shown. Most messages are stored sooner. */
const SLOW_MS = 500;

export interface Sending {
  /** Sends the text of the field. */
  sendDraft: () => void;
  /** Sends another text, such as a suggestion, and leaves the field unchanged. */
  sendText: (text: string) => void;
  /** Sends the current text of the field with a memo, as soon as that is uploaded. */
  sendMemo: (memo: Promise<Attachment | undefined>) => void;
  /** Why sending the last message failed. */
  error: string | null;
  /** Sending takes noticeably long. */
  slow: boolean;
}

export function useSend(place: ChatOrThread, onSent: (message: Message) => void): Sending {
  const { pending, error } = useOutbox(place);
  const slow = useSlow(pending.length > 0);

  async function post(text: string, memo?: Promise<Attachment | undefined>): Promise<void> {
    stopSpeaking();
    endTyping(place.chatId);
    const message = await postMessage(place, text.trim(), memo);
    if (message) onSent(message);
  }

  function postDraft(memo?: Promise<Attachment | undefined>): void {
    const key = queueKey(place.chatId, place.threadId);
    const text = draftOf(key);
    setDraft(key, '');
    void post(text, memo);
  }

  return {
    sendDraft: () => postDraft(),
    sendText: (text) => void post(text),
    sendMemo: postDraft,
    error,
    slow,
  };
}

function useSlow(on: boolean): boolean {
  const [slow, setSlow] = useState(false);
  useEffect(() => {
    if (!on) return;
    const timer = setTimeout(() => setSlow(true), SLOW_MS);
    return () => {
      clearTimeout(timer);
      setSlow(false);
    };
  }, [on]);
  return slow;
}
