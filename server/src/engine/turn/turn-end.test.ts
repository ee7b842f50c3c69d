/*
 * Ends turns with `finishAnswer` on a test store and checks what is left behind: the message, the
 * run's row, the booked costs and the emitted events. Most cases start from a half-streamed answer
 * built by one helper and differ in the final event, which is null for a run that ended without
 * one. The last test books costs directly, to see who is warned when the limit is reached.
 */
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { statement } from '#db/statements.ts';
import { testAgent, testProject } from '#db/store/testing.ts';
import { abortedEnd, type RunEnd } from '#runtime/adapter.ts';
import type { PushService } from '#services/devices/push/index.ts';
import { testEngine } from '../testing.ts';
import { finishAnswer } from './turn-end.ts';

/**
 * One dollar is booked as 0.86 euros, which is where that figure in the expectations comes from.
 */
const usage = { tokensIn: 10, tokensOut: 5, usd: 1, model: 'sonnet' };
const done: RunEnd = { type: 'done', text: 'Ganz', usage, sessionRef: 'ses_1' };
/**
 * The raw messages of failed runs. The run's row keeps them unchanged, while the chat gets a
 * German sentence instead.
 */
const overBudget = 'Reached maximum budget ($0.31)';
const noInternet = "API Error: Can't reach the API server — check your internet or DNS (EAI_AGAIN)";
const noAnswer = 'stream disconnected before completion: error sending request for url (http://127.0.0.1/)';

/** Creates a turn that has just started streaming. */
function answering(inProject = false) {
  const test = testEngine();
  const { store } = test.engine;
  const { agent, chat: direct } = testAgent(store);
  const chat = inProject ? store.newChat(agent.id, testProject(store, 'prj_1'), OWNER_ID) : direct;
  // Run and message go straight into the store without emitting anything, so `events` later holds
  // only what the end of the turn caused.
  const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
  const bubble = store.addMessage({
    chatId: chat.id,
    author: 'agent',
    agentId: agent.id,
    status: 'streaming',
    runId,
  });
  const finish = (text: string, end: RunEnd | null, finalText?: string) =>
    finishAnswer(test.engine, runId, agent.id, bubble.id, text, end, finalText);
  // Queries the row anew on each call, so a test sees the state at that moment.
  const run = () =>
    statement<{ status: string; error: string | null; session_ref: string | null }>(
      store.db,
      'SELECT status, error, session_ref FROM runs WHERE id = ?',
    ).get(runId);
  return { ...test, store, chat, runId, bubble, finish, run };
}

