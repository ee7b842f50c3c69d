/** Converts a round's messages into text for its agents, its moderator and its summary. */

import { plainMentions } from '@norv/shared/messages/mentions';
import type { Message } from '@norv/shared/records/message';
import { cut, singleLine, truncate } from '@norv/shared/text';
import { Attachments } from '#services/files/attachments/index.ts';
import type { RoundsEngine } from '../types.ts';

const RESULT_MAX = 900;

/** Cards about the round itself, which are not part of the conversation. */
const QUIET_CARDS = new Set<unknown>(['group-note', 'group-paused', 'group-summary']);

/** Whether a message is part of the conversation. Failed posts are included, with their error as text. */
export function visible(engine: Pick<RoundsEngine, 'store'>, message: Message): boolean {
  if (message.status === 'streaming' || QUIET_CARDS.has(message.card?.type)) return false;
  return lineText(engine, message) !== '';
}

/**
 * Returns the messages that the moderator and the summary read. A vendor would refuse any prompt that quotes what it has
 * refused before.
 */
export function readable(
  engine: Pick<RoundsEngine, 'store'>,
  chatId: string,
  messages: readonly Message[],
): Message[] {
  const refused = engine.store.refusedMessages(chatId);
  return messages.filter((message) => visible(engine, message) && !refused.includes(message.id));
}

/**
 * Returns a message or card as text. Mentions are still tokens, and nothing is escaped. The result of a task or a work
 * round is shortened to one line unless `isWhole` is set.
 */
export function lineText({ store }: Pick<RoundsEngine, 'store'>, message: Message, isWhole = false): string {
  const { card, text } = message;
  const resultText = (content: string) => (isWhole ? content : truncate(singleLine(content), RESULT_MAX));
  switch (card?.type) {
    case undefined:
      return Attachments.shortText(message);
    case 'task': {
      const task = store.task(card.taskId);
      if (!task) return '[Auftrag]';
      return `[Auftrag „${task.title}“ ${TASK_STATES[task.status] ?? task.status}, id ${task.id}]`;
    }
    case 'result': {
      const files = card.files.map(({ path, name }) => path || name).join(', ');
      return `[Ergebnis „${card.title}“] ${resultText(card.content)}${files && ` · Dateien: ${files}`}`;
    }
    case 'artifact':
      return `[Artefakt „${card.title}“]${text && ` ${text}`}`;
    case 'round-result': {
      const results = card.results.join('; ');
      const head = `[Arbeitsrunde abgeschlossen — Ziel „${card.goal}“]`;
      return `${head} ${resultText(card.summary)}${results && ` · Ergebnisse: ${results}`}`;
    }
    default:
      return text;
  }
}

const TASK_STATES: Partial<Record<string, string>> = { done: 'fertig', running: 'läuft' };

/** Returns the beginning of a message as one line, with "@Name" for each mention. */
export function quoted(engine: Pick<RoundsEngine, 'store'>, message: Message, max: number): string {
  // Cut first, because a message can have hundreds of thousands of characters.
  const start = cut(lineText(engine, message), max * 10);
  return truncate(singleLine(plainMentions(start)), max);
}
