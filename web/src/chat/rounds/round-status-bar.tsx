import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';

export interface RoundStatusBarProps {
  chat: Chat;
  messages: readonly Message[];
  /** Speaks only of this thread. */
  threadId?: string | undefined;
}

/** Above the composer of a round: who writes, who is next, and whom it waits for. */
export function RoundStatusBar(_: RoundStatusBarProps): null {
  return null;
}
