/*
 * Exercises the project methods of the store against a database: indexing and archiving, counts
 * and costs, who sees which chats and tasks, and moving records between projects. Before each
 * test, a store with two agents and a chat is set up and the clock is stopped, so dates change
 * only where a test moves them. Tests write through store methods and read the result back through
 * others; helpers use plain SQL where a row must be put straight into a project or counted per
 * table. In the move tests, `fill` plants records and `rows` counts them on both sides, which
 * shows what moved and what stayed.
 */
import type { Card } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { statement, valueStatement } from '../statements.ts';
import type { Store } from './index.ts';
import { putMessage, testAgent, testProject, testRound, testStore, testTask } from './testing.ts';

let store: Store;
let ada: string;
let bo: string;
let chatId: string;

beforeEach(() => {
  // Only `Date` is faked, so real timers keep running. The fixed date also decides which month the
  // cost sums cover.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
  store = testStore();
  const { agent, chat } = testAgent(store);
  ada = agent.id;
  chatId = chat.id;
  bo = testAgent(store, { name: 'Bo' }).agent.id;
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

function task(project: string, values: { status?: string; chatId?: string | null } = {}): string {
  // `??` treats a null `chatId` like a missing one: both fall back to the chat from the setup.
  const taskId = testTask(store, ada, values.chatId ?? chatId, values);
  // Sets the project by SQL alone, without `moveTaskToProject`, so the task's chat keeps its own
  // project.
  statement(store.db, 'UPDATE tasks SET project_id = ? WHERE id = ?').run(project, taskId);
  return taskId;
}

function book(taskId: string, eur: number): void {
  // The run must carry the task, because `moveTaskToProject` finds the costs of a task through
  // `runs.task_id`.
  const runId = store.startRun({ agentId: ada, chatId: null, taskId, kind: 'work', runtime: 'mock' });
  store.bookCosts({ runId, agentId: ada, model: null, tokensIn: 0, tokensOut: 0, usd: eur, eur });
}

describe('the index', () => {
  test('stores the content of the project file, with the lead first and only once', () => {
    const carl = testAgent(store, { name: 'Carl' }).agent.id;
    // `projectIndex` puts the lead before the members in a Set: ada, carl, ada, bo, carl becomes
    // ada, carl, bo. Ada is stored once, as lead, and therefore doesn't appear among the members.
    testProject(store, 'prj_1', { lead: ada, members: [carl, ada, bo, carl], goal: 'Ziel' });
    expect(store.project('prj_1')).toMatchObject({ lead: ada, members: [carl, bo], goal: 'Ziel' });
    expect(store.projectAgentIds('prj_1')).toEqual([ada, carl, bo]);

    store.projectError('prj_1', 'Zeile 3');
    // Indexing the same id again takes the upsert's conflict branch, which replaces the content,
    // clears `config_error` and rewrites the agents.
    testProject(store, 'prj_1', { members: [bo] });
    expect(store.project('prj_1')).toMatchObject({ lead: null, members: [bo], goal: '', configError: null });

    // An unknown parent project makes the update fail, and the agents stay unchanged.
    expect(() => testProject(store, 'prj_1', { parentId: 'prj_none' })).toThrow();
    expect(store.projectAgentIds('prj_1')).toEqual([bo]);
  });

  test("returns the path without the device's prefix, also for the same folder on two devices", () => {
    const folder = { path: '/Users/ida/Haus', location: 'external' as const };
    testProject(store, 'prj_1', { ...folder, deviceId: 'dev_1' });
    testProject(store, 'prj_2', { ...folder, deviceId: 'dev_2' });
    testProject(store, 'prj_3', folder);
    // The stored paths are "/Users/ida/Haus", "dev_1:/Users/ida/Haus" and "dev_2:/Users/ida/Haus".
    // The prefix keeps them unique, so none is renamed, and "/" sorts before "d", which puts the
    // project without a device first. Depth is 0 for folders outside the data folder, however long
    // the path.
    expect(store.projects().map(({ path, deviceId, depth }) => [path, deviceId, depth])).toEqual([
      ['/Users/ida/Haus', null, 0],
      ['/Users/ida/Haus', 'dev_1', 0],
      ['/Users/ida/Haus', 'dev_2', 0],
    ]);
  });

  test('restores an archived project whose path another project has taken', () => {
    const first = testProject(store, 'prj_1', { path: 'haus', lead: ada });
    const chat = store.newChat(ada, first, OWNER_ID).id;
    const work = task(first);
    store.projectUi(first, { pinned: true, sortOrder: 1.5 });
    store.archiveProject(first);
    // The second call must change nothing. Without the condition `archived IS NULL`, the path
    // "haus#prj_1" would get "#prj_1" appended again.
    store.archiveProject(first);
    expect([store.projectArchived(first), store.projectAgentIds(first)]).toEqual([true, []]);
    expect(store.projects()).toEqual([]);

    testProject(store, 'prj_2', { path: 'haus' });
    // Indexing an archived id restores it. The upsert doesn't touch pin and sort order, so they
    // keep the values set before archiving.
    testProject(store, first, { path: 'garten', lead: ada });
    expect(store.projects().map(({ id, path, pinned, sortOrder }) => [id, path, pinned, sortOrder])).toEqual([
      [first, 'garten', true, 1.5],
      ['prj_2', 'haus', false, 0],
    ]);
    // Chats and tasks refer to the project by id, so neither archiving nor a new path detaches
    // them.
    expect(store.chatsInProject([first], OWNER_ID).map(({ id }) => id)).toEqual([chat]);
    expect(store.tasksInProject([first], null).map(({ id }) => id)).toEqual([work]);

    // A project that moves to another project's path takes it over.
    testProject(store, 'prj_2', { path: 'garten' });
    expect(store.project('prj_2')?.path).toBe('garten');
    expect(store.project(first)?.path).toBe('garten#prj_1');
  });

  test('returns the git warning of a root project also for its sub-projects', () => {
    testProject(store, 'prj_1', { path: 'haus' });
    testProject(store, 'prj_2', { path: 'haus/dach', parentId: 'prj_1' });
    testProject(store, 'prj_3', { path: 'haus', location: 'external' as const, deviceId: 'dev_1' });
    store.setGitWarning('haus', 'Abgelehnt');
    // A warning is looked up by the first folder of the path, so "haus/dach" finds the one for
    // "haus". The external project gets none although its path reads the same; it comes first
    // because it is stored as "dev_1:haus".
    expect(store.projects().map(({ id, depth, gitWarning }) => [id, depth, gitWarning])).toEqual([
      ['prj_3', 0, null],
      ['prj_1', 0, 'Abgelehnt'],
      ['prj_2', 1, 'Abgelehnt'],
    ]);
    store.setGitWarning('haus', null);
    expect(store.project('prj_2')?.gitWarning).toBeNull();
  });
});

test('a project has the same counts and costs alone as in the list', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  const [house, garden] = [testProject(store, 'prj_1'), testProject(store, 'prj_2')];
  // This is 23:59:59 on 28 February in Berlin, one second before the local month ends. The next
  // booking falls on 1 March there, although it is still February in UTC.
  vi.setSystemTime('2026-02-28T22:59:59Z');
  const done = task(house, { status: 'done' });
  book(done, 1);
  vi.setSystemTime('2026-02-28T23:00:00Z');
  book(done, 2);
  for (const status of ['new', 'running', 'running', 'waiting', 'blocked', 'paused']) task(house, { status });
  const mia = store.addUser('Mia');
  book(task(house, { status: 'waiting', chatId: store.newChat(ada, null, mia).id }), 4);
  book(task(garden), 8);

  // Running counts one new and two running tasks. Waiting counts one waiting, one blocked and
  // Mia's waiting task, since these figures don't depend on a person; done and paused count in
  // neither. The costs are 2 + 4 = 6, because the 1 was booked in February.
  const figures = { running: 3, waiting: 3, monthlyCostEur: 6 };
  expect(store.project(house)).toMatchObject(figures);
  expect(store.projects()).toMatchObject([figures, { running: 1, waiting: 0, monthlyCostEur: 8 }]);
  expect(store.projects()[0]).toEqual(store.project(house));
});

test('chats and tasks in projects are visible only to their people', () => {
  const [house, garden] = [testProject(store, 'prj_1'), testProject(store, 'prj_2')];
  const mia = store.addUser('Mia');
  const miasChat = store.newChat(ada, house, mia).id;
  const ownersChat = store.newChat(ada, house, OWNER_ID).id;
  const tasks = [miasChat, ownersChat, testRound(store, OWNER_ID, [mia])].map((chat) => {
    // Gives the three tasks different change times, so that the order newest first is well
    // defined.
    vi.advanceTimersByTime(1000);
    return task(house, { chatId: chat });
  });
  task(garden);

  expect(store.chatsInProject([house, garden], mia).map(({ id }) => id)).toEqual([miasChat]);
  expect(store.chatsInProject([house], null)).toHaveLength(2);
  expect(store.chatsInProject([], null)).toEqual([]);
  // Mia sees the task in the round she belongs to and the one in her own chat, but neither the one
  // in the owner's chat nor the one in the garden.
  expect(store.tasksInProject([house, garden], mia).map(({ id }) => id)).toEqual([tasks[2], tasks[0]]);
  expect(store.tasksInProject([house], mia, 1).map(({ id }) => id)).toEqual([tasks[2]]);
  expect([store.taskCount([house, garden]), store.taskCount([])]).toEqual([4, 0]);
});

describe('moving', () => {
  const result = (taskId: string, path: string): Card => ({
    type: 'result',
    taskId,
    title: 'Fertig',
    content: '',
    files: [{ name: path, path }],
    links: [],
    status: 'new',
  });

  /** Creates a task in `from` with every kind of record that can belong to it. */
  function fill(from: string): { taskId: string; messageId: string; artifactId: string } {
    const taskId = task(from);
    const artifactId = `art_${taskId}`;
    book(taskId, 1);
    const artifact = { id: artifactId, agentId: ada, chatId, taskId, title: 'Plan' };
    store.createArtifact({ ...artifact, kind: 'markdown', path: '/v1', bytes: 1 });
    // Two of these entries belong to the task, directly or through its artifact; the third belongs
    // to the project and must stay when only the task moves.
    for (const [type, source] of [
      ['task', taskId],
      ['artifact', artifactId],
      ['project_file', from],
    ]) {
      statement(
        store.db,
        `INSERT INTO chunks (id, workspace_id, source_type, source_id, project_id, heading, text, hash, time)
         VALUES (@id, 'ws', @type, @source, @from, '', 'Text', @id, '')`,
      ).run({ id: `${taskId}${type}`, type: type ?? '', source: source ?? '', from });
    }
    statement(
      store.db,
      `INSERT INTO memory_entries (id, workspace_id, scope, project_id, kind, text, source_type, valid_from, created)
       VALUES (?, 'ws', 'project', ?, 'fact', 'Fakt', 'agent', '', '')`,
    ).run(`mem_${taskId}`, from);
    return { taskId, artifactId, messageId: putMessage(store, chatId, { card: result(taskId, 'a.md') }) };
  }

  /** The number of records of each kind that belong to a project. */
  function rows(project: string): Record<string, number> {
    const tables = ['tasks', 'chats', 'costs', 'artifacts', 'memory_entries', 'chunks'];
    return Object.fromEntries(
      tables.map((table) => {
        // A table name can't be bound as a parameter, so it is inserted from the fixed list above.
        const sql = `SELECT count(*) FROM ${table} WHERE project_id = ?`;
        return [table, valueStatement<number>(store.db, sql).get(project) ?? 0];
      }),
    );
  }

  const NOTHING = { tasks: 0, chats: 0, costs: 0, artifacts: 0, memory_entries: 0, chunks: 0 };

  test('a moved task takes its own records along', () => {
    const [from, to] = [testProject(store, 'prj_1'), testProject(store, 'prj_2')];
    const chat = store.newChat(ada, from, OWNER_ID).id;
    const { taskId, messageId } = fill(from);
    // A second set of records in the same project shows that the move doesn't take those of
    // another task.
    fill(from);
    const card = result(taskId, 'b.md');
    store.moveTaskToProject(taskId, to, [{ messageId, card }]);

    expect(rows(to)).toEqual({ ...NOTHING, tasks: 1, costs: 1, artifacts: 1, chunks: 2 });
    // Two fills left 6 chunks and 2 memory entries. The move took 2 chunks, so 4 remain, and both
    // memory entries stay because they belong to the project.
    expect(rows(from)).toEqual({ tasks: 1, chats: 1, costs: 1, artifacts: 1, memory_entries: 2, chunks: 4 });
    expect(store.chat(chat)?.projectId).toBe(from);
    expect(store.message(messageId)?.card).toEqual(card);
    expect(store.resultCardsInProjects([to])).toEqual([
      { messageId, taskId, projectId: to, files: [{ name: 'b.md', path: 'b.md' }] },
    ]);
  });

  test('merging a project into another one moves everything or nothing', () => {
    const [from, to] = [testProject(store, 'prj_1'), testProject(store, 'prj_2')];
    store.newChat(ada, from, OWNER_ID);
    const { taskId, messageId, artifactId } = fill(from);
    // Deletion keeps the artifact's row and chunk: `all` still expects 1 artifact and 3 chunks,
    // and the merge must return this id.
    store.deleteArtifact(artifactId);
    const all = { tasks: 1, chats: 1, costs: 1, artifacts: 1, memory_entries: 1, chunks: 3 };
    const merge = (): string[] =>
      store.mergeProjectInto(from, to, [{ messageId, card: result(taskId, 'c.md') }]);

    // Make the merge fail in its last step, which writes the cards.
    store.db.exec(`CREATE TEMP TRIGGER full BEFORE UPDATE OF card ON messages
      BEGIN SELECT RAISE(ABORT, 'disk is full'); END`);
    expect(merge).toThrow('disk is full');
    // By the time the cards are written, the other tables have been updated, so only the rollback
    // of the transaction brings these counts back.
    expect([rows(from), rows(to)]).toEqual([all, NOTHING]);

    store.db.exec('DROP TRIGGER full');
    expect(merge()).toEqual([artifactId]);
    expect([rows(from), rows(to)]).toEqual([NOTHING, all]);
    expect(store.message(messageId)?.card).toMatchObject({ files: [{ path: 'c.md' }] });
  });
});
