import type { Attachment } from '@norv/shared/records/message';
import { isHandOffCopy } from '#services/approval/handed-over.ts';
import { ATTACHMENTS_PER_MESSAGE } from '#services/files/attachments/index.ts';
import { fileSeriesBefore } from '#services/files/attachments/series.ts';
import type { Engine } from '../index.ts';

/**
 * The files to which a person's message refers: its own, or else those that the person sent right before it. The copy
 * of a request that was handed over has brought them along. `messageId` may also be a later card that answers it.
 */
export function requestFiles(
  { store }: Pick<Engine, 'store'>,
  chatId: string,
  messageId: string,
): Attachment[] {
  const earlier = store.humanMessages(chatId, ATTACHMENTS_PER_MESSAGE + 1, messageId);
  const message = earlier.pop();
  if (!message) return [];
  const { attachments = [] } = message;
  if (attachments.length > 0 || isHandOffCopy({ store }, message.id)) return attachments;
  return fileSeriesBefore(message, earlier)
    .flatMap(({ attachments = [] }) => attachments)
    .slice(-ATTACHMENTS_PER_MESSAGE);
}
