import type { Attachment } from '@norv/shared/records/message';
import { ATTACHMENTS_PER_MESSAGE } from '#services/files/attachments/index.ts';
import type { Engine } from '../index.ts';

/** How long files also belong to the person's next message. */
const FILES_MS = 30 * 60_000;

/**
 * The files of the person's messages right before this one, back to the last one without a file. People often send a
 * PDF, or one photo after another, and then say what to do with them.
 */
export function recentNorvFiles(
  { store, now }: Pick<Engine, 'store' | 'now'>,
  chatId: string,
  messageId: string,
): Attachment[] {
  const earlier = store.humanMessages(chatId, ATTACHMENTS_PER_MESSAGE + 1, messageId).slice(0, -1);
  const since = now().getTime() - FILES_MS;
  const lastOther = earlier.findLastIndex(
    ({ attachments, created }) => !attachments?.length || Date.parse(created) <= since,
  );
  return earlier
    .slice(lastOther + 1)
    .flatMap(({ attachments = [] }) => attachments)
    .slice(-ATTACHMENTS_PER_MESSAGE);
}
