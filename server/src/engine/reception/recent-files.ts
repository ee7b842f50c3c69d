import type { Attachment } from '@norv/shared/records/message';
import type { Engine } from '../index.ts';

/** How long the files of one message also belong to the next message. */
const FILES_MS = 30 * 60_000;

/**
 * The files of the person's previous message, if it is recent. People often send a PDF first and then say what to do
 * with it.
 */
export function recentNorvFiles(
  { store, now }: Pick<Engine, 'store' | 'now'>,
  chatId: string,
  messageId: string,
): Attachment[] {
  const last = store.messages(chatId, 20, true, messageId).findLast(({ author }) => author === 'human');
  const isRecent = last && now().getTime() - Date.parse(last.created) < FILES_MS;
  return (isRecent && last.attachments) || [];
}
