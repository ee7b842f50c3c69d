/*
 * Archives agents with `archiveAgent` on the store, config and engine that `testFolders` supplies,
 * then compares database records, folders on disk and messages with what has to remain. Several
 * cases replace an engine service with a stub that fails, hangs or writes files midway, because
 * the order of the steps matters: promises end before turns, the database mark precedes the folder
 * move, and the work folder moves last. `restarted` plays the next start of the daemon, and the
 * engine it returns can finish interrupted work through `finishRemovals`. The last cases read the
 * conversation with the CEO, where other people learn what they have lost.
 */
import { closeSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { putMessage, testRound, testTask } from '#db/store/testing.ts';
import { tellPeople } from '#services/announce.ts';
import type { Computers } from '#services/computers/index.ts';
import { agentFiles } from '#services/config/editing.ts';
import { testFolders } from '#services/config/testing.ts';
import { agentAttachmentsFolder } from '#services/files/attachments/index.ts';
import { decideRoutine } from '#services/routines/decide.ts';
import { openTaskFile } from '#services/tasks/files.ts';
import { whenIdle } from '../chats/queue.ts';
import { heldRuntime } from '../turn/testing.ts';
import { createCommitment } from '../wake/commitments.ts';
import { archiveAgent } from './archive-agent.ts';
import { finishRemovals, inviteUser, removeUser } from './people.ts';

it('keeps an agent archived when other agents change while its computers are being removed', async () => {
  const test = testFolders();
  const { config, store, engine, eventsOf } = test;
  const [mia, ben] = [test.agent('Mia'), test.agent('Ben')];
  const jon = store.addUser('Jon');
  const round = testRound(store, OWNER_ID, [jon], [mia.id]);
  const work = config.workDir(mia.id);
  mkdirSync(work, { recursive: true });
  const removed: string[] = [];
  // The stub makes removal as disruptive as it can be: it changes Ben's configuration while Mia is
  // half archived, writes to Mia's work folder as a computer may until it is gone, and then fails.
  // Archiving has to survive all three.
  const computer: Partial<Computers> = {
    remove: async (key) => {
      removed.push(key);
      config.writeFile(
        ben.id,
        'AGENT.md',
        agentFiles(config, ben.id, OWNER_ID).agentMd.replace('L1', 'L2'),
        'human',
      );
      // The key has been pushed before, so the three removals write 1.txt, 2.txt and 3.txt.
      // Finding 3.txt in the archive below proves that the work folder was moved after the last
      // removal.
      writeFileSync(join(work, `${removed.length}.txt`), 'bis zuletzt');
      throw new Error('Container klemmt');
    },
  };
  Object.assign(engine, { computer });

  const log = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Not awaited yet: an async function runs synchronously up to its first `await`, so the event
  // must already be there when the call returns, before any computer is gone.
  const archiving = archiveAgent(engine, mia.id);
  expect(eventsOf('agent.removed')).toMatchObject([{ agentId: mia.id }]);
  const { archive } = await archiving;
  expect(log).toHaveBeenCalledWith('[norvd] Container entfernen', expect.any(Error));
  // People come first, then rounds. The owner's computer has the bare agent id as its key, while
  // another person's id or `round:` and the chat id are appended for the others. The error of one
  // removal must not keep the next from being tried.
  expect(removed).toEqual([mia.id, `${mia.id}.${jon}`, `${mia.id}.round:${round}`]);
  expect(store.archived(mia.id)).not.toBeNull();
  // Level L2 shows that Ben's rewritten file was really read in the meantime, and that reading it
  // did not bring Mia back.
  expect(store.agents()).toMatchObject([{ id: ben.id, level: 'L2', configError: null }]);
  expect(existsSync(test.path('agents', 'mia'))).toBe(false);
  expect(existsSync(test.path('archive', basename(archive), 'agent', 'AGENT.md'))).toBe(true);
  expect(existsSync(test.path('archive', basename(archive), 'work', '3.txt'))).toBe(true);
  await expect(archiveAgent(engine, mia.id)).rejects.toEqual(new HttpError(404, 'Agent nicht gefunden'));
});

it('ends all running and waiting work of an agent, even if a service fails', async () => {
  const held = heldRuntime();
  const test = testFolders({ runtime: held.runtime });
  const { store, engine } = test;
  const agent = test.agent('Mia');
  const chat = store.chatForAgent(agent.id, OWNER_ID)!;
  const tasks = Array.from({ length: 60 }, () => testTask(store, agent.id, chat.id, { status: 'waiting' }));
  const done = testTask(store, agent.id, chat.id, { status: 'done' });
  // This promise hangs on the last task, which archiving cancels too. It has to end with the
  // agent's own reason and not as a consequence of that task.
  const promise = createCommitment(
    engine,
    agent,
    chat,
    { what: 'Ich melde mich', after_task: tasks[59] },
    'agent',
  );
  const ended: string[] = [];
  engine.taskEnded = (id) => void ended.push(id);
  // Leaving the rounds is the first step of `endAgent`. Without `attempt` around it, this error
  // would keep the tasks, promises and cards after it from being ended.
  engine.groups.agentArchived = () => {
    throw new Error('Runden klemmen');
  };
  // Makes the first task look as if a run were working on it, so `endAgent` cancels it but leaves
  // it out of the list for `taskEnded`. That is why 59 of the 60 tasks are reported.
  engine.tasks.running = (id) => id === tasks[0];
  engine.sendMessage(chat.id, 'Hallo');
  // The first message starts a run, which the held runtime keeps open, and the second waits behind
  // it. Archiving must stop the one and drop the other, so the number of runs stays at 1.
  engine.sendMessage(chat.id, 'Noch etwas');
  await held.run(0);

  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  await archiveAgent(engine, agent.id);
  await whenIdle(engine);
  expect(log.mock.calls).toEqual([['[norvd] Runden verlassen', expect.any(Error)]]);
  expect(held.runs).toHaveLength(1);
  expect(store.messages(chat.id).at(-1)).toMatchObject({ author: 'agent', status: 'cancelled' });
  expect(store.commitment(promise.commitment!.id)).toMatchObject({
    status: 'cancelled',
    hint: 'Mia wurde gelöscht.',
  });
  // The set folds 60 equal strings into one, so a single task with another status or hint would
  // add a second entry and fail the comparison.
  expect(new Set(tasks.map((id) => `${store.task(id)?.status}: ${store.task(id)?.hint}`))).toEqual(
    new Set(['cancelled: Mia wurde gelöscht.']),
  );
  expect(store.task(done)?.status).toBe('done');
  // The run of the first task reports the task's end itself.
  expect(ended).toEqual(tasks.slice(1));
});

it('does not say that its people have stopped the reminder that it was writing', async () => {
  const held = heldRuntime();
  const test = testFolders({ runtime: held.runtime });
  const { store, engine } = test;
  const agent = test.agent('Mia');
  const chat = store.chatForAgent(agent.id, OWNER_ID)!;
  const wish = { what: 'Frist Weber', when: engine.now().toISOString() };
  const { commitment } = createCommitment(engine, agent, chat, wish, 'agent');
  // Starts the turn that writes the reminder, and the held runtime keeps it unfinished. If that
  // turn were stopped while the promise was still open, a system message would tell people that
  // they had stopped it.
  engine.fulfillCommitment(commitment!.id);
  await held.run(0);
  await archiveAgent(engine, agent.id);
  await whenIdle(engine);
  expect(store.commitment(commitment!.id)).toMatchObject({ hint: 'Mia wurde gelöscht.' });
  expect(store.messages(chat.id).filter(({ author }) => author === 'system')).toEqual([]);
});

it('closes the cards on which the agent waits or asks for more, wherever they are', async () => {
  const test = testFolders();
  const { engine, store } = test;
  const [mia, ben] = [test.agent('Mia'), test.agent('Ben')];
  const round = testRound(store, OWNER_ID, [], [mia.id, ben.id]);
  const chat = store.chatForAgent(mia.id, OWNER_ID)!;
  const card = (chatId: string, agentId: string, type: string) =>
    putMessage(store, chatId, {
      author: 'agent',
      agentId,
      card: { type, agentId, taskId: null, status: 'open' },
    });
  // The order matches the expected list below. Four cards are Mia's, and the last is Ben's, which
  // has to stay open although it is in the same round.
  const cards = [
    card(round, mia.id, 'routine'),
    card(round, mia.id, 'app-request'),
    card(chat.id, mia.id, 'takeover'),
    card(round, mia.id, 'project-proposal'),
    card(round, ben.id, 'routine'),
  ];
  await archiveAgent(engine, mia.id);
  // `closeCard` treats a routine itself and hands the rest to `tasks.expired`, which leaves the
  // project proposal open because it is of use without the agent.
  expect(cards.map((id) => store.message(id)?.card)).toMatchObject([
    { status: 'outdated', hint: 'Mia wurde gelöscht.' },
    { status: 'expired' },
    { status: 'expired' },
    { status: 'open' },
    { status: 'open' },
  ]);
  expect(() => decideRoutine(engine, cards[0]!, { decision: 'create' })).toThrow('schon entschieden');
});

it('keeps the files that an agent has shown in a round', async () => {
  const test = testFolders();
  const { engine, store, config } = test;
  const mia = test.agent('Mia');
  const show = (chatId: string, id: string) => {
    const path = join(
      agentAttachmentsFolder(config.keyWorkDir(engine.workKey(mia.id, chatId))),
      id,
      'bild.png',
    );
    mkdirSync(dirname(path), { recursive: true });
    // The content is the attachment's own id, five characters as in `size`, so reading it back
    // tells whether each path still leads to the right file.
    writeFileSync(path, id);
    store.addAttachment({ id, chatId, name: 'bild.png', mime: 'image/png', size: 5, kind: 'image', path });
  };
  show(testRound(store, OWNER_ID, [], [mia.id]), 'att_1');
  // The first round has the owner as its one person, this one has Jon as well. `workKey` picks the
  // folder from agent and chat, so both kinds of round are covered.
  show(testRound(store, OWNER_ID, [store.addUser('Jon')], [mia.id]), 'att_2');
  show(store.chatForAgent(mia.id, OWNER_ID)!.id, 'att_3');
  const { archive } = await archiveAgent(engine, mia.id);
  for (const id of ['att_1', 'att_2'])
    expect(readFileSync(engine.attachments.path(id).path, 'utf8')).toBe(id);
  // The private chat is the counterpart: its attachment is not set aside by `keepRoundFiles` and
  // moves to the archive with the work folder.
  expect(existsSync(join(archive, 'work/attachments/att_3/bild.png'))).toBe(true);
});

it('finishes at the next start what the end of the daemon interrupted', async () => {
  const test = testFolders();
  const { engine, store, config } = test;
  const [mia, ben] = [test.agent('Mia'), test.agent('Ben')];
  const jon = store.addUser('Jon');
  const zoe = test.agent('Zoe', { visibility: 'private' }, jon);
  const work = [mia.id, `${ben.id}.${jon}`, `${zoe.id}.${jon}`].map((key) => config.keyWorkDir(key));
  for (const folder of work) mkdirSync(folder, { recursive: true });
  // A promise that does not settle stands for a daemon that ends during removal. Everything after
  // this step, such as moving the work folders, is left for the next start.
  const remove = vi.fn(() => new Promise<void>(() => {}));
  Object.assign(engine, { computer: { remove } });
  void archiveAgent(engine, mia.id);
  removeUser(engine, jon);
  await vi.waitFor(() => expect(remove).toHaveBeenCalled());
  expect(work.map(existsSync)).toEqual([true, true, true]);

  // A new engine takes over what the first one has left, and its `remove` succeeds. It learns of
  // the open work from the entries that were stored before the first removal began.
  const next = test.restarted();
  const removed: string[] = [];
  Object.assign(next, { computer: { remove: async (key: string) => void removed.push(key) } });
  await finishRemovals(next);
  expect(removed).toEqual(expect.arrayContaining([mia.id, `${ben.id}.${jon}`]));
  expect(work.map(existsSync)).toEqual([false, false, false]);
  const archives = readdirSync(test.path('archive')).sort();
  // Mia was archived directly, and Zoe as Jon's private agent went with him. Ben stays, so his
  // work for Jon disappears without an archive. Sorting puts Zoe's folder at index 1.
  expect(archives).toEqual([expect.stringMatching(/^mia-/), expect.stringMatching(/^zoe-/)]);
  expect(existsSync(test.path('archive', archives[1]!, 'members', jon))).toBe(true);
  removed.length = 0;
  // A second pass must find nothing to do, which shows that the stored entries were deleted once
  // the work was finished.
  await finishRemovals(next);
  expect(removed).toEqual([]);
});

it('keeps an agent archived if the daemon stops right after moving the folder', async () => {
  const test = testFolders();
  const { engine, store, config } = test;
  const mia = test.agent('Mia');
  // Bound before the spy replaces the method, as the mock would otherwise call itself without end.
  const move = config.archiveFolder.bind(config);
  vi.spyOn(config, 'archiveFolder').mockImplementation((...args) => {
    const place = move(...args);
    // The start happens between the move and the rest of `archiveAgent`. The mark is already in
    // the database, so neither this start nor the later `sync` may create a folder for Mia again.
    test.restarted();
    return place;
  });
  await archiveAgent(engine, mia.id);
  config.sync();
  expect(store.agents()).toEqual([]);
  expect(existsSync(test.path('agents', 'mia'))).toBe(false);
});

it('archives neither the CEO nor an agent whose folder cannot be moved', async () => {
  const test = testFolders();
  const { engine, store } = test;
  const mia = test.agent('Mia');
  // A plain file where the archive folder belongs makes the move fail. Afterwards the agent has to
  // be listed exactly as before, slug included.
  writeFileSync(test.path('archive'), 'im Weg');
  await expect(archiveAgent(engine, mia.id)).rejects.toThrow();
  expect(store.agents()).toEqual([mia]);
  test.agent('Chef', { id: CEO_ID });
  await expect(archiveAgent(engine, CEO_ID)).rejects.toEqual(
    new HttpError(409, 'Chef ist der CEO und lässt sich nicht löschen — umbenennen und einstellen geht.'),
  );
});

it('leaves the files of other people where they are, and tells these what was cancelled', async () => {
  const test = testFolders();
  const { engine, store, config } = test;
  test.agent('Chef', { id: CEO_ID });
  const mia = inviteUser(engine, 'Mia');
  const ada = test.agent('Ada');
  const chat = store.chatForAgent(ada.id, mia)!;
  const done = testTask(store, ada.id, chat.id, { status: 'done', requestedBy: mia });
  for (const title of ['Angebot Maier', 'Reise']) {
    const task = testTask(store, ada.id, chat.id, { status: 'waiting', requestedBy: mia });
    store.updateTask(task, { title });
  }
  // This task is cancelled as well, but the owner is the default for `by` and so gets no message
  // about it.
  testTask(store, ada.id, store.chatForAgent(ada.id, OWNER_ID)!.id, { status: 'waiting' });
  const folder = config.keyWorkDir(`${ada.id}.${mia}`);
  const round = testRound(store, mia, [OWNER_ID], [ada.id]);
  const ofRound = config.keyWorkDir(`${ada.id}.round:${round}`);
  // One file lies in Mia's own work folder below a finished task, the other in the folder of a
  // round. Both were delivered to people and must not go to the archive.
  for (const place of [join(folder, 'tasks', done), ofRound]) {
    mkdirSync(place, { recursive: true });
    writeFileSync(join(place, 'angebot.txt'), 'Angebot');
  }

  const { archive } = await archiveAgent(engine, ada.id);
  // Opening throws if Mia can no longer reach the file of her finished task. The descriptor is
  // closed at once because nothing else would release it.
  closeSync(openTaskFile(engine, done, 'angebot.txt', mia).fd);
  expect([existsSync(join(ofRound, 'angebot.txt')), existsSync(join(archive, 'members'))]).toEqual([
    true,
    false,
  ]);
  const { entries } = await engine.files.list(`members/${mia}`, mia);
  expect(entries).toMatchObject([{ label: 'Ada', protected: false }]);
  const said = (person: string) => store.messages(store.norvChat(null, person)!.id).map(({ text }) => text);
  expect(said(mia)).toEqual([
    'Ada wurde gelöscht. Abgebrochen: „Angebot Maier“, „Reise“. Deine Dateien von Ada liegen weiter unter „Dateien“.',
  ]);
  expect(said(OWNER_ID)).toEqual([]);
});

it('tells people what they have not read from the agent, whose chats disappear', async () => {
  const test = testFolders();
  const { engine, store, config } = test;
  test.agent('Chef', { id: CEO_ID });
  const [mia, jon] = [inviteUser(engine, 'Mia'), inviteUser(engine, 'Jon')];
  const ada = test.agent('Ada');
  const created = engine.now().toISOString();
  for (const person of [mia, jon]) {
    const chatId = store.chatForAgent(ada.id, person)!.id;
    putMessage(store, chatId, { author: 'human', text: 'Danke', created });
    putMessage(store, chatId, { author: 'agent', agentId: ada.id, text: 'Frist Krause: heute!', created });
    tellPeople(engine, chatId, 'Routine „Post“ ist fehlgeschlagen.');
    // The folder exists but holds no file, so `holdsFile` finds nothing and the message must not
    // promise files that stay.
    mkdirSync(join(config.keyWorkDir(`${ada.id}.${person}`), 'chat'), { recursive: true });
  }
  // One second ahead of the clock, so Jon's marker lies behind the messages just written and he
  // counts as having read them. Mia has no such marker and is told of both, but not of her own
  // „Danke“.
  const now = new Date(Date.now() + 1000).toISOString();
  store.moveSeenMarkers(jon, { [store.chatForAgent(ada.id, jon)!.id]: now });

  await archiveAgent(engine, ada.id);
  const said = (person: string) => store.messages(store.norvChat(null, person)!.id).map(({ text }) => text);
  expect(said(mia)).toEqual([
    'Ada wurde gelöscht. Ungelesen war noch: „Frist Krause: heute!“, „Routine „Post“ ist fehlgeschlagen.“.',
  ]);
  expect(said(jon)).toEqual([]);
});
