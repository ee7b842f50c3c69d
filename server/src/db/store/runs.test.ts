/*
 * Exercises the life of a run in a store: start, time marks, booked costs, end, and the queries
 * that read it back. The helper `run` moves a faked clock on by one second before each start, so
 * the tests can tell runs apart by exact timestamps. The shared `store` is replaced before each
 * test, and the clock goes back to `START` with it.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Store } from './index.ts';
import type { NewRun } from './runs.ts';
import { putMessage, testAgent, testRound, testStore, testTask } from './testing.ts';

/**
 * Also the base of the time marks below, so an expected duration can be read off the offset from
 * it.
 */
const START = Date.parse('2026-03-15T12:00:00Z');
let store: Store;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: START });
  store = testStore();
});

afterEach(() => vi.useRealTimers());

const later = () => vi.advanceTimersByTime(1000);

/**
 * The clock moves first, so a test's first run starts at 12:00:01 and no two runs share a start.
 * Queries that sort by `start` therefore have one possible order.
 */
function run(values: Partial<NewRun> = {}): string {
  later();
  return store.startRun({ agentId: null, chatId: null, kind: 'short', runtime: 'mock', ...values });
}

test('ending a run again keeps its session and clears its error', () => {
  const { chat } = testAgent(store);
  const id = run({ chatId: chat.id });
  expect([store.runStatus(id), store.runChat(id)]).toEqual(['running', chat.id]);
  store.setSessionRef(chat.id, 'session');
  // The chat has a session, but the run is still open and has stored none, so the join on
  // `session_ref` finds nothing.
  expect(store.lastSessionRun(chat.id)).toBeNull();

  store.endRun(id, 'error', { sessionRef: 'session', error: 'Abgestürzt' });
  // Without options, `coalesce` keeps the stored session, while the error is overwritten with
  // null.
  store.endRun(id, 'done');
  expect(store.db.prepare('SELECT status, session_ref, error FROM runs').get()).toEqual({
    status: 'done',
    session_ref: 'session',
    error: null,
  });
  // Comparing an id with null matches no row in SQL, so a null run gives null just like an unknown
  // one.
  expect([store.runStatus('run_x'), store.runChat(null)]).toEqual([null, null]);
});

test('the last run on a session is the one that ended last', () => {
  const { chat } = testAgent(store);
  // They start at seconds 1, 2 and 3 and end at seconds 4, 3 and 5. `long` starts first but ends
  // last on session `a`, so sorting by start would pick the wrong run.
  const [long, short, other] = [run({ chatId: chat.id }), run({ chatId: chat.id }), run({ chatId: chat.id })];
  const firstCall = { input: 1, cacheRead: 2, cacheWrite: 3 };
  const usage = { model: null, tokensIn: 6, tokensOut: 1, usd: 0, eur: 0 };
  store.bookCosts({ runId: long, agentId: null, ...usage, firstCall });
  store.endRun(short, 'done', { sessionRef: 'a' });
  later();
  store.endRun(long, 'done', { sessionRef: 'a' });
  later();
  store.endRun(other, 'done', { sessionRef: 'b' });

  expect(store.lastSessionRun(chat.id)).toBeNull();
  // From here on the chat would resume `a`. That rules out `other`, although it ended last of all.
  store.setSessionRef(chat.id, 'a');
  expect(store.lastSessionRun(chat.id)).toEqual({
    sessionRef: 'a',
    ended: '2026-03-15T12:00:04.000Z',
    firstInput: 1,
    firstCacheRead: 2,
    firstCacheWrite: 3,
  });
});

test("an agent's last answer ignores failed and running turns and other agents' runs", () => {
  const { agent, chat } = testAgent(store);
  const own = { chatId: chat.id, agentId: agent.id };
  expect(store.lastShortRun(chat.id, agent.id)).toBeNull();
  // Only the first run counts, and it is also the oldest. If the query let one of the later ones
  // through, the result would be later than 12:00:01.
  for (const [status, values] of [
    ['done', own],
    ['done', { chatId: chat.id }],
    ['done', { ...own, kind: 'work' }],
    ['error', own],
    ['cancelled', own],
  ] as const) {
    store.endRun(run(values), status);
  }
  run(own);
  expect(store.lastShortRun(chat.id, agent.id)).toBe('2026-03-15T12:00:01.000Z');
});

test('the message of a call contains the costs of all its turns', () => {
  const { agent, chat } = testAgent(store);
  const messageId = putMessage(store, chat.id);
  const runIds = [1, 2].map((eur) => {
    const runId = run({ chatId: chat.id });
    store.bookCosts({ runId, agentId: agent.id, model: null, tokensIn: 10, tokensOut: 1, usd: eur, eur });
    return runId;
  });
  // The first run's id is passed twice. `ON CONFLICT DO NOTHING` drops the second link, so its
  // costs are not counted again.
  store.saveCall({
    agentId: agent.id,
    chatId: chat.id,
    messageId,
    start: '2026-03-15T12:00:00.000Z',
    end: '2026-03-15T12:01:00.000Z',
    durationMs: 60_000,
    turns: 2,
    interruptions: 0,
    costEur: 3,
    estimatedCostEur: 0.1,
    voice: null,
    runIds: [...runIds, runIds[0] ?? ''],
  });
  // Two runs with 10 + 1 tokens each give 22, and 1 + 2 euros give 3. A doubled link would give 33
  // tokens.
  expect(store.message(messageId)).toMatchObject({ costEur: 3, tokens: 22 });
});

