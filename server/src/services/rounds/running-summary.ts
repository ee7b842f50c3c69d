/**
 * Maintains the running summary of a long round. Whenever a pass stops running and there are enough new messages, a
 * small model run writes a new summary from the last one and these messages. Agents that are new to the round read it
 * before the newest messages, and people see it in the round's panel.
 */

import type { Message } from '@norv/shared/records/message';
import { GROUP_SUMMARY_EVERY } from '@norv/shared/records/round';
import { messageTimeText } from '#base/time/berlin-time.ts';
import { retryUntilStored } from '#db/outage.ts';
import { emitChat } from './announce.ts';
import { summarizeConversation } from './conversation-summary.ts';
import { speakerName } from './people.ts';
import { quoted, readable } from './post/lines.ts';
import type { RoundsEngine } from './types.ts';

/** The largest number of messages since the last summary that are read. */
const MAX_MESSAGES = 200;
const LINE_MAX = 600;

/** Writes a summary in the background if the resting round has enough new messages. */
export function summarizeRoundSoon(engine: RoundsEngine, chatId: string): void {
  const { store, groups } = engine;
  const { summarizing } = groups.passes;
  if (summarizing.has(chatId) || store.groupMembers(chatId).length === 0) return;
  if (sinceSummary(engine, chatId).messages.length < GROUP_SUMMARY_EVERY) return;
  summarizing.add(chatId);
  // Use a separate queue. In the chat's own one, a person's next message would have to wait for the summary.
  engine.enqueue(`group-summary:${chatId}`, async () => {
    try {
      await summarize(engine, chatId);
    } finally {
      summarizing.delete(chatId);
    }
  });
}

async function summarize(engine: RoundsEngine, chatId: string): Promise<void> {
  const { store } = engine;
  const round = store.chatDeleted(chatId) ? null : store.chat(chatId);
  const { messages, previous } = sinceSummary(engine, chatId);
  const last = messages.at(-1);
  if (!round || !last || messages.length < GROUP_SUMMARY_EVERY) return;
  const text = await summarizeConversation(engine, {
    chatId,
    title: `Runde „${round.title}“`,
    lines: messages.map((message) => {
      const time = messageTimeText(new Date(message.created));
      return `[${time}] ${speakerName(engine, message)}: ${quoted(engine, message, LINE_MAX)}`;
    }),
    previous,
  });
  if (!text) return;
  // The next summary covers messages that arrived during the run, so store the last message that this one has read.
  const card = { type: 'group-summary', text, untilId: last.id, posts: messages.length } as const;
  const message = await retryUntilStored(() =>
    store.chatDeleted(chatId) ? null : store.addMessage({ chatId, author: 'system', card }),
  );
  if (!message) return;
  engine.emitMessage(message, false);
  emitChat(engine, chatId);
}

/** Returns the last summary and the conversation since then, oldest first. */
function sinceSummary(
  engine: RoundsEngine,
  chatId: string,
): { messages: Message[]; previous: string | null } {
  const { store } = engine;
  const card = store.lastGroupSummary(chatId)?.card;
  const last = card?.type === 'group-summary' ? card : null;
  const messages = store.messagesAfter(chatId, last?.untilId ?? null, MAX_MESSAGES);
  // Leave a post that is still being written, and everything after it, to the next summary.
  const unfinished = messages.findIndex(({ status }) => status === 'streaming');
  const finished = unfinished < 0 ? messages : messages.slice(0, unfinished);
  return {
    messages: readable(engine, chatId, finished),
    previous: last?.text ?? null,
  };
}
