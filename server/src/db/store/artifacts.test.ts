/*
 * Runs the artifact operations of the store against a new test store for each test, and checks
 * both what they return and what they leave in the tables. `create` goes through the store, while
 * `put` and `setData` insert rows directly, so a test can choose times and build states in one
 * step. The shared `store`, `agentId` and `chatId` are filled before each test, and the faked date
 * decides the order that the lists are expected to have.
 */
import type { Artifact } from '@norv/shared/records/artifact';
import type { LiveSchema } from '@norv/shared/records/live';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { statement, valueStatement } from '../statements.ts';
import type { NewArtifact } from './artifacts.ts';
import type { Store } from './index.ts';
import { triggerDayKey, triggerSlotKey, userWakesKey } from './live-artifact-keys.ts';
import { putMessage, testAgent, testProject, testRound, testStore, testTask } from './testing.ts';

/**
 * The dataset name must stay the same as in `setData` and in the rows that the deletion test
 * inserts.
 */
const SCHEMA: LiveSchema = { datasets: { kurse: {} } };

let store: Store;
let agentId: string;
let chatId: string;

beforeEach(() => {
  // Only `Date` is faked, so real timers keep running. The clock stands still until `create`
  // advances it, which makes every stored time predictable.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
  store = testStore();
  const { agent, chat } = testAgent(store);
  agentId = agent.id;
  chatId = chat.id;
});

afterEach(() => vi.useRealTimers());

/** Creates an artifact that is one second newer than the previous one. */
function create(title: string, values: Partial<NewArtifact> = {}): string {
  // Lists sort by `updated`, so each artifact needs its own time. The first one of a test gets
  // 12:00:01, the second 12:00:02.
  vi.advanceTimersByTime(1000);
  // Tests rely on this pattern and write ids such as `art_Betreut` literally. An explicit id also
  // ends up in the path.
  const id = values.id ?? `art_${title}`;
  store.createArtifact({
    id,
    agentId,
    chatId,
    title,
    kind: 'html',
    path: `/work/${id}/v1.html`,
    bytes: 10,
    ...values,
  });
  return id;
}

const put = (table: string, row: Record<string, string | number>): void => {
  const names = Object.keys(row);
  statement(
    store.db,
    `INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map((name) => `@${name}`).join(', ')})`,
  ).run(row);
};

/**
 * Inserts the row without touching `updated` of the artifact itself, so a test can tell a change
 * of data from a change of the page.
 */
const setData = (artifact: string, updated: string): void =>
  put('artifact_data', {
    artifact_id: artifact,
    name: 'kurse',
    value: '1',
    bytes: 1,
    origin: 'agent',
    updated,
  });

/**
 * One string checks selection and order together.
 */
const titles = (list: readonly Artifact[]): string => list.map(({ title }) => title).join(' ');

test('adding a version that already exists changes nothing', () => {
  const task = testTask(store, agentId, chatId);
  const artifact = create('Plan', { taskId: task });
  const second = { version: 2, title: 'Plan B', change: 'Kürzer', path: '/v2', bytes: 20, agentId };
  const changed = store.newArtifactVersion(artifact, second);
  expect(changed).toMatchObject({ version: 2, title: 'Plan B', taskId: task });
  // The version row is inserted before the artifact row is changed, in one transaction. The
  // duplicate version 2 therefore fails before the title can become "Plan C".
  expect(() => store.newArtifactVersion(artifact, { ...second, title: 'Plan C' })).toThrow();
  expect(store.artifact(artifact)).toEqual(changed);

  expect(store.artifactVersions(artifact).map(({ version, change }) => [version, change])).toEqual([
    [1, null],
    [2, 'Kürzer'],
  ]);
  // A missing version is turned into 0, and 0 matches every version, of which the highest wins.
  // Version 3 matches no row and gives null.
  expect([undefined, 0, 1, 3].map((version) => store.artifactPath(artifact, version))).toEqual([
    '/v2',
    '/v2',
    '/work/art_Plan/v1.html',
    null,
  ]);
});

