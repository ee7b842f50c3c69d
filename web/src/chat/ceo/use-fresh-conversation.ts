import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { draftOf, setDraft } from '../../client/draft.ts';
import { recording } from '../../client/recording.ts';
import { selectChat } from '../../client/selectors.ts';
import { useSharedValue } from '../../client/shared-value.ts';
import { useAppStore } from '../../client/store.ts';
import { useAttachmentQueue } from '../attachments/queue.ts';
import { useOutbox } from '../composer/outbox.ts';

export interface FreshConversation {
  /** Undefined until the daemon has answered. */
  chat: Chat | undefined;
  error: string | null;
}

/**
 * Provides an empty conversation with the CEO. When somebody writes in it from another window, a new empty one
 * replaces it. It stays while a voice memo is being recorded, which would end, and while files wait here: the daemon
 * takes them only in the conversation for which they were uploaded. When this window sends the first message, the
 * conversation stays until the page opens it.
 */
export function useFreshConversation(ceo: Agent | undefined): FreshConversation {
  const [answer, setAnswer] = useState<Chat>();
  const [error, setError] = useState<string | null>(null);
  const known = useAppStore((state) => selectChat(state, answer?.id));
  const chat = known ?? answer;

  const hasFiles = useAttachmentQueue(answer?.id ?? '').list.length > 0;
  const { pending } = useOutbox({ chatId: answer?.id ?? '' });
  const writtenTo = useRef<string>(undefined);
  useLayoutEffect(() => {
    if (pending.length > 0) writtenTo.current = answer?.id;
  }, [pending, answer?.id]);

  const ceoId = ceo?.id;
  const isRecording = useSharedValue(recording);
  const isUsed = chat?.lastMessage !== null && !hasFiles && !isRecording;
  const isNeeded = ceoId !== undefined && (chat?.agentId !== ceoId || isUsed);
  const reconnects = useAppStore((state) => state.reconnects);
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked for once each time it is needed, whatever the answer, and again after a reconnect
  useEffect(() => {
    if (!isNeeded || (answer && writtenTo.current === answer.id)) return;
    let isCancelled = false;
    const take = (next: Chat) => {
      if (isCancelled) return;
      setError(null);
      setAnswer(next);
      if (answer) moveDraft(answer.id, next.id);
    };
    const fail = (failure: Error) => {
      if (!isCancelled) setError(failure.message);
    };
    // The daemon answers with the same empty conversation until somebody writes in it.
    api.newCeoChat().then(take, fail);
    return () => {
      isCancelled = true;
    };
  }, [isNeeded, ceoId, reconnects]);

  return { chat: ceoId === undefined ? undefined : chat, error };
}

/** Moves the unsent text to the conversation that replaces the old one. */
function moveDraft(from: string, to: string): void {
  const text = draftOf(from);
  if (from === to || !text || draftOf(to)) return;
  setDraft(to, text);
  setDraft(from, '');
}
