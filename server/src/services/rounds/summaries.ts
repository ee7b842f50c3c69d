/**
 * The running summary of a long round. Whenever a pass stops running and enough has been said since the last summary, a
 * small model run writes the next one, which continues it. Agents that are new to the round read it before the newest
 * messages, and people in the round's panel.
 */

import { clockFormat } from '@norv/shared/format';
import type { Message } from '@norv/shared/records/message';
import { GROUP_SUMMARY_EVERY } from '@norv/shared/records/round';
import { untilStored } from '#db/outage.ts';
import { emitChat } from './announce.ts';
import { speakerName } from './people.ts';
import { quoted, visible } from './post/lines.ts';
import { summarizeConversation } from './summarize.ts';
import type { RoundsEngine } from './types.ts';

/** The most messages since the last summary that are read. */
const MAX_MESSAGES = 200;
const LINE_MAX = 600;

/** Offers a resting round for a summary, which is then written in the background. */
export function summarizeSoon(engine: RoundsEngine, chatId: string): void {
  const { store, groups } = engine;
  const { summarizing } = groups.passes;
  if (summarizing.has(chatId) || store.groupMembers(chatId).length === 0) return;
  if (sinceSummary(engine, chatId).messages.length < GROUP_SUMMARY_EVERY) return;
  summarizing.add(chatId);
  // In the chat's own queue, a person's next message would have to wait for the summary.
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
      const time = clockFormat.format(new Date(message.created));
      return `[${time}] ${speakerName(engine, message)}: ${quoted(engine, message, LINE_MAX)}`;
    }),
    previous,
  });
  if (!text) return;
  // Messages that came during the run count for the next summary, so this one ends with the last message that it read.
  const card = { type: 'group-summary', text, untilId: last.id, posts: messages.length } as const;
  const message = await untilStored(() =>
    store.chatDeleted(chatId) ? null : store.addMessage({ chatId, author: 'system', card }),
  );
  if (!message) return;
  engine.emitMessage(message, false);
  emitChat(engine, chatId);
}

/** The conversation since the last summary, oldest first, and that summary. */
function sinceSummary(
  engine: RoundsEngine,
  chatId: string,
): { messages: Message[]; previous: string | null } {
  const { store } = engine;
  const card = store.lastGroupSummary(chatId)?.card;
  const last = card?.type === 'group-summary' ? card : null;
  const messages = store.messagesAfter(chatId, last?.untilId ?? null, MAX_MESSAGES);
  // A post that is still being written belongs to the next summary, with all that follows it.
  const unfinished = messages.findIndex(({ status }) => status === 'streaming');
  const finished = unfinished < 0 ? messages : messages.slice(0, unfinished);
  return {
    messages: finished.filter((message) => visible(engine, message)),
    previous: last?.text ?? null,
  };
}