test('an artifact belongs to the project of its task, or else of its chat', () => {
  const round = testRound(store, OWNER_ID);
  statement(store.db, 'UPDATE chats SET project_id = ? WHERE id = ?').run(
    testProject(store, 'prj_chat'),
    round,
  );
  const task = testTask(store, agentId, round);
  create('A', { chatId: round, taskId: task });
  statement(store.db, 'UPDATE tasks SET project_id = ? WHERE id = ?').run(
    testProject(store, 'prj_task'),
    task,
  );
  create('B', { chatId: round, taskId: task });
  create('C');
  // The project is stored at creation. That is why A keeps the chat's project even though its task
  // got another one before B was created.
  expect(['art_A', 'art_B', 'art_C'].map((id) => store.artifact(id)?.projectId)).toEqual([
    'prj_chat',
    'prj_task',
    null,
  ]);
});

test('a live artifact keeps its pin and instructions while it is switched off', () => {
  const artifact = create('Kurse');
  const card = putMessage(store, chatId, {
    card: { type: 'artifact', artifactId: artifact, title: 'Kurse' },
  });
  store.setArtifactLive(artifact, SCHEMA);
  store.setArtifactInstructions(artifact, 'Stündlich');
  const live = store.setArtifactPinned(artifact, true);
  expect(live).toMatchObject({ live: true, schema: SCHEMA, pinned: true, instructions: 'Stündlich' });
  expect(store.message(card)?.card).toMatchObject({ title: 'Kurse', live: true });

  // Switching off writes only the `live` column. Schema, pin and instructions stay in the row but
  // are left out of the returned artifact, which carries `liveOff` instead.
  const off = store.setArtifactLive(artifact, null);
  expect(off).toMatchObject({ liveOff: true });
  expect(off).not.toHaveProperty('pinned');
  expect(off).not.toHaveProperty('schema');
  expect(store.message(card)?.card).toMatchObject({ live: false });

  // Full equality also covers `updated`: switching off and on does not count as a change of the
  // page.
  expect(store.setArtifactLive(artifact, store.artifactStoredSchema(artifact))).toEqual(live);
});

