import type { Message } from '@norv/shared/records/message';

/** How long files also belong to the person's next message. */
export const FILES_MS = 30 * 60_000;

/**
 * The messages whose files belong to `next`: those right before it, back to the last one without a file or to a long
 * pause. People often send a PDF, or one photo after another, and then say what to do with them.
 */
export function fileSeriesBefore(next: Message, earlier: readonly Message[]): Message[] {
  const lastOther = earlier.findLastIndex(({ attachments, created }, index) => {
    const following = earlier[index + 1] ?? next;
    return !attachments?.length || Date.parse(following.created) - Date.parse(created) >= FILES_MS;
  });
  return earlier.slice(lastOther + 1);
}
