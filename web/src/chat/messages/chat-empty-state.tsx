import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';

export interface ChatEmptyStateProps {
  chat: Chat;
  agent?: Agent | undefined;
}

/** What stands in a chat in which nobody has written yet. */
export function ChatEmptyState(_: ChatEmptyStateProps): null {
  return null;
}
