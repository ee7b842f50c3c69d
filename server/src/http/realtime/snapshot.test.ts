/*
 * Tests the state that `/api/state` returns for a client's start: which parts each person gets,
 * how the tasks are shortened for a phone, and that simultaneous requests take turns. The first
 * and the last test go through a server with several people, while `compactTasks` is called
 * directly. The first one fills the store with shared, private and round data, and then compares
 * the answers for three people.
 */
import type { AppState } from '@norv/shared/records/state';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { testAgent, testRound, testTask } from '#db/store/testing.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { compactTasks } from './snapshot.ts';

test('contains what is shared or belongs to the person, and nothing of others', async () => {
  const computer = new FakeComputers();
  const { engine, owner, mia, tom } = await startWithPeople({ with: { computer } });
  const { store } = engine;
  const shared = testAgent(store, { name: 'Ada' });
  const olgas = testAgent(store, { name: 'Olgas', visibility: 'private' }, OWNER_ID);
  const mias = testAgent(store, { name: 'Mias', visibility: 'private' }, mia.id);
  store.setAgentStatus(shared.agent.id, 'waiting');
  store.setComputerUse(shared.agent.id, mia.id, { level: 'see' });
  // The round's chat belongs to `mia` and the owner takes part. It is therefore the one foreign
  // chat that the owner may see, and its task appears for both.
  const round = testRound(store, mia.id, [OWNER_ID], [shared.agent.id]);
  const tasks = {
    owner: testTask(store, shared.agent.id, shared.chat.id, { status: 'waiting' }),
    mia: testTask(store, mias.agent.id, mias.chat.id),
    round: testTask(store, shared.agent.id, round),
  };
  // Both runs use the shared agent, but in chats of different people. Costs follow the chat: the
  // owner has 1, `mia` has 2, and only the owner also gets the sum of 3.
  for (const [chatId, eur] of [[shared.chat.id, 1] as const, [mias.chat.id, 2] as const]) {
    const runId = store.startRun({ kind: 'short', runtime: 'mock', agentId: shared.agent.id, chatId });
    store.bookCosts({
      runId,
      agentId: shared.agent.id,
      model: null,
      tokensIn: 0,
      tokensOut: 0,
      usd: eur,
      eur,
    });
  }
  await computer.ensure(engine.computerKeyFor(mias.agent.id, mias.chat.id, mia.id));
  const stateOf = async (person: typeof mia) => (await person.api<AppState>('GET', '/api/state')).body;
  const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id).sort();

  const forOwner = await stateOf(owner);
  expect(forOwner.me).toEqual({ userId: OWNER_ID, role: 'owner' });
  expect(forOwner.users?.map(({ id, monthEur }) => [id, monthEur])).toEqual([
    [OWNER_ID, 1],
    [mia.id, 2],
    [tom.id, 0],
  ]);
  expect(forOwner.costs).toMatchObject({ monthEur: 1, norvMonthEur: 3 });
  expect(ids(forOwner.agents)).toEqual([shared.agent.id, olgas.agent.id].sort());
  expect(ids(forOwner.tasks)).toEqual([tasks.owner, tasks.round].sort());
  expect(forOwner.chats.every(({ id, userId }) => userId === OWNER_ID || id === round)).toBe(true);

  expect(forOwner.computer).toEqual({ available: true, hint: null, list: [] });

  const forMia = await stateOf(mia);
  expect(forMia.me).toEqual({ userId: mia.id, role: 'member' });
  for (const secret of ['users', 'macDownloads', 'macFolders', 'memorySplit'])
    expect(forMia).not.toHaveProperty(secret);
  expect(forMia.costs).toEqual({ monthEur: 2, perAgent: { [shared.agent.id]: 2 } });
  // Despite its name, this field holds the profile of the person who asks.
  expect(forMia.owner).toEqual({ name: 'Mia' });
  expect(ids(forMia.agents)).toEqual([shared.agent.id, mias.agent.id].sort());
  expect(ids(forMia.tasks)).toEqual([tasks.mia, tasks.round].sort());
  expect(forMia.chats.every(({ userId }) => userId === mia.id)).toBe(true);
  expect(forMia.computer.list).toMatchObject([{ agentId: mias.agent.id, status: 'running' }]);
  // The agent waits for the owner, so Mia sees it as sleeping, together with its settings for her own computer.
  expect(forMia.agents.find(({ id }) => id === shared.agent.id)).toMatchObject({
    status: 'sleeping',
    computerUse: 'see',
  });
  // Nothing was set for `tom` and this agent's computer, so he gets 'off' where `mia` gets 'see'.
  expect((await stateOf(tom)).agents).toMatchObject([{ id: shared.agent.id, computerUse: 'off' }]);
});

test('a phone gets all unfinished tasks and the latest others', () => {
  const task = (i: number, status: TaskStatus) =>
    ({ id: `${i}`, status, updated: new Date(1e12 + i).toISOString() }) as Task;
  // Tasks 7, 107 and 207 are blocked, all others done, and the newest comes first. The 30 latest
  // are 299 to 270. The blocked ones follow them because filtering keeps the order.
  const tasks = Array.from({ length: 300 }, (_, i) => task(i, i % 100 === 7 ? 'blocked' : 'done')).reverse();
  const compact = compactTasks(tasks);
  expect(compact.map(({ id }) => Number(id))).toEqual([
    ...Array.from({ length: 30 }, (_, i) => 299 - i),
    207,
    107,
    7,
  ]);
  expect(compactTasks(tasks.slice(0, 20))).toEqual(tasks.slice(0, 20));
});

test('simultaneous snapshots are built one after the other, even after a failure', async () => {
  const { engine, owner } = await startWithPeople();
  // Reading a snapshot blocks the event loop, so two must not be read in the same pass.
  let inThisPass = 0;
  // The highest number of snapshots that read the speech status in one pass of the event loop.
  // Each read counts up, and its `setImmediate` counts down again afterwards, so two reads in the
  // same pass would give 2.
  let most = 0;
  const status = engine.speech.status();
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  vi.spyOn(engine.speech, 'status')
    .mockImplementationOnce(() => {
      throw new Error('Kaputt');
    })
    .mockImplementation(() => {
      most = Math.max(most, ++inThisPass);
      setImmediate(() => inThisPass--);
      return status;
    });
  const answers = await Promise.all(Array.from({ length: 20 }, () => owner.api('GET', '/api/state')));
  // The first snapshot to be built throws, and the 19 behind it must still get their turn.
  expect(answers.filter(({ status }) => status === 200)).toHaveLength(19);
  expect(most).toBe(1);
});