describe('the end of a turn', () => {
  it.each([
    ['prefers the text of the final event', 'Gestreamt', done, undefined, 'Ganz'],
    [
      'keeps the streamed text if the final event has none',
      'Gestreamt',
      { ...done, text: '' },
      undefined,
      'Gestreamt',
    ],
    ['uses `finalText` even if it is empty', 'Gestreamt', done, '', ''],
  ])('%s', (_case, text, end, finalText, shown) => {
    // An empty `finalText` still wins over the event's text, so only undefined counts as not
    // given. An empty text in the event, by contrast, falls back to what was streamed.
    const { store, events, chat, bubble, finish, run } = answering();
    finish(text, end, finalText);
    expect(store.message(bubble.id)).toMatchObject({ text: shown, status: 'done', costEur: 0.86 });
    expect(run()).toMatchObject({ status: 'done', session_ref: 'ses_1' });
    // Matching a whole array also fixes its length and order: first the message, then the costs,
    // then the chat that is no longer running.
    expect(events).toMatchObject([
      { type: 'message.updated', message: { id: bubble.id, text: shown } },
      { type: 'costs.updated', costs: { monthEur: 0.86 } },
      { type: 'chat.updated', chat: { id: chat.id, running: false } },
    ]);
  });

  it('announces the new costs of the chat’s project', () => {
    const { events, finish } = answering(true);
    finish('', done);
    expect(events).toContainEqual(
      expect.objectContaining({
        type: 'project.updated',
        project: expect.objectContaining({ id: 'prj_1', monthlyCostEur: 0.86 }),
      }),
    );
  });

  it.each([
    ['cancelled, without a word', 'Halb', abortedEnd(), 'Halb', 'cancelled', 'abgebrochen'],
    [
      'nothing was said',
      '',
      null,
      'Fehler: Lauf ohne Ergebnis beendet',
      'error',
      'Lauf ohne Ergebnis beendet',
    ],
    [
      'the answer has reached its cap, without the amount',
      'Halb',
      { type: 'error', message: overBudget, usage },
      'Halb\n\n_Diese Antwort wurde angehalten, weil sie viel gekostet hat. Ist sie nicht fertig, schreib „weiter“._',
      'error',
      overBudget,
    ],
    [
      'the internet is gone, in German',
      'Halb',
      { type: 'error', message: noInternet, isUnreachable: true },
      'Halb\n\n_Fehler: das Modell ist nicht zu erreichen, vielleicht fehlt das Internet_',
      'error',
      noInternet,
    ],
    [
      'Codex gets no answer, in German',
      '',
      { type: 'error', message: noAnswer, isUnreachable: true },
      'Fehler: das Modell antwortet gerade nicht',
      'error',
      noAnswer,
    ],
  ] as [string, string, RunEnd | null, string, string, string][])(
    'shows and stores the reason: %s',
    (_case, text, end, shown, status, error) => {
      const { store, bubble, finish, run } = answering();
      // Streamed text is kept and the reason follows as its own paragraph. Without streamed text
      // the reason stands alone, and a cancelled answer gets no reason in the chat at all.
      finish(text, end);
      expect(store.message(bubble.id)).toMatchObject({ text: shown, status });
      expect(run()).toMatchObject({ status, error });
      // A failed run still costs money if its end reports usage: the capped answer books 0.86
      // euros, a null end books nothing.
      expect(store.monthSpentEur()).toBe(end && 'usage' in end ? 0.86 : 0);
    },
  );
});

it('stores costs and answer together or not at all', () => {
  const { store, bubble, finish, run } = answering();
  // Stands for a process that dies halfway through the end of a turn. Nothing may remain from the
  // other writes, or costs would be booked for an answer that still counts as streaming.
  store.updateMessage = () => {
    throw new Error('killed');
  };
  expect(() => finish('Ganz', done)).toThrow('killed');
  expect(store.monthSpentEur()).toBe(0);
  expect(run()?.status).toBe('running');
  expect(store.message(bubble.id)?.status).toBe('streaming');
});

describe('the cost limit', () => {
  it('warns only the owner, and once per level', () => {
    const { engine, store, runId, eventsOf } = answering();
    const noticed: Message[] = [];
    engine.push = { notice: (message) => noticed.push(message) } as Partial<PushService> as PushService;
    // A second person, who must not hear about the costs. The last expectation looks through all
    // of her chats.
    const member = store.addUser('Mia');
    // `bookCosts` takes dollars, so the amount is converted back for the test to count in euros.
    const book = (eur: number) =>
      engine.bookCosts(runId, null, { usage: { ...usage, usd: eur / 0.86 }, sessionRef: null });

    book(7);
    expect(eventsOf('message.new')).toEqual([]);
    // Brings the sum from 7 to 10.50 euros, past the limit of 10. The next booking raises it to
    // 11.50, which is still the same level and must not warn again.
    book(3.5);
    book(1);
    const main = store.norvChat(null, OWNER_ID);
    expect(eventsOf('message.new').map(({ message }) => message)).toMatchObject([
      {
        chatId: main?.id,
        text: expect.stringMatching(/^Die Kostengrenze ist erreicht: 10,50 € von 10,00 €/),
      },
    ]);
    expect(noticed).toHaveLength(1);
    expect(store.chats(member).flatMap(({ id }) => store.messages(id))).toEqual([]);
  });
});
