import type { Attachment } from '@norv/shared/records/message';
import type { Engine } from '#engine/index.ts';
import { isHandOffCopy } from '#services/approval/handed-over.ts';
import { ATTACHMENTS_PER_MESSAGE } from './limits.ts';
import { sameFile } from './names.ts';
import { FILES_MS, fileSeriesBefore } from './series.ts';
import { filesMadeFor, madeIn } from './task-copy.ts';

/**
 * The files to which a person's message refers: its own, or else those that the person sent right before it. Newer
 * versions that agents have made replace them. Also what else agents have made since the person's last message, unless
 * `onlySent` is set. The copy of a request that was handed over has brought its files along. `messageId` may also be a
 * later card that answers it.
 */
export function requestFiles(
  { store }: Pick<Engine, 'store'>,
  chatId: string,
  messageId: string,
  { onlySent = false } = {},
): Attachment[] {
  const earlier = store.humanMessages(chatId, ATTACHMENTS_PER_MESSAGE + 1, messageId);
  const message = earlier.pop();
  if (!message) return [];
  const hasOwn = Boolean(message.attachments?.length) || isHandOffCopy({ store }, message.id);
  const series = hasOwn ? [message] : fileSeriesBefore(message, earlier);
  const sent = series.flatMap(({ attachments = [] }) => attachments);
  // An internal file from before the person's last message must not go out with what they ask for next.
  const last = (hasOwn ? message : earlier.at(-1))?.created ?? '';
  const oldest = new Date(Date.parse(message.created) - FILES_MS).toISOString();
  const made = new Map<string, Attachment>();
  // Newer files come first in the list.
  for (const file of filesMadeFor(store, chatId)) {
    const earlierVersion = sameFile(sent, file.name);
    const isMeant = earlierVersion
      ? file.created > earlierVersion.created
      : !onlySent && file.created > last && file.created > oldest;
    if (!isMeant) continue;
    // Each task may have made a file of that name for another customer.
    const version = earlierVersion ? file.name : `${madeIn(store, file)?.id}/${file.name}`;
    if (!made.has(version)) made.set(version, file);
  }
  const replaced = new Set([...made.values()].map(({ name }) => sameFile(sent, name)));
  const kept = sent.filter((file) => !replaced.has(file));
  return [...kept, ...[...made.values()].reverse()].slice(-ATTACHMENTS_PER_MESSAGE);
}
