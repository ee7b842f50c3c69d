/**
 * The age of messages. One that was written without a connection is stored when it arrives, so it stands below words
 * that were written after it, for example on another device, and its readers would take it for the newest one. People
 * see its time (`Message.written`), and agents read its age.
 */

import type { Message } from '@norv/shared/records/message';
import type { Store } from '#db/store/index.ts';
import { WRITTEN_KEY } from '#db/store/messages.ts';
import { lateNote } from '#prompts/blocks.ts';
import { sentences } from '#prompts/text.ts';

/** Words that arrive this long after they were written have waited for a connection. */
const DELAY_MS = 60_000;
/** People write fewer messages while one of them waits. */
const NEWER_MAX = 200;

/** "Ja" would otherwise answer a question that the person had not read yet. */
const BEFORE_QUESTION =
  'Als diese Nachricht geschrieben wurde, war deine letzte Antwort noch nicht fertig. Die Frage darin beantwortet sie also vielleicht nicht: Ist das unklar, frag nach.';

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
 * Tells the agent the age that a message has at a time, if it is late or was overtaken by newer words, and whether it is
 * older than the agent's last question. Empty for other messages.
 */
export function ageNote(
  store: Store,
  { id, chatId, created }: Pick<Message, 'id' | 'chatId' | 'created'>,
  time: Date,
  agentId: string,
): string {
  const writtenAt = (messageId: string | null) => store.readSetting(WRITTEN_KEY + messageId)?.value;
  const waited = writtenAt(id) ?? null;
  const written = waited ?? created;
  const isOvertaken =
    waited !== null &&
    store
      .saidAfter(chatId, [waited, Number.POSITIVE_INFINITY], NEWER_MAX)
      .some((said) => said.created < created && (writtenAt(said.id) ?? said.created) > waited);
  return sentences(
    lateNote(written, time, isOvertaken),
    store.wasWritingQuestion(chatId, agentId, written) && BEFORE_QUESTION,
  );
}
