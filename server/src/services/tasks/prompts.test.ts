/*
 * Checks when `composePrompt` adds the time of a question to its answer, by moving `now` away from
 * the moment at which the card was stored.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { expect, test } from 'vitest';
import { messageTimeText } from '#base/time/berlin-time.ts';
import { testAgent, testStore, testTask } from '#db/store/testing.ts';
import { composePrompt } from './prompts.ts';

test('an answer names the day of its question, from which a "tomorrow" in it counts', () => {
  const store = testStore();
  const { agent, chat } = testAgent(store);
  const taskId = testTask(store, agent.id, chat.id);
  const question = 'Soll ich die Abholung für morgen um 9 bestellen?';
  const card: CardOf<'question'> = {
    type: 'question',
    taskId,
    question,
    options: [],
    freeText: true,
    status: 'answered',
  };
  const { id, created } = store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, card });
  // Only `card` ties the prompt to the question. A prompt from `norv` gets no label, so the text
  // stands alone or with the note.
  const promptAfter = (days: number) => {
    const now = new Date(Date.parse(created) + days * 86_400_000);
    return composePrompt({ store, now: () => now }, taskId, [{ from: 'norv', text: 'Ja', card: id }], []);
  };
  // On the same Berlin day, the note is left out.
  expect(promptAfter(0)).toBe('Ja');
  expect(promptAfter(3)).toBe(`Ja\n(Gefragt: ${messageTimeText(new Date(created))})`);
});
