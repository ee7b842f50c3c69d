import type { CardOf } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import type { Engine } from '#engine/index.ts';
import { addressesIn } from '../policy/mail-recipients.ts';
import { mailRecipients } from './cover.ts';

/** How many messages of a chat are searched for addresses. */
const MESSAGES = 200;

/**
 * Why an approval stays with the person even if the model would approve it; null if nothing speaks against it. The CEO
 * approves only mails to addresses that the person wrote themselves. Otherwise text from outsiders could make an agent
 * send data to any address.
 */
export function hardRule(
  engine: Pick<Engine, 'store' | 'tasks'>,
  card: CardOf<'approval'>,
  taskId: string,
): string | null {
  if (card.effect !== 'communicate') return null;
  if (card.preview.kind !== 'mail') return 'Nachrichten außer Mails gibt der CEO nicht frei.';
  if (card.preview.files?.some(({ newer }) => newer)) return 'Von einem Anhang gibt es eine neuere Datei.';
  const recipients = mailRecipients(card);
  if (recipients.length === 0) return 'Kein Empfänger erkennbar.';
  const known = new Set(addressesIn(said(engine, taskId).toLowerCase()));
  const unknown = recipients.filter((recipient) => !known.has(recipient));
  return unknown.length === 0
    ? null
    : `Empfänger ${unknown.join(', ')} kam in deinen Nachrichten noch nicht vor.`;
}

/** The texts that people wrote about a task. Its title and briefing were written by an agent and don't count. */
function said({ store, tasks }: Pick<Engine, 'store' | 'tasks'>, taskId: string): string {
  const byPeople = (chatId: string) =>
    store
      .messages(chatId, MESSAGES, true)
      .filter(({ id, author }) => author === 'human' && !tasks.isWrittenByNorvd(id));

  const origin = tasks.taskOrigin(taskId);
  if (!origin) {
    const chat = store.taskChat(taskId);
    return chat ? byPeople(chat).map(joinable).join('\n') : '';
  }
  const person = store.taskOwner(taskId);
  const writer = store.chatOwner(origin.chatId) ?? OWNER_ID;
  // Messages after the one that requested the task can't be about it.
  const until = store.message(origin.messageId)?.created;
  const before = byPeople(origin.chatId).filter(
    ({ userId, created }) => (userId ?? writer) === person && (until === undefined || created <= until),
  );
  return [...before.map(joinable), origin.text].join('\n');
}

const joinable = ({ text }: { text: string }) => text;
