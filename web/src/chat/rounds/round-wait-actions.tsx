import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';

export interface RoundWaitActionsProps {
  chat: Chat;
  /** With them it also finds whom an agent asked in a round that doesn't say whom it waits for. */
  messages?: readonly Message[] | undefined;
  /** Icons with tooltips, for headers. */
  icons?: boolean;
}

/** What a person can do instead of answering a round that waits for them. */
export function RoundWaitActions(_: RoundWaitActionsProps): null {
  return null;
}
