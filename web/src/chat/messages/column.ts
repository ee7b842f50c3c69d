import type { Chat } from '@norv/shared/records/chat';
import { isMultiPersonChat } from '../../client/rules/chats.ts';

/** The CSS classes of a chat's column. Messages and composer share them to stay aligned. */
export function chatColumn(chat: Chat): string {
  return isMultiPersonChat(chat)
    ? 'w-full px-3 max-xs:px-2 md:px-5'
    : 'mx-auto w-full max-w-3xl px-3.5 max-xs:px-2 md:px-6';
}
