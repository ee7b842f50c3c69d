/*
 * Checks when a card waiting in a delegated task leads to a notice in the CEO's chat with the
 * owner. `waitingQuestion` builds a fresh engine with one open question, `announce` reports it,
 * and `news` reads the cards that arrived in the CEO's chat. The tests cover repeated calls, the
 * conditions that suppress a notice, and a failed write.
 */
import type { Card } from '@norv/shared/records/cards';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { ensureCeo } from './index.ts';
import { announceTaskNews } from './task-news.ts';

/** A question that waits in Ada's task, which the CEO delegated unless `delegatedBy` says otherwise. */
function waitingQuestion(delegatedBy: string | null = CEO_ID) {
  const test = testEngine();
  const { engine } = test;
  const { store, workspaceId } = engine;
  ensureCeo(engine);
  const { agent, chat } = testAgent(store);
  const ceoChat = store.norvChat(CEO_ID, OWNER_ID)!;
  const task = store.createTask({
    workspaceId,
    title: 'Preise',
    description: '',
    agentId: agent.id,
    chatId: chat.id,
    delegatedBy,
  });
  // Drops the events of the setup so far, so that the first test can compare the whole list.
  test.events.length = 0;
  const card: Card = {
    type: 'question',
    taskId: task.id,
    question: 'Netto?',
    options: [],
    freeText: true,
    status: 'open',
  };
  const message = store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, card });
  return {
    ...test,
    store,
    agent,
    ceoChat,
    task,
    card,
    message,
    announce: (event: 'question' | 'approval' = 'question') =>
      announceTaskNews(engine, task.id, event, message.id),
    news: () => store.messages(ceoChat.id).map((notice) => notice.card),
  };
}

it('announces a card once, without moving the conversation up for clients', () => {
  const { announce, news, task, message, events } = waitingQuestion();
  announce();
  announce();
  expect(news()).toEqual([
    { type: 'task-news', forTask: task.id, event: 'question', refMessageId: message.id },
  ]);
  // Two calls lead to one new message and no event that updates the chat itself.
  expect(events.map(({ type }) => type)).toEqual(['message.new']);
});

it('announces nothing about other tasks, decided cards, incognito agents or steps of missions', () => {
  for (const delegatedBy of [null, 'agt_bo']) {
    const other = waitingQuestion(delegatedBy);
    other.announce();
    expect(other.news()).toEqual([]);
  }

  const { announce, news, store, agent, message, card, engine, ceoChat } = waitingQuestion();
  // The event has to fit the card: an approval is reported here, but the message holds a question.
  announce('approval');
  store.updateMessage(message.id, { card: { ...card, status: 'answered' } as Card });
  announce();
  // Each condition is undone before the next one is set, so every call is stopped by a single
  // cause.
  store.updateMessage(message.id, { card });
  store.setAgentIncognito(agent.id, true);
  announce();
  store.setAgentIncognito(agent.id, false);
  const step = vi.spyOn(engine.missions, 'stepOfTask').mockReturnValue({ missionId: 'mis', stepId: 's1' });
  announce();
  step.mockRestore();
  store.updateNorvChat(ceoChat.id, { archived: true });
  announce();
  expect(news()).toEqual([]);
  store.updateNorvChat(ceoChat.id, { archived: false });
  announce();
  // The same card is announced now, which shows that the suppressed attempts did not use up its
  // one notice.
  expect(news()).toHaveLength(1);
});

it('keeps the notice possible when storing its message fails', () => {
  const { announce, news, store } = waitingQuestion();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Fails a single call, after the setup has already stored the question.
  const addMessage = vi.spyOn(store, 'addMessage').mockImplementationOnce(() => {
    throw new Error('disk');
  });
  announce();
  expect(warn).toHaveBeenCalledOnce();
  addMessage.mockRestore();
  announce();
  // The failed attempt must not count as announced, else the second call would stay silent.
  expect(news()).toHaveLength(1);
});
