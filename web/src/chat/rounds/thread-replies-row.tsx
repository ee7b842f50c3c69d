import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { ReactNode } from 'react';

export interface ThreadRepliesRowProps {
  replies: readonly Message[];
  agents: readonly Agent[];
  chat: Chat;
  /** The thread is open beside the chat. */
  active: boolean;
  onOpen: () => void;
  align: 'start' | 'end';
  /** After the button, such as a reaction. */
  trailing?: ReactNode;
  /** At the edge of the text instead of beside the figures. */
  flush?: boolean;
}

/** Under a message of a round: the replies in its thread, or the offer to begin one. */
export function ThreadRepliesRow(_: ThreadRepliesRowProps): null {
  return null;
}
