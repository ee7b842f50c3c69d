/**
 * Messages that were stored but never answered: the daemon was killed while they waited for their turn, or the turn was
 * refused, for example at the cost limit. Nothing repeats such a turn, and the harness's session does not contain the
 * message, so the next turn gets it too.
 */

import { skipDuringOutage } from '#db/outage.ts';
import { indented } from '#prompts/result-block.ts';
import { lines, sections } from '#prompts/text.ts';
import { isAborted, type RunEnd } from '#runtime/adapter.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import type { Engine } from '../index.ts';
import type { Answer, Turn } from './turn.ts';

/** The prefix of the key for the chat's last answered message. The chat's id follows. */
const ANSWERED_KEY = 'answered:';
const MESSAGES_MAX = 10;
const MESSAGE_MAX = 4000;

/** Records which message the turn has answered. A failure without any output is no answer, but a stop counts as one. */
export function noteAnswered({ store }: Engine, turn: Turn, answer: Answer, end: RunEnd): void {
  const messageId = answeredMessage(turn);
  const isAnswered = end.type === 'done' || isAborted(end) || answer.toolCalled || answer.text !== '';
  if (messageId && isAnswered) {
    skipDuringOutage(() => store.writeHeartbeat(ANSWERED_KEY + turn.chat.id, messageId));
  }
}

/** Returns the prompt with the unanswered messages before it. Returns it unchanged if there are none. */
export function withUnanswered({ store }: Engine, turn: Turn): string {
  const { chat, prompt } = turn;
  const messageId = answeredMessage(turn);
  if (!messageId) return prompt;
  const answered = store.readHeartbeat(ANSWERED_KEY + chat.id)?.value ?? null;
  const earlier = store.unansweredBefore(chat.id, messageId, answered, MESSAGES_MAX);
  if (earlier.length === 0) return prompt;
  const heading =
    'Auf diese früheren Nachrichten des Nutzers hast du noch nicht reagiert, weil norvd unterbrochen wurde oder du nicht starten konntest. Berücksichtige sie:';
  const list = earlier.map((said) => `- ${indented(Attachments.shortText(said), MESSAGE_MAX)}`);
  return sections(lines(heading, ...list), lines('Die neue Nachricht:', prompt));
}

/** The message of a plain chat turn. Rounds, calls and wake-ups have inputs of their own. */
function answeredMessage({ options: { group, call, wakeCall, messageId } }: Turn): string | null {
  return group || call || wakeCall ? null : (messageId ?? null);
}
