/**
 * Messages that were stored but never read: the daemon was killed while they waited for their turn, or the turn was
 * refused, for example at the cost limit. Nothing repeats such a turn, and the harness's session does not contain the
 * message, so the next turn gets it too.
 */

import { skipDuringOutage } from '#db/outage.ts';
import { indented } from '#prompts/result-block.ts';
import { lines, sections } from '#prompts/text.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import type { Engine } from '../index.ts';
import type { Turn } from './turn.ts';

/** The prefix of the key for the newest message that the chat's agent has read. The chat's id follows. */
const ANSWERED_KEY = 'answered:';
const MESSAGES_MAX = 10;
const MESSAGE_MAX = 4000;
/** People expect no reaction to older messages any more. */
const MAX_AGE_MS = 24 * 60 * 60_000;

/** Records which messages the agent knows. Call when the model has read the turn's prompt, or a person stops the turn. */
export function noteAnswered({ store }: Engine, turn: Turn): void {
  const messageId = newestMessage(turn);
  if (messageId) skipDuringOutage(() => store.writeHeartbeat(ANSWERED_KEY + turn.chat.id, messageId));
}

/**
 * Returns the prompt with the decisions of cards (`cardsText`) and the unanswered messages before it. Returns it
 * unchanged if there are none.
 */
export function withUnread(engine: Engine, turn: Turn, cardsText: string): string {
  const { prompt, options } = turn;
  const messages = unansweredMessages(engine, turn);
  // This turn tells only the decisions, and has no message of its own.
  if (options.cards) return sections(prompt, messages);
  const unread = sections(cardsText, messages);
  return unread ? sections(unread, lines('Die neue Nachricht:', prompt)) : prompt;
}

function unansweredMessages({ store, now }: Engine, turn: Turn): string {
  const { chat, prompt, options } = turn;
  const newestId = newestMessage(turn);
  const answered = store.readHeartbeat(ANSWERED_KEY + chat.id)?.value ?? null;
  // Without a record, the newest message before a card's decision has led to the card.
  if (!newestId || (options.cards && !answered)) return '';
  const since = new Date(now().getTime() - MAX_AGE_MS).toISOString();
  const earlier = store
    .unansweredUntil(chat.id, newestId, answered, since, MESSAGES_MAX + 1)
    .filter(({ id }) => id !== options.messageId)
    .map((said) => Attachments.shortText(said));
  // People repeat a message that got no answer.
  const unread = [...new Set(earlier)].filter((text) => text !== prompt).slice(-MESSAGES_MAX);
  if (unread.length === 0) return '';
  const heading =
    'Auf diese früheren Nachrichten des Nutzers hast du noch nicht reagiert, weil norvd unterbrochen wurde oder du nicht starten konntest. Berücksichtige sie:';
  return lines(heading, ...unread.map((text) => `- ${indented(text, MESSAGE_MAX)}`));
}

/**
 * The newest message of a person that belongs to the turn's prompt. Rounds, calls and wake-ups have inputs of their own.
 */
function newestMessage({ options: { group, call, wakeCall, messageId, cards } }: Turn): string | null {
  return group || call || wakeCall ? null : (messageId ?? cards?.lastMessageId ?? null);
}
