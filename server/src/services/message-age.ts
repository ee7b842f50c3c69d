/**
 * The age of messages. One that was written without a connection is stored when it arrives, so it stands below words
 * that were written after it, for example on another device, and its readers would take it for the newest one. People
 * see its time (`Message.written`), and agents read its age.
 */

import type { Message } from '@norv/shared/records/message';
import type { Store } from '#db/store/index.ts';
import { WRITTEN_KEY } from '#db/store/messages.ts';
import { lateNote } from '#prompts/blocks.ts';

/** Words that arrive this long after they were written have waited for a connection. */
const DELAY_MS = 60_000;
/** People write fewer messages while one of them waits. */
const NEWER_MAX = 200;

/** Whether words that arrive at this age had to wait, so that their person may have written newer ones elsewhere. */
export function isDelayed(ageMs: number): boolean {
  return ageMs > DELAY_MS;
}

/** Records when a message was written that comes late, because the person had no connection. */
export function noteWritten(store: Store, { id, created }: Message, ageMs: number): void {
  if (!isDelayed(ageMs)) return;
  store.writeSetting(WRITTEN_KEY + id, new Date(Date.parse(created) - ageMs).toISOString());
}

/**
 * Tells the agent the age that a message has at a time, if it is late or was overtaken by newer words. Empty for other
 * messages.
 */
export function ageNote(
  store: Store,
  { id, chatId, created }: Pick<Message, 'id' | 'chatId' | 'created'>,
  time: Date,
): string {
  const writtenAt = (messageId: string | null) => store.readSetting(WRITTEN_KEY + messageId)?.value;
  const written = writtenAt(id);
  if (!written) return lateNote(created, time);
  const isOvertaken = store
    .saidAfter(chatId, [written, Number.POSITIVE_INFINITY], NEWER_MAX)
    .some((said) => said.created < created && (writtenAt(said.id) ?? said.created) > written);
  return lateNote(written, time, isOvertaken);
}
