import type { Chat } from '@norv/shared/records/chat';
import { previewText } from '../../client/format.ts';

/** The preview line of a chat: its last message with the author, such as "Du: Wie steht es um die Messe?". */
export function lastMessageText({ lastMessage }: Chat, ceoName = 'CEO'): string {
  if (!lastMessage) return '';
  const { author, text } = lastMessage;
  const words = previewText(text);
  return author === 'system' ? words : `${author === 'human' ? 'Du' : ceoName}: ${words}`;
}
