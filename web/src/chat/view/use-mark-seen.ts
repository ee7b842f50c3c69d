import type { Chat } from '@norv/shared/records/chat';
import { useEffect } from 'react';
import { canMarkSeen } from '../../client/rules/chats.ts';
import { markChatSeen } from '../../client/seen.ts';

/** Marks the open chat as seen up to its last message while the page is visible and focused. */
export function useMarkSeen(chat: Chat): void {
  const last = chat.lastMessage?.created;
  // biome-ignore lint/correctness/useExhaustiveDependencies: of the chat only these matter
  useEffect(() => {
    const mark = () => {
      const looking = document.visibilityState === 'visible' && document.hasFocus();
      if (canMarkSeen(chat, looking)) markChatSeen(chat.id, last);
    };
    mark();
    document.addEventListener('visibilitychange', mark);
    window.addEventListener('focus', mark);
    return () => {
      document.removeEventListener('visibilitychange', mark);
      window.removeEventListener('focus', mark);
    };
  }, [chat.id, last, chat.running]);
}
