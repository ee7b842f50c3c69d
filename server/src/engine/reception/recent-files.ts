import type { Attachment } from '@norv/shared/records/message';
import { ATTACHMENTS_PER_MESSAGE } from '#services/files/attachments/index.ts';
import { fileSeriesBefore } from '#services/files/attachments/series.ts';
import type { Engine } from '../index.ts';

/** The files that the person sent right before this message, and that belong to it. */
export function recentNorvFiles(
  { store }: Pick<Engine, 'store'>,
  chatId: string,
  messageId: string,
): Attachment[] {
  const earlier = store.humanMessages(chatId, ATTACHMENTS_PER_MESSAGE + 1, messageId);
  const message = earlier.pop();
  if (!message) return [];
  return fileSeriesBefore(message, earlier)
    .flatMap(({ attachments = [] }) => attachments)
    .slice(-ATTACHMENTS_PER_MESSAGE);
}