describe('response times', () => {
  // `runTimings` skips runs without `queued_ms`, so this mark is what makes a run appear there.
  const measured = (values: Partial<NewRun> = {}) => {
    const id = run(values);
    store.setRunTiming(id, { queuedMs: START });
    return id;
  };

  test('a duration is null without its start or end, and never negative', () => {
    // Has no queue time and must be missing from the result.
    run();
    const warm = measured();
    store.setRunTiming(warm, { promptMs: START + 100, firstEventMs: START + 300, warm: true });
    // A second call leaves the earlier marks in place. The process was ready 10 ms before the
    // prompt was sent, so `startMs` would be 90 - 100 = -10 and is raised to 0.
    store.setRunTiming(warm, { spawnedMs: START - 5000, readyMs: START + 90 });
    store.endRun(warm, 'done');
    const cold = measured({ kind: 'norv' });
    // Without a prompt time, the spawn time takes its place: `prepMs` is 200 and `startMs` is 700
    // - 200 = 500. The run is never ended, so `totalMs` stays null.
    store.setRunTiming(cold, { spawnedMs: START + 200, readyMs: START + 700, firstTextMs: START + 900 });

    const common = { agentName: null, title: null };
    expect(store.runTimings()).toEqual([
      {
        ...common,
        id: cold,
        kind: 'norv',
        start: '2026-03-15T12:00:03.000Z',
        warm: null,
        totalMs: null,
        prepMs: 200,
        startMs: 500,
        firstEventMs: null,
        firstTextMs: 900,
      },
      {
        ...common,
        id: warm,
        kind: 'short',
        start: '2026-03-15T12:00:02.000Z',
        warm: true,
        totalMs: 2000,
        prepMs: 100,
        startMs: 0,
        firstEventMs: 300,
        firstTextMs: null,
      },
    ]);
  });

  test('return between 1 and 200 runs', () => {
    // One run more than the upper limit, so that the cap at 200 can be seen.
    for (let i = 0; i < 201; i++) measured();
    expect([0, 500].map((limit) => store.runTimings(limit).length)).toEqual([1, 200]);
  });

  test("contain no titles of other people's chats and no names of their private agents", () => {
    const mia = store.addUser('Mia');
    const { agent, chat } = testAgent(store);
    const own = testAgent(store, { name: 'Emil', visibility: 'private' }, OWNER_ID);
    const hers = testAgent(store, { name: 'Ida', visibility: 'private' }, mia);
    const miasChat = store.chatForAgent(agent.id, mia)?.id ?? '';
    // A work run shows the title of its task instead of the chat's, but only if the owner may see
    // the chat.
    const work = (agentId: string, chatId: string): Partial<NewRun> => ({
      agentId,
      chatId,
      kind: 'work',
      taskId: testTask(store, agentId, chatId),
    });
    // Each case pairs a run with what the owner gets to see of it. A work run without a task falls
    // back to the chat's title. One without a chat is judged by the chat of its task, so Mia's
    // title stays hidden there too. A round shows its title only if the owner takes part.
    const cases: [Partial<NewRun>, { agentName: string | null; title: string | null }][] = [
      [
        { agentId: agent.id, chatId: chat.id },
        { agentName: 'Ada', title: 'Ada' },
      ],
      [work(agent.id, chat.id), { agentName: 'Ada', title: 'Auftrag' }],
      [
        { ...work(agent.id, chat.id), taskId: null },
        { agentName: 'Ada', title: 'Ada' },
      ],
      [
        { agentId: own.agent.id, chatId: own.chat.id },
        { agentName: 'Emil', title: 'Emil' },
      ],
      [
        { agentId: agent.id, chatId: miasChat },
        { agentName: 'Ada', title: null },
      ],
      [work(agent.id, miasChat), { agentName: 'Ada', title: null }],
      [
        { ...work(agent.id, miasChat), chatId: null },
        { agentName: 'Ada', title: null },
      ],
      [work(hers.agent.id, hers.chat.id), { agentName: null, title: null }],
      [
        { agentId: agent.id, chatId: testRound(store, mia, [OWNER_ID]) },
        { agentName: 'Ada', title: 'Runde' },
      ],
      [
        { agentId: agent.id, chatId: testRound(store, mia) },
        { agentName: 'Ada', title: null },
      ],
    ];
    for (const [values] of cases) store.endRun(measured(values), 'done');

    // The newest run comes first, so reversing restores the order of `cases`.
    const timings = store.runTimings().reverse();
    expect(timings.map(({ agentName, title }) => ({ agentName, title }))).toEqual(
      cases.map(([, shown]) => shown),
    );
    // All runs are queued at `START` but begin at least a second later, so each total is positive
    // without being raised to 0.
    expect(timings.every(({ totalMs }) => totalMs !== null && totalMs > 0)).toBe(true);
  });
});
