import type { Chat } from '@norv/shared/records/chat';
import type { ReactElement } from 'react';

export interface ConversationMenuProps {
  /** A conversation with the CEO. */
  chat: Chat;
  trigger: ReactElement;
  align?: 'start' | 'center' | 'end';
}

/** Rename, pin, archive and delete a conversation with the CEO. */
export function ConversationMenu(_: ConversationMenuProps): null {
  return null;
}