test('deleting removes everything that belongs to an artifact except its files', () => {
  const artifact = create('Kurse', { id: 'art_1' });
  // The underscore in the id must not act as a wildcard.
  const neighbour = create('Anderes', { id: 'artx1' });
  // The cards lie in two chats, because a change must reach every card of the artifact, wherever
  // it was posted.
  const cards = [chatId, testRound(store, OWNER_ID)].map((chat) =>
    putMessage(store, chat, { card: { type: 'artifact', artifactId: artifact, title: 'Kurse' } }),
  );
  // None of these may be rewritten: text that is not valid JSON, the card of another artifact, and
  // a card of another type that names the same artifact.
  const others = [
    putMessage(store, chatId, { card: '{kaputt' }),
    putMessage(store, chatId, { card: { type: 'artifact', artifactId: neighbour } }),
    putMessage(store, chatId, { card: { type: 'result', artifactId: artifact } }),
  ];
  const keysOf = (id: string): string[] => [
    triggerSlotKey(id, 'morgens'),
    triggerDayKey(id, agentId),
    userWakesKey(id),
    `artifact-rules:${id}`,
    `artifact-hook:${id}`,
    `artifact-link:${id}`,
  ];
  const time = '2026-03-15T12:00:00.000Z';
  for (const id of [artifact, neighbour]) {
    store.setArtifactLive(id, SCHEMA);
    store.setArtifactPinned(id, true);
    store.addArtifactMember(id, agentId, OWNER_ID);
    setData(id, time);
    put('artifact_data_history', {
      artifact_id: id,
      name: 'kurse',
      value: '0',
      origin: 'agent',
      updated: time,
    });
    put('artifact_sources', {
      id: `src_${id}`,
      artifact_id: id,
      dataset: 'kurse',
      kind: 'norv',
      created: time,
    });
    put('artifact_triggers', { artifact_id: id, name: 'morgens' });
    for (const key of keysOf(id)) store.writeSetting(key);
  }
  const rest = (id: string): number[] =>
    ['data', 'data_history', 'sources', 'members', 'triggers'].map(
      (table) =>
        valueStatement<number>(store.db, `SELECT count(*) FROM artifact_${table} WHERE artifact_id = ?`).get(
          id,
        ) ?? 0,
    );
  const raw = (message: string): unknown =>
    valueStatement(store.db, 'SELECT card FROM messages WHERE id = ?').get(message);
  // Must be read before the rename, since renaming and deleting both rewrite cards.
  const otherCards = others.map(raw);

  // Has to come before the deletion, as a deleted artifact no longer takes a new title.
  store.renameArtifact(artifact, 'Börse');
  store.deleteArtifact(artifact);

  expect([store.artifact(artifact), store.artifactDeleted(artifact)]).toEqual([null, true]);
  for (const card of cards) {
    // Deleting adds only the `deleted` mark to a card. `live` stays true there, although the
    // artifact's row is switched off.
    expect(store.message(card)?.card).toMatchObject({ title: 'Börse', live: true, deleted: true });
  }
  // The 6 matches the number of keys that `keysOf` returns.
  expect(keysOf(artifact).map((key) => store.readSetting(key))).toEqual(Array(6).fill(null));
  expect(rest(artifact)).toEqual([0, 0, 0, 0, 0]);
  expect(store.artifactVersionPaths(artifact)).toEqual([{ version: 1, path: '/work/art_1/v1.html' }]);
  // A deleted artifact stays visible to its people, because they still have to receive the event about it.
  expect(store.seesArtifact(artifact, OWNER_ID)).toBe(true);

  expect(otherCards).toEqual(others.map(raw));
  expect(keysOf(neighbour).map((key) => store.readSetting(key))).not.toContain(null);
  expect(rest(neighbour)).toEqual([1, 1, 1, 1, 1]);
  expect(titles(store.liveArtifacts())).toBe('Anderes');
});

