/*
 * Tests how steps and screenshots are stored, read back and deleted, with a store set up before
 * each test. The clock stands still, so rows of one test share their time and their order rests on
 * the order of insertion.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { valueStatement } from '../statements.ts';
import type { Store } from './index.ts';
import { type NewStep, QUESTION_SCREEN } from './steps.ts';
import { putMessage, testAgent, testRound, testStore, testTask } from './testing.ts';

let store: Store;
let agentId: string;
let chatId: string;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
  store = testStore();
  const { agent, chat } = testAgent(store);
  agentId = agent.id;
  chatId = chat.id;
});

afterEach(() => vi.useRealTimers());

/**
 * Starts a run for every step. For a step without a task, only this run leads to the chat.
 */
function add(taskId: string | null, values: Partial<NewStep> = {}, chat = chatId) {
  const runId = store.startRun({ agentId, chatId: chat, taskId, kind: 'work', runtime: 'mock' });
  return store.addStep({
    runId,
    taskId,
    tool: 'Bash',
    effect: 'internal',
    summary: '',
    decision: 'auto',
    ...values,
  });
}

const inputOf = (step: string) =>
  valueStatement<string | null>(store.db, 'SELECT input FROM steps WHERE id = ?').get(step);

test('the stored input of a step is masked and shortened', () => {
  // Masks only for the owner, so the results show for whom `addStep` masked the text.
  store.secretMask = (text, person) => (person === OWNER_ID ? text.replaceAll('geheim', '***') : text);
  const taskId = testTask(store, agentId, chatId);
  const long = add(taskId, { summary: 'Ruft geheim auf', input: { a: 'geheim'.repeat(10_000), b: 1 } });
  expect(long.summary).toBe('Ruft *** auf');
  // Masking comes before cutting: the 30,000 asterisks are cut so that 19,994 follow the 6
  // characters of `{"a":"`. Cutting first would leave fewer than 10,000.
  expect(inputOf(long.id)).toBe(`{"a":"${'*'.repeat(20_000 - 6)}`);
  // A missing input is stored as SQL NULL, an explicit null as the JSON text `null`.
  expect([add(taskId).id, add(taskId, { input: null }).id].map(inputOf)).toEqual([null, 'null']);

  const inRound = testRound(store, OWNER_ID, [store.addUser('Mia')]);
  expect(add(null, { summary: 'geheim' }, inRound).summary).toBe('geheim');
  expect(store.steps(taskId)).toHaveLength(3);
  expect(store.steps(taskId)[0]).toEqual(long);
});

test("a supplement refers only to a message that the task's own person wrote", () => {
  const mia = store.addUser('Mia');
  const round = testRound(store, OWNER_ID, [mia]);
  const taskId = testTask(store, agentId, round, { requestedBy: mia });
  const [hers, owners] = [mia, OWNER_ID].map((userId) => putMessage(store, round, { userId }));
  const supplement = (messageId: unknown, more: object = {}, tool = 'supplement') =>
    add(taskId, { tool, input: { messageId, ...more } }, round).ref;

  expect(supplement(hers)).toBe(hers);
  expect(supplement(owners)).toBeUndefined();
  expect(supplement(hers, {}, 'Bash')).toBeUndefined();
  // The long text pushes the JSON past 20,000 characters. What is stored ends in the middle of a
  // string and no longer parses, although `messageId` comes first.
  expect(supplement(hers, { text: 'x'.repeat(30_000) })).toBeUndefined();
  expect(store.steps(taskId).map(({ ref }) => ref)).toEqual([hers, undefined, undefined, undefined]);
});

test('old screenshots are listed for deletion, except those of questions', () => {
  const taskId = testTask(store, agentId, chatId);
  // Numbers 1 and 5 become screenshots of questions.
  const shots = Array.from({ length: 8 }, (_, i) =>
    store.addScreen({
      taskId,
      agentId,
      title: i % 4 === 1 ? QUESTION_SCREEN : `Seite ${i}`,
      path: `/${i}.jpg`,
    }),
  );
  const elsewhere = store.addScreen({ taskId: null, agentId, title: 'Chat', path: '/chat.jpg' });
  expect(elsewhere).not.toHaveProperty('path');

  const old = store.oldScreens(taskId, 3);
  // Without the questions, the order from the newest is 7, 6, 4, 3, 2, 0. The first three are
  // kept.
  expect(old.map(({ path }) => path)).toEqual(['/3.jpg', '/2.jpg', '/0.jpg']);
  for (const { id } of old) store.deleteScreen(id);
  expect(store.screens({ taskId, agentId })).toEqual([1, 4, 5, 6, 7].map((i) => shots[i]));
  // The limit takes the two newest, which are then turned round to oldest first.
  expect(store.screens({ agentId }, 2)).toEqual([shots[7], elsewhere]);

  const [kept, gone] = [shots[7]?.id ?? '', shots[0]?.id ?? ''];
  expect([store.screenTask(kept), store.screenPath(kept)]).toEqual([taskId, '/7.jpg']);
  expect([store.screenTask(gone), store.screenPath(gone)]).toEqual([null, null]);
});
