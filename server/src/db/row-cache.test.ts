/*
 * Checks that cached chat and task rows never outlive the data they were built from. The first
 * test compares the tables each row source declares with those its queries open, because the later
 * tests rely on those declarations to notice changes. The middle tests fill the cache through a
 * store's lists, change the data by a store call, a rolled-back transaction or a second
 * connection, and read the lists again. The last two count the ids passed to `read`, which shows
 * what was served from the cache and how large each read was.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type DB, openDb } from './open.ts';
import { RowCache } from './row-cache.ts';
import { CHAT_ROWS } from './store/chats.ts';
import { Store } from './store/index.ts';
import { readAhead } from './store/read-ahead.ts';
import { TASK_ROWS } from './store/tasks.ts';
import { testAgent, testRound, testStore, testTask } from './store/testing.ts';
import { testDb } from './testing.ts';

test.each([CHAT_ROWS, TASK_ROWS])(
  'the rows of each $name are watched in all tables they come from',
  (source) => {
    // An empty id list is enough, since only the SQL text passed to `prepare` matters here.
    // `tablesOf` calls the spied `prepare` too, but `flatMap` fixes its length at the start and so
    // doesn't visit those added calls.
    const db = testDb();
    const prepare = vi.spyOn(db, 'prepare');
    source.read(db, []);
    const read = prepare.mock.calls.flatMap(([sql]) => tablesOf(db, sql));
    // The sets must match exactly: an undeclared table would leave stale rows, and a declared
    // table that no query opens fails as well.
    expect(new Set(read)).toEqual(new Set(Object.keys(source.tables)));
  },
);

test('cached lists reflect every kind of change', () => {
  const store = testStore();
  const { agent, chat } = testAgent(store);
  const [agentId, chatId] = [agent.id, chat.id];
  const taskId = testTask(store, agentId, chatId, { status: 'done' });
  const lists = () => [store.chats(OWNER_ID).find(({ id }) => id === chatId), store.tasks(OWNER_ID)[0]];
  // Calling `lists` before the change puts the old rows in the cache, so a missed invalidation
  // shows up as an unchanged list. One of the two rows changing is enough; afterwards both must
  // equal what the single getters return.
  const follows = <T>(change: () => T): T => {
    const before = lists();
    const result = change();
    expect(lists()).not.toEqual(before);
    expect(lists()).toEqual([store.chat(chatId), store.task(taskId)]);
    return result;
  };

  follows(() => store.setTopic(chatId, 'Belege'));
  const { id: message } = follows(() => store.addMessage({ chatId, author: 'agent', status: 'streaming' }));
  const file = { id: 'att_1', chatId, name: 'a', mime: 'image/png', size: 1, path: '/a' };
  // Stays outside `follows`, as the lists are only expected to change once the file is bound to a
  // message.
  store.addAttachment({ ...file, kind: 'image' });
  follows(() => store.bindAttachment(file.id, message));
  follows(() => store.deleteAttachment(file.id));
  follows(() => store.saveStreamedText(message, chatId, 'Ich'));
  const runId = follows(() => store.startRun({ agentId, chatId, taskId, kind: 'short', runtime: 'mock' }));
  follows(() => store.bookCosts({ runId, agentId, model: null, tokensIn: 1, tokensOut: 1, usd: 1, eur: 1 }));
  follows(() => store.endRun(runId, 'done'));
  follows(() => store.updateTask(taskId, { title: 'Anders' }));
  const card = { type: 'result', taskId, title: 'Fertig', content: '', status: 'new' } as const;
  follows(() =>
    store.addMessage({ chatId, author: 'agent', taskId, card: { ...card, files: [], links: [] } }),
  );
});

test('rows read in a transaction that is rolled back are not cached', () => {
  const store = testStore();
  const { chat } = testAgent(store);
  const topic = () => store.chats(OWNER_ID).find(({ id }) => id === chat.id)?.topic;
  expect(topic()).toBeNull();
  // The error carries the topic read inside the transaction. Matching 'Verworfen' below therefore
  // proves that the uncommitted value was really read before the rollback.
  const failing = () => {
    store.setTopic(chat.id, 'Verworfen');
    throw new Error(topic() ?? '');
  };
  expect(() => store.transaction(failing)).toThrow('Verworfen');
  expect(topic()).toBeNull();
});

test('changes by another program invalidate the cache', () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-kept-'));
  // Needs a real file, because two `:memory:` databases would share nothing. The second `openDb`
  // finds the finished schema and has no migration to run.
  const [own, other] = [openDb(join(folder, 'norv.db')), openDb(join(folder, 'norv.db'))];
  onTestFinished(() => {
    for (const db of [own, other]) db.close();
    rmSync(folder, { recursive: true });
  });
  const store = new Store(own);
  store.bootstrap();
  expect(store.chats(OWNER_ID)).toMatchObject([{ title: 'Norvd' }]);
  other.exec("UPDATE chats SET title = 'Anders'");
  expect(store.chats(OWNER_ID)).toMatchObject([{ title: 'Anders' }]);
});

test('the lists are read ahead in small steps, and after that only what has changed is read', () => {
  const store = testStore();
  const { agent, chat } = testAgent(store);
  for (let i = 0; i < 120; i++) testTask(store, agent.id, store.newChat(agent.id, null, OWNER_ID).id);
  testRound(store, OWNER_ID, [], [agent.id]);
  const reads = [vi.spyOn(CHAT_ROWS, 'read'), vi.spyOn(TASK_ROWS, 'read')];
  onTestFinished(() => void vi.restoreAllMocks());
  const readSince = () => {
    const ids = reads.flatMap((read) => read.mock.calls.flatMap(([, ids]) => ids));
    for (const read of reads) read.mockClear();
    return ids;
  };

  // `Array.from` calls the mapper between two steps of the generator, and `readSince` clears the
  // calls it has counted, so each number belongs to one step.
  const steps = Array.from(readAhead(store, OWNER_ID), () => readSince().length);
  expect(Math.max(...steps)).toBe(50);
  store.setTopic(chat.id, 'Belege');
  expect([store.chats(OWNER_ID).length, store.tasks(OWNER_ID).length]).toEqual([123, 120]);
  expect(readSince()).toEqual([chat.id]);
  expect([...readAhead(store, OWNER_ID)]).toEqual([]);
});

test('the lists of all people stay cached, and rows that are no longer listed are dropped', () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const read = vi.fn((_db: DB, ids: readonly string[]) => ids.map((id) => ({ id })));
  const cache = new RowCache(testDb(), { name: 'test', read, idOf: ({ id }) => id, tables: {} });
  const list = (person: string) => Array.from({ length: 2000 }, (_, i) => `${person} ${i}`);
  // Loads a list in slices of 50 and returns how many rows were missing beforehand: 2000 for a new
  // person, 0 when all are cached.
  const load = (person: string) => {
    const missing = cache.missing(list(person));
    for (let from = 0; from < missing.length; from += 50) cache.get(missing.slice(from, from + 50));
    expect(cache.get(list(person))).toHaveLength(2000);
    return missing.length;
  };
  const people = ['Mia', 'Jonas', 'Lea', 'Emre'];
  expect(people.map(load)).toEqual([2000, 2000, 2000, 2000]);
  expect(people.map(load)).toEqual([0, 0, 0, 0]);

  vi.advanceTimersByTime(2 * 3_600_000);
  // Mia's rows are used again after the two hours and survive. Those of the other three are not,
  // so all 2000 of each are missing afterwards.
  expect([load('Mia'), load('Nora')]).toEqual([0, 2000]);
  expect(people.map((person) => cache.missing(list(person)).length)).toEqual([0, 2000, 2000, 2000]);
  // Reading ahead leaves nothing to be read at once.
  expect(Math.max(...read.mock.calls.map(([, ids]) => ids.length))).toBe(50);
});

/** The tables that a query opens, itself or through an index. */
function tablesOf(db: DB, sql: string): string[] {
  // For an index, `tbl_name` is the table it belongs to, so a root page of either kind leads to a
  // table name.
  const tableAt = db
    .prepare<[number], string>('SELECT tbl_name FROM sqlite_master WHERE rootpage = ?')
    .pluck();
  // `EXPLAIN` returns the query's bytecode instead of its rows, and `p2` of `OpenRead` is the root
  // page being opened. The query must take exactly one parameter, here an empty JSON list.
  return db
    .prepare<[string], { opcode: string; p2: number }>(`EXPLAIN ${sql}`)
    .all('[]')
    .flatMap(({ opcode, p2 }) => (opcode === 'OpenRead' ? (tableAt.get(p2) ?? []) : []));
}
