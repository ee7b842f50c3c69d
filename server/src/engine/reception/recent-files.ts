import type { Attachment } from '@norv/shared/records/message';
import { withoutCopyNumber } from '@norv/shared/text';
import { isHandOffCopy } from '#services/approval/handed-over.ts';
import { ATTACHMENTS_PER_MESSAGE } from '#services/files/attachments/index.ts';
import { FILES_MS, fileSeriesBefore } from '#services/files/attachments/series.ts';
import { filesMadeFor } from '#services/files/attachments/task-copy.ts';
import type { Engine } from '../index.ts';

/**
 * The files to which a person's message refers: its own, or else those that the person sent right before it and what
 * agents have made since the person's last message, which replaces the files of the same name. The copy of a request that
 * was handed over has brought them along. `messageId` may also be a later card that answers it.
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
  const sent = fileSeriesBefore(message, earlier).flatMap(({ attachments = [] }) => attachments);
  // An internal file from before the person's last message must not go out with what they ask for next.
  const previous = earlier.at(-1)?.created ?? '';
  const oldest = new Date(Date.parse(message.created) - FILES_MS).toISOString();
  const made = new Map<string, Attachment>();
  // The newest come first.
  for (const file of filesMadeFor(store, chatId)) {
    const isSince = file.created > previous && file.created > oldest && file.created < message.created;
    if (isSince && !made.has(file.name)) made.set(file.name, file);
  }
  const isReplaced = ({ name }: Attachment) => {
    const original = withoutCopyNumber(name);
    // Two different files may be called "Vertrag.docx" and "Vertrag (1).docx".
    return made.has(name) || (made.has(original) && !sent.some((file) => file.name === original));
  };
  return [...sent.filter((file) => !isReplaced(file)), ...[...made.values()].reverse()].slice(
    -ATTACHMENTS_PER_MESSAGE,
  );
}