describe('the overview', () => {
  test('shows what the person may see, even if others have more than a page', () => {
    const mia = store.addUser('Mia');
    const miasChat = store.newChat(agentId, null, mia).id;
    create('Mias', { chatId: miasChat });
    create('Runde', { chatId: testRound(store, OWNER_ID, [mia]) });
    create('Meins');
    // "Meins" is the newest but hidden from Mia. If the limit were applied before the visibility
    // check, it would use up one of the two places and "Mias" would be missing.
    expect(titles(store.artifactsFor(mia, { limit: 2 }))).toBe('Runde Mias');
    expect(titles(store.artifactsFor(OWNER_ID))).toBe('Meins Runde');
  });

  test('can show the artifacts that belong to no department', () => {
    const other = testAgent(store, { name: 'Bo' }).agent.id;
    const department = { projectIds: [testProject(store, 'prj_in')], agentIds: [agentId] };
    const inProject = (title: string, id: string): void => {
      // Agent and project deliberately point to different sides, to show that the project decides:
      // "Projekt" belongs to the department despite its agent, "Fremdprojekt" does not despite its
      // agent.
      const artifact = create(title, { agentId: id === 'prj_in' ? other : agentId });
      statement(store.db, 'UPDATE artifacts SET project_id = ? WHERE id = ?').run(id, artifact);
    };
    create('Agent');
    create('Niemand', { agentId: other });
    inProject('Projekt', 'prj_in');
    inProject('Fremdprojekt', testProject(store, 'prj_out'));

    expect(titles(store.artifactsFor(OWNER_ID, { department }))).toBe('Projekt Agent');
    // "Niemand" has no project, so comparing its project gives NULL in SQL. Without the fallback
    // to 0 in the condition, its negation would be NULL too and the artifact would appear in
    // neither list.
    expect(titles(store.artifactsFor(OWNER_ID, { department: { ...department, negate: true } }))).toBe(
      'Fremdprojekt Niemand',
    );
  });

  test('treats no character of the query as a wildcard', () => {
    for (const title of ['50% Rabatt', '500 Euro', 'a_b', 'axb']) create(title);
    const find = (q: string): string => titles(store.artifactsFor(OWNER_ID, { q }));
    // The query is trimmed and compared in lower case. As a LIKE pattern, "50%" would also find
    // "500 Euro", and "a_b" would find "axb". A blank query sets no condition and returns all
    // four.
    expect([find(' 50% '), find('A_B'), find('RABATT'), find(' ')]).toEqual([
      '50% Rabatt',
      'a_b',
      '50% Rabatt',
      'axb a_b 500 Euro 50% Rabatt',
    ]);
  });

  test('sorts a live artifact by its last change of data', () => {
    const live = create('Live');
    const off = create('Aus');
    create('Neu');
    store.setArtifactLive(live, SCHEMA);
    setData(live, '2026-03-16T00:00:00.000Z');
    setData(off, '2026-03-17T00:00:00.000Z');
    // "Live" moves to the front through its data of March 16. "Aus" has even newer data, but is
    // not live, so only its creation at 12:00:02 counts, one second before "Neu".
    expect(titles(store.artifactsFor(OWNER_ID))).toBe('Live Neu Aus');
    expect(titles(store.artifactsFor(OWNER_ID, { live: true }))).toBe('Live');
  });

  // Fractions are cut off first. A limit of 0 or NaN then means 200, and others are clamped to 1
  // to 200. An offset that is negative or NaN becomes 0. With 203 artifacts, offset 202.5 becomes
  // 202 and leaves one row.
  test.each([
    { limit: 0, offset: -3, count: 200 },
    { limit: -5, offset: 0, count: 1 },
    { limit: 1000, offset: Number.NaN, count: 200 },
    { limit: 2.9, offset: 202.5, count: 1 },
    { limit: Number.NaN, offset: Number.POSITIVE_INFINITY, count: 0 },
  ])('has pages: $limit from $offset', ({ limit, offset, count }) => {
    for (let i = 0; i < 203; i++) create(`${i}`);
    expect(store.artifactsFor(OWNER_ID, { limit, offset })).toHaveLength(count);
  });
});

test('an agent may work on artifacts that it created, maintains, was invited to, or has in its projects', () => {
  const other = testAgent(store, { name: 'Bo' }).agent.id;
  for (const title of ['Eigen', 'Betreut', 'Geladen', 'Projekt', 'Fremd']) {
    // Only "Eigen" is created by the other agent. The rest need the maintainer, the invitation or
    // the project below, and "Fremd" gets none of them.
    store.setArtifactLive(create(title, { agentId: title === 'Eigen' ? other : agentId }), SCHEMA);
  }
  create('Tot', { agentId: other });
  store.setArtifactMaintainer('art_Betreut', other);
  store.addArtifactMember('art_Geladen', other, OWNER_ID);
  statement(store.db, "UPDATE artifacts SET project_id = ? WHERE id = 'art_Projekt'").run(
    testProject(store, 'prj_1', { lead: other }),
  );

  // A page whose data an agent changes each day must not drop out of the prompt, which names only some pages.
  setData('art_Eigen', '2999-01-01T00:00:00.000Z');
  expect(titles(store.liveArtifactsFor(other))).toBe('Eigen Projekt Geladen Betreut');
  // This list ignores invitations and projects, and sorts by the page's own change. The data from
  // 2999 therefore does not lift "Eigen" above the later "Betreut".
  expect(titles(store.liveArtifactsMaintainedBy(other, OWNER_ID))).toBe('Betreut Eigen');
  // Mia does not see the chat of these artifacts, so the agent's role alone yields nothing for
  // her.
  expect(store.liveArtifactsMaintainedBy(other, store.addUser('Mia'))).toEqual([]);
  store.removeAgentFromArtifacts(other);
  expect(store.artifactInvited('art_Geladen')).toEqual([]);
});
