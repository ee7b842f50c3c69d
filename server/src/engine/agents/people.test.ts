/*
 * Runs the invitation, renaming and removal of people against a test engine with its own store and
 * folders. `removeUser` changes the store before it returns but archives agents and deletes
 * folders in the background, so the tests check the store right after the call and then wait for a
 * promise, a spy or the disk. Where a step must be held back, fail or just be recorded, the test
 * replaces that one method and leaves the rest real.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { testDevice, testRound, testTask } from '#db/store/testing.ts';
import type { Computers } from '#services/computers/index.ts';
import { testFolders } from '#services/config/testing.ts';
import { runBegins } from '#services/node/hub/run-files.ts';
import { openDm } from '#services/rounds/setup.ts';
import { saveScreen } from '#services/tasks/screen.ts';
import type { RunContext } from '#services/tasks/state.ts';
import { whenIdle } from '../chats/queue.ts';
import { heldRuntime } from '../turn/testing.ts';
import { createCommitment } from '../wake/commitments.ts';
import { finishRemovals, inviteUser, removeUser } from './people.ts';

it('gives a new person a chat with every shared agent', () => {
  const test = testFolders();
  const { engine, store } = test;
  const jon = store.addUser('Jon');
  test.agent('Chef', { id: CEO_ID });
  const mia = test.agent('Mia');
  test.agent('Geheim', { visibility: 'private' }, jon);
  const zoe = inviteUser(engine, 'Zoe');
  // The list is compared as a whole: three agents exist, but Jon's private one must not give Zoe a
  // third chat.
  expect(store.chats(zoe).map(({ type, agentId }) => [type, agentId])).toEqual([
    ['direct', mia.id],
    ['norv', CEO_ID],
  ]);
});

it('removes a person whose private agents are working, and archives their work', async () => {
  const held = heldRuntime();
  const test = testFolders({ runtime: held.runtime, with: { determineTopic: async () => {} } });
  const { engine, store, config } = test;
  const jon = store.addUser('Jon');
  const shared = test.agent('Ada');
  const own = ['Mia', 'Ben'].map((name) => test.agent(name, { visibility: 'private' }, jon));
  const folders = own.map(({ id }) => config.keyWorkDir(`${id}.${jon}`));
  for (const folder of folders) mkdirSync(folder, { recursive: true });
  // Each entry lets one removal of a computer finish. Until the test calls it, that removal stays
  // pending, and so does the deletion of the folders.
  const going: (() => void)[] = [];
  const computer: Partial<Computers> = {
    remove: (key) =>
      new Promise((resolve) => {
        going.push(() => {
          // A container keeps writing until it has been removed.
          for (const [index, { id }] of own.entries()) {
            // The shared agent's key matches no folder here, so its removal writes nothing. For a
            // private agent the write comes just before the removal resolves: had its folder been
            // moved or deleted too early, `writeFileSync` would throw.
            if (key === `${id}.${jon}`) writeFileSync(join(folders[index]!, 'ergebnis.txt'), 'fertig');
          }
          resolve();
        });
      }),
  };
  // The second message finds the chat busy with the first, so each of the three chats has work
  // waiting when the person is removed.
  for (const { id } of [...own, shared]) {
    const chat = store.chatForAgent(id, jon)!;
    engine.sendMessage(chat.id, 'Leg los');
    engine.sendMessage(chat.id, 'Und dann das');
  }
  await held.run(2);
  // The stub has only `remove`, so it is put in once the turns are going, but before `removeUser`
  // reads `engine.computer`.
  Object.assign(engine, { computer });
  const cleared = new Promise((resolve) => {
    // Bound before the spy replaces the method. Otherwise the call in the mock would reach the
    // mock itself again.
    const remove = config.removeUserFolders.bind(config);
    vi.spyOn(config, 'removeUserFolders').mockImplementation((userId) => resolve(remove(userId)));
  });

  removeUser(engine, jon);
  expect(store.user(jon)).toBeNull();
  // The private agents are gone from the list at once, although their work is not archived yet.
  expect(store.agents()).toMatchObject([{ id: shared.id }]);
  expect(() => removeUser(engine, jon)).toThrow(new HttpError(404, 'Mensch nicht gefunden'));
  await whenIdle(engine);
  // Six messages were sent, but only the first of each chat ran: removing the person must not
  // start the waiting ones.
  expect(held.runs).toHaveLength(3);

  let over = false;
  void cleared.then(() => {
    over = true;
  });
  // Removals are requested at different moments, some only after a turn has stopped, so one pass
  // could miss later ones. `splice(0)` empties the list, which releases each just once, and
  // `setImmediate` lets the code that waits for them go on.
  while (!over) {
    for (const gone of going.splice(0)) gone();
    await new Promise(setImmediate);
  }
  expect(existsSync(test.path('members', jon))).toBe(false);
  const archives = readdirSync(test.path('archive')).map((name) => test.path('archive', name));
  expect(archives).toHaveLength(2);
  for (const archive of archives)
    expect(existsSync(join(archive, 'members', jon, 'ergebnis.txt'))).toBe(true);
});

it('tells the owner which laptop of a removed person may have the newest files of projects', () => {
  const { engine, store } = testFolders();
  const jon = store.addUser('Jon');
  for (const device of ['dev_1', 'dev_2']) testDevice(store, device, { userId: jon });
  // Only `dev_1` gets a run that touches the projects, so two laptops lead to one message.
  runBegins(store, 'dev_1', 'run_1', [engine.projects.root]);
  removeUser(engine, jon);
  expect(store.messages(store.norvChat(null, OWNER_ID)!.id).map(({ text }) => text)).toEqual([
    expect.stringMatching(/^MacBook gehört nicht mehr dazu\. .* in Projekten geschrieben haben, fehlt/),
  ]);
});

it('keeps the work of a private agent that cannot be archived', async () => {
  const test = testFolders();
  const { engine, store, config } = test;
  const jon = store.addUser('Jon');
  const mia = test.agent('Mia', { visibility: 'private' }, jon);
  const work = config.keyWorkDir(`${mia.id}.${jon}`);
  mkdirSync(work, { recursive: true });
  // A file where the archive folder belongs makes archiving fail.
  writeFileSync(test.path('archive'), 'im Weg');
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  removeUser(engine, jon);
  await new Promise(setImmediate);
  expect(log).toHaveBeenCalledWith('[norvd] Privaten Agenten Mia archivieren', expect.any(Error));
  // The failed archiving leaves this folder as the only copy of the work, so the background
  // deletion must skip it.
  expect(existsSync(work)).toBe(true);
});

it('is finished by the next start if the daemon ends before the person is removed', async () => {
  const test = testFolders();
  const { engine, store, config } = test;
  const { devices } = engine;
  const [jon, kim] = [store.addUser('Jon'), store.addUser('Kim')];
  const mia = test.agent('Mia', { visibility: 'private' }, jon);
  // `removeUser` calls this late: by then the agents are archived and the deletion of the folders
  // is already scheduled.
  const killed = vi.spyOn(store, 'removeUser').mockImplementation(() => {
    throw new Error('killed');
  });
  const folders = vi.spyOn(config, 'removeUserFolders');
  for (const person of [jon, kim]) expect(() => removeUser(engine, person)).toThrow('killed');
  killed.mockRestore();
  expect([store.user(jon), store.archived(mia.id)]).toEqual([expect.anything(), expect.any(String)]);
  await new Promise(setImmediate);
  // The scheduled deletion has had its turn, but does nothing while the person is still in the
  // store.
  expect(folders).not.toHaveBeenCalled();

  // The owner has seen that the removal failed, and has let Kim in again.
  const { code } = devices.generatePairingCode(kim);
  // A paired device is what tells Kim from Jon at the next start: her removal is dropped, his is
  // run again.
  devices.pair({ code, secret: null, name: 'Handy', platform: 'ios', pubkey: null, pushToken: null });
  await finishRemovals(engine);
  expect([store.user(jon), store.user(kim)]).toEqual([null, expect.anything()]);
  // Jon's entry goes only after his folders, which `finishRemovals` does not wait for.
  await vi.waitUntil(() => store.heartbeatKeys('person-removal:').length === 0);
  expect(folders.mock.calls).toEqual([[jon]]);
});

it('ends the work in the removed chats and what the person has requested in others', () => {
  const test = testFolders();
  const { engine, store, eventsOf } = test;
  const [jon, zoe] = [store.addUser('Jon'), store.addUser('Zoe')];
  const agent = test.agent('Mia');
  const own = testRound(store, jon, [], [agent.id]);
  const other = testRound(store, OWNER_ID, [jon, zoe], [agent.id]);
  const direct = store.chatForAgent(agent.id, jon)!.id;
  const task = (chatId: string, requestedBy?: string) => testTask(store, agent.id, chatId, { requestedBy });
  const theirs = [task(direct), task(own, jon), task(other, jon)];
  // Zoe's task is in the same round as one of Jon's and must not be among the cancelled.
  task(other, zoe);
  const promises = [direct, own, other].map((chatId) =>
    createCommitment(engine, agent, store.chat(chatId)!, { what: 'Bald', when: '2026-09-24T08:00' }, 'agent'),
  );
  const cancelled: string[] = [];
  const stopped: string[] = [];
  // The stubs only record, so the tasks stay unfinished, and one that is cancelled twice would
  // show up twice below.
  Object.assign(engine.tasks, {
    cancel: (id: string) => cancelled.push(id),
    stopChat: (chatId: string) => stopped.push(chatId),
  });

  removeUser(engine, jon);
  expect(cancelled.sort()).toEqual(theirs.sort());
  expect(stopped.sort()).toEqual([direct, own].sort());
  expect(promises.map(({ commitment }) => store.commitment(commitment!.id)?.status)).toEqual([
    'cancelled',
    'cancelled',
    'open',
  ]);
  expect([...store.roundPeople(other)]).toEqual([zoe]);
  expect(eventsOf('users.updated')).toHaveLength(1);
  expect(() => removeUser(engine, OWNER_ID)).toThrow(
    new HttpError(400, 'Der Besitzer lässt sich nicht entfernen.'),
  );
});

it('tells those who wrote with a removed person that nobody reads on, whoever began', () => {
  const { engine, store, eventsOf } = testFolders();
  const [mia, jan, tom] = [store.addUser('Mia'), store.addUser('Jan'), store.addUser('Tom')];
  const dms = [openDm(engine, mia, tom), openDm(engine, tom, jan)].map(({ id }) => id);
  const round = testRound(store, OWNER_ID, [mia, tom]);
  // A later event for the same chat replaces the earlier one, so the map holds the latest state of
  // each.
  const updated = () => new Map(eventsOf('chat.updated').map(({ chat }) => [chat.id, chat]));

  engine.updateUser(mia, { name: 'Maria' });
  expect(updated().get(dms[0]!)?.group?.people[0]?.name).toBe('Maria');
  expect(updated().get(round)?.group?.people[1]?.name).toBe('Maria');

  removeUser(engine, mia);
  removeUser(engine, jan);
  // Mia opened the first conversation and Jan was the one written to in the second. Tom is left
  // alone in both.
  for (const chatId of dms) {
    expect(updated().get(chatId)?.group?.people).toMatchObject([{ userId: tom }]);
    expect(() => engine.sendMessage(chatId, 'Schließt du ab?', [], { userId: tom })).toThrow(
      new HttpError(409, 'Hier liest niemand mehr mit.'),
    );
  }
  const note = { type: 'group-note', kind: 'people', text: 'Maria ist nicht mehr im Team' };
  expect(store.messages(round)).toMatchObject([{ card: note }]);
});

it('deletes the pictures from the chats of a removed person, also one that comes afterwards', async () => {
  const test = testFolders();
  const { engine, store } = test;
  const jon = store.addUser('Jon');
  const agent = test.agent('Mia');
  const round = testRound(store, OWNER_ID, [jon], [agent.id]);
  const runIn = (chatId: string) =>
    ({
      taskId: testTask(store, agent.id, chatId),
      agentId: agent.id,
      computerKey: engine.computerKeyFor(agent.id, chatId, jon),
    }) as RunContext;
  const [own, shared] = [runIn(store.chatForAgent(agent.id, jon)!.id), runIn(round)];
  const save = (run: RunContext) => saveScreen(engine, run, Buffer.from('x'), 'Online-Banking');
  await Promise.all([save(own), save(shared)]);
  const pictures = () => readdirSync(test.path('screens'));
  expect(pictures().sort()).toEqual([own.taskId, shared.taskId].sort());

  // Not awaited, so that the person is removed while this picture is still being saved.
  const late = save(own);
  removeUser(engine, jon);
  await vi.waitUntil(() => store.screens({ taskId: own.taskId }, 10).length === 0);
  // Neither the picture in progress nor one begun after the removal may be kept.
  expect([await late, await save(own)]).toEqual([null, null]);
  await finishRemovals(engine);
  // `finishRemovals` starts the deletion of the files without waiting for it.
  await vi.waitUntil(() => pictures().length === 1);
  expect(pictures()).toEqual([shared.taskId]);
  expect(store.screens({ taskId: shared.taskId }, 10)).toHaveLength(1);
});
