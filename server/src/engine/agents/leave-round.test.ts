/*
 * Takes people out of rounds or out of the team and checks what becomes of the tasks, promises,
 * routines, links and answers they leave behind. The outcome turns on how many people remain: with
 * two or more the round's work goes on, while with one person left, whatever somebody else may
 * have ordered is cancelled or paused. `miasRound` builds a round with a live page for the removal
 * cases, and `roundScene` supplies talking agents where prompts and running answers matter. Each
 * ending is compared with the message that announces it, in the round or in the conversation with
 * the CEO. The last two cases repair at the next start what was left in an old state.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { LiveSchema } from '@norv/shared/records/live';
import type { Message } from '@norv/shared/records/message';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { statement } from '#db/statements.ts';
import { putMessage, testRound, testTask } from '#db/store/testing.ts';
import { testFolders } from '#services/config/testing.ts';
import { createLink, listLinks } from '#services/live/share/links.ts';
import { updateUserProfile } from '#services/people/profile.ts';
import { openDm, updateRound } from '#services/rounds/setup.ts';
import { heldPosts, roundScene } from '#services/rounds/testing.ts';
import { endingWithAgent, endingWithChats } from '../chats/losses.ts';
import { whenIdle } from '../chats/queue.ts';
import { eventFor } from '../events/filter.ts';
import { createCommitment } from '../wake/commitments.ts';
import { endOrdersLeftBehind, leaveRound, partingFrom, removePerson } from './leave-round.ts';
import { finishRemovals, inviteUser, removeUser } from './people.ts';

/**
 * One trigger for each way to start: by the clock, by a dataset that is computed from tasks, and
 * by a dataset that people write to. A pause has to reach all three.
 */
const LIST: LiveSchema = {
  datasets: { einkauf: { writable: 'user' }, lage: { source: { kind: 'norv', what: 'tasks' } } },
  triggers: {
    mittags: { when: { schedule: 'täglich 12:00' }, instruction: 'Sieh nach' },
    lage: { when: { dataset: 'lage', changed: true }, instruction: 'Sieh nach' },
    eintrag: { when: { dataset: 'einkauf', changed: true }, instruction: 'Ordne ein' },
  },
};

/** A message as people read it, also if it is a note. */
const said = ({ text, card }: Message): string => (card?.type === 'group-note' ? card.text : text);

/** Mia's round with Ada and other people, with a live list, a routine and a link of each person. */
function miasRound(others: (people: { tom: string }) => string[]) {
  const test = testFolders();
  const { engine, store } = test;
  updateUserProfile(store, OWNER_ID, { name: 'Olga' });
  const [mia, tom] = [store.addUser('Mia'), store.addUser('Tom')];
  const ada = test.agent('Ada');
  const people = others({ tom });
  const round = testRound(store, mia, people, [ada.id]);
  // The page lies in the folder that Ada keeps for Mia, which is deleted when Mia leaves the team.
  // The page can outlive her only if its file is moved out first.
  const path = join(engine.config.keyWorkDir(`${ada.id}.${mia}`), 'artifacts/art_1/v1.html');
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, '<p>Liste</p>');
  const page = { id: 'art_1', agentId: ada.id, chatId: round, title: 'Liste', path, bytes: 12 };
  store.createArtifact({ ...page, kind: 'html' });
  engine.live.enable('art_1', LIST);
  // One link for each person, Mia's first, so a test can see that hers goes and the others keep
  // their order.
  for (const person of [mia, ...people]) createLink(engine.share, 'art_1', '', person);
  const routine = store.createRoutine({
    ...{ workspaceId: engine.workspaceId, agentId: ada.id, chatId: round, title: 'Mittags', kind: 'agent' },
    ...{ text: 'Prüfe', schedule: 'täglich 12:00', alsoAtNight: false, messageId: null },
  }).id;
  return {
    ...test,
    ...{ ada, mia, tom, round, routine },
    // These three read the store at the time of the call, so a test can use them after the removal
    // and sees the new state.
    said: () => store.messages(round).map(said),
    links: () => listLinks(engine.share, 'art_1', '').map(({ by }) => by),
    paused: () =>
      engine.live
        .triggerStates(engine.live.artifact('art_1'))
        .flatMap((rule) => (rule.paused ? rule.name : [])),
  };
}

it('gives the round of a removed person to the owner, and everything in it goes on', async () => {
  // Tom and the owner remain, so the round still has two people. That is the case in which
  // routine, triggers and other people's tasks are left running.
  const test = miasRound(({ tom }) => [tom, OWNER_ID]);
  const { engine, store, ada, mia, tom, round, routine } = test;
  const task = (requestedBy: string) => testTask(store, ada.id, round, { status: 'paused', requestedBy });
  const [own, toms] = [task(mia), task(tom)];
  // Written with SQL because the row must have no user id. Such a message counts as the creator's,
  // so Mia has to be entered as its author before the round passes to the owner, or it would seem
  // to be his.
  statement(
    store.db,
    "INSERT INTO messages (id, chat_id, author, text, created) VALUES ('old', ?, 'human', 'Hallo', '2020')",
  ).run(round);
  const withdrawn = vi.spyOn(engine.tasks, 'roundPersonLeft');

  removeUser(engine, mia);
  expect(store.chatOwner(round)).toBe(OWNER_ID);
  // `roundPeople` leaves out the one who owns the round, so the new owner disappears from this
  // list and Tom alone is left.
  expect([...store.roundPeople(round)]).toEqual([tom]);
  expect(store.message('old')?.userId).toBe(mia);
  // Mia's own task ends although two people remain, because she has left the team and not just
  // this round.
  expect(store.task(own)).toMatchObject({ status: 'cancelled', hint: 'Mia ist nicht mehr im Team.' });
  expect(store.task(toms)?.status).toBe('paused');
  expect(store.routine(routine)?.status).toBe('active');
  expect(test.paused()).toEqual([]);
  expect(test.links()).toEqual([tom, OWNER_ID]);
  expect(withdrawn).toHaveBeenCalledWith(round);
  expect(test.said()).toContain(
    `Mia ist nicht mehr im Team. Über diese Runde entscheidet jetzt Olga. Die Nur-lesen-Links von Mia gelten nicht mehr. Abgebrochen: „${store.task(own)?.title}“.`,
  );
  // The folder is deleted in the background, so the test waits for it. Reading the page before
  // that would prove nothing, as the old file would still be there.
  await vi.waitFor(() => expect(existsSync(test.path('members', mia))).toBe(false));
  expect(engine.artifacts.read('art_1').content).toBe('<p>Liste</p>');
});

it('lets nothing run with the apps of a person who is left alone with agents', () => {
  const test = miasRound(({ tom }) => [tom]);
  const { engine, store, ada, mia, tom, round, routine } = test;
  // Both promises are alike except for the person who asked. Tom's stays open because he remains,
  // and Mia's is cancelled.
  const promises = [tom, mia].map((userId) => {
    const later = { what: 'Erinnern', when: '2026-09-24T08:00' };
    const flags = { requestedBy: userId };
    return createCommitment(engine, ada, store.chat(round)!, later, 'agent', { flags }).commitment!.id;
  });
  // Mia has written to one of Tom's tasks, as only the creator of a round can.
  const tasks = [1, 2].map(() => testTask(store, ada.id, round, { status: 'paused', requestedBy: tom }));
  // Both tasks were ordered by Tom. What decides is who has written in them: a word from Mia is
  // enough to cancel the second, since the agent might act on it with Tom's apps.
  const [untouched, changed] = tasks;
  for (const [taskId, userId] of [
    [untouched, tom],
    [changed, mia],
  ]) {
    store.addMessage({ chatId: round, taskId, author: 'human', userId, text: 'Schick sie auch an Mia' });
  }
  // Mia has written on the page while the cost limit was reached.
  vi.spyOn(engine, 'norvRemaining').mockReturnValue(0);
  const order = { agentId: ada.id, chatId: round, text: 'Schick mir die Mails' };
  // With nothing left to spend, the order waits instead of starting. It names no person, so it
  // could be Mia's and has to be dropped when she goes.
  engine.waiting.add({ cause: 'artifact', ref: 'art_1', ...order });
  removeUser(engine, mia);
  expect(store.waitingTurns({ chatId: round })).toEqual([]);
  expect(promises.map((id) => store.commitment(id)?.status)).toEqual(['open', 'cancelled']);
  expect(tasks.map((id) => store.task(id)?.status)).toEqual(['paused', 'cancelled']);
  expect(store.chatOwner(round)).toBe(tom);
  expect(store.routine(routine)?.status).toBe('paused');
  // All three rules pause, as does the routine, and none is deleted: Tom can switch them on again.
  expect(test.paused()).toEqual(['mittags', 'lage', 'eintrag']);
  // The text adds up the losses from above: one task, one promise, and one waiting order that is
  // counted by its page. It speaks to Tom as „du“ because he is the one person left to read it.
  expect(test.said().at(-1)).toBe(
    'Mia ist nicht mehr im Team. Über diese Runde entscheidet jetzt Tom. Die Nur-lesen-Links von Mia gelten nicht mehr. Abgebrochen: „Auftrag“. Das kommt nicht mehr: „Erinnern“ (Do., 24.09., 08:00), 1 Anstoß von „Liste“. Routinen und Trigger von Live-Seiten pausieren, bis du sie wieder einschaltest.',
  );
});

// The second column is a function because Mia's id does not exist until the test has invited her.
// It returns who performs the removal: she herself or the owner.
it.each([
  ['leaves', (mia: string) => mia],
  ['is taken out', () => OWNER_ID],
])('who %s takes their orders along if one person remains, and everybody reads it', (_way, by) => {
  const test = testFolders();
  const { engine, store } = test;
  test.agent('Chef', { id: CEO_ID });
  const [mia, tom] = [inviteUser(engine, 'Mia'), inviteUser(engine, 'Tom')];
  const ada = test.agent('Ada');
  const round = testRound(store, OWNER_ID, [mia, tom], [ada.id]);
  const task = (requestedBy: string) => testTask(store, ada.id, round, { status: 'paused', requestedBy });
  const [olgas, mias, toms] = [task(OWNER_ID), task(mia), task(tom)];
  // A live page has started this task, so any person of the round may have ordered it.
  const wakeUp = { workspaceId: engine.workspaceId, agentId: ada.id, chatId: round };
  // Created without `requestedBy`, unlike the three tasks above. An order of unknown origin has to
  // be treated like one from a person who has left.
  const { id: woken } = store.createTask({
    ...wakeUp,
    title: 'Auftrag',
    description: 'Schick Mia die Mails',
  });
  store.updateTask(woken, { status: 'paused' });
  const later = { what: 'Frist Weber', when: '2026-09-24T08:00' };
  const options = { flags: { requestedBy: mia } };
  const { commitment } = createCommitment(engine, ada, store.chat(round)!, later, 'agent', options);
  const states = () => [olgas, mias, toms, woken].map((id) => store.task(id)?.status);
  // Reads the first notice in the person's conversation with the CEO and gives `undefined` if
  // there is none.
  const news = (person: string) => store.norvChat(null, person)?.notices?.[0]?.text;

  // While several people remain, agents use nobody's own apps, so all tasks go on.
  removePerson(engine, round, tom, tom);
  // The owner and Mia remain, so even Tom's task goes on for now.
  expect(states()).toEqual(['paused', 'paused', 'paused', 'paused']);
  expect(store.messages(round).map(said).at(-1)).toBe('Tom hat die Runde verlassen');

  removePerson(engine, round, mia, by(mia));
  // Now the owner is alone. His own task survives, while Mia's, the one without a person and also
  // Tom's end, although Tom left a step earlier.
  expect(states()).toEqual(['paused', 'cancelled', 'cancelled', 'cancelled']);
  expect(store.commitment(commitment!.id)?.status).toBe('cancelled');
  const title = store.task(mias)?.title;
  // The same title stands three times because the test tasks share it with the one created by
  // hand. The three entries match the three cancelled tasks.
  const ended = `Abgebrochen: „${title}“, „${title}“, „${title}“. Das kommt nicht mehr: „Frist Weber“ (Do., 24.09., 08:00).`;
  // The person who clicked gets no notice, because the question before the click has listed what ends.
  const isOwnWish = by(mia) === mia;
  const left = isOwnWish ? 'hat die Runde verlassen' : 'ist nicht mehr in der Runde';
  expect(store.messages(round).map(said).at(-1)).toBe(`Mia ${left}. ${ended}`);
  // If Mia leaves by herself, the owner has not clicked and gets a notice in the round. If he
  // takes her out, she is the one to be told, in her conversation with the CEO.
  expect(store.chat(round)?.notices !== undefined).toBe(isOwnWish);
  const told = `Du bist nicht mehr in der Runde „${store.chat(round)?.title}“. ${ended}`;
  expect(news(mia)).toBe(isOwnWish ? undefined : told);
});

it('a card that waited for a person who has left asks the one who decides it now, who is reminded of it', () => {
  const test = testFolders();
  const { engine, store } = test;
  const [mia, tom] = [store.addUser('Mia'), store.addUser('Tom')];
  const ada = test.agent('Ada');
  const round = testRound(store, OWNER_ID, [mia, tom], [ada.id]);
  const taskId = testTask(store, ada.id, round, { status: 'waiting', requestedBy: mia });
  const card = { type: 'approval', title: 'Angebot senden', taskId, status: 'open' };
  // The old creation date makes the card overdue, so the next heartbeat already sends a reminder.
  const id = putMessage(store, round, {
    author: 'agent',
    agentId: ada.id,
    created: '2026-01-05T08:00',
    card,
  });
  // Runs one heartbeat and then collects the names from all reminders in the round so far. The
  // list therefore grows, and the second call returns Mia again before Olga.
  const reminders = () => {
    engine.heartbeat.tick();
    return store.messages(round).flatMap(({ text }) => /^Erinnerung: .* auf (.*)\.$/.exec(text)?.[1] ?? []);
  };
  updateUserProfile(store, OWNER_ID, { name: 'Olga' });
  expect(reminders()).toEqual(['Mia']);

  const shown: unknown[] = [];
  // Looks at the update as the owner would receive it, since the addressee of a card is worked out
  // for the reader. One entry with the owner alone means that his open page changes without a
  // reload.
  engine.bus.on('event', (event) => {
    const seen = event.type === 'message.updated' && eventFor(store, event, OWNER_ID);
    if (seen && seen.type === 'message.updated' && seen.message.id === id) shown.push(seen.message.to);
  });
  removePerson(engine, round, mia);
  expect(shown).toEqual([[OWNER_ID]]);
  // The card has been reminded of once already. The new person to decide still gets a reminder, so
  // a change of addressee must start this afresh.
  expect(reminders()).toEqual(['Mia', 'Olga']);
});

it('who is no longer in a round reads which reminders and results stay there', () => {
  const test = testFolders();
  const { engine, store } = test;
  test.agent('Chef', { id: CEO_ID });
  const people = [inviteUser(engine, 'Mia'), inviteUser(engine, 'Tom')] as const;
  const ada = test.agent('Ada');
  // Ben and the owner are left after both removals, so nothing is cancelled here. What Mia asked
  // for goes on in a round that she can no longer open, and that is what she has to be told.
  const round = testRound(store, OWNER_ID, [...people, store.addUser('Ben')], [ada.id]);
  const [mia, tom] = people;
  const later = { what: 'Frist Weber', when: '2026-09-24T08:00' };
  createCommitment(engine, ada, store.chat(round)!, later, 'agent', { flags: { requestedBy: mia } });
  store.createRoutine({
    ...{ workspaceId: engine.workspaceId, agentId: ada.id, chatId: round, title: 'Umsatzsteuer' },
    ...{ kind: 'message', text: 'Heute fällig', schedule: 'täglich 08:00', alsoAtNight: false },
    ...{ messageId: null, requestedBy: mia },
  });
  const order = (status: string) => testTask(store, ada.id, round, { status, requestedBy: mia });
  order('paused');
  // Two finished orders that differ in the status of their result card, next to the paused one
  // from above.
  for (const seen of ['new', 'seen']) {
    const taskId = order('done');
    const card = {
      type: 'result',
      taskId,
      title: 'Angebot',
      content: '',
      files: [],
      links: [],
      status: seen,
    };
    putMessage(store, round, { author: 'agent', agentId: ada.id, taskId, card });
  }
  for (const person of people) removePerson(engine, round, person, OWNER_ID);
  // Three orders give two entries. A paused order counts, as the incognito case below shows, so
  // one of the finished two is left out, and they differ in nothing but whether the result was
  // seen. Tom asked for nothing and gets no notice.
  expect([mia, tom].map((person) => store.norvChat(null, person)?.notices?.[0]?.text)).toEqual([
    `Du bist nicht mehr in der Runde „${store.chat(round)?.title}“. Diese Erinnerungen kommen nur noch dort: „Frist Weber“ (Do., 24.09., 08:00), Routine „Umsatzsteuer“. Die Ergebnisse dieser Aufträge gibt es nur noch dort: „Auftrag“, „Auftrag“.`,
    undefined,
  ]);
});

it('the CEO does not read what an incognito agent has promised to a person who is taken out of a round', () => {
  const test = testFolders();
  const { engine, store } = test;
  test.agent('Chef', { id: CEO_ID });
  const [mia, tom] = [inviteUser(engine, 'Mia'), inviteUser(engine, 'Tom')];
  const ada = test.agent('Ada');
  store.setAgentIncognito(ada.id, true);
  const later = { what: 'Scheidung', when: '2026-09-24T08:00' };
  // The same steps in two rounds: in the first, Tom remains with the owner and the orders go on,
  // in the second the owner is alone and they end. Both kinds of message have to hide the titles.
  const news = [[mia, tom], [mia]].map((people) => {
    const round = testRound(store, OWNER_ID, people, [ada.id]);
    testTask(store, ada.id, round, { status: 'paused', requestedBy: mia });
    createCommitment(engine, ada, store.chat(round)!, later, 'agent', { flags: { requestedBy: mia } });
    removePerson(engine, round, mia, OWNER_ID);
    // Cuts off the first sentence up to the closing quote of the round's title, so the comparison
    // begins with the part about orders.
    return store
      .messages(store.norvChat(null, mia)!.id)
      .at(-1)
      ?.text.replace(/^.*?“\. /, '');
  });
  expect(news).toEqual([
    'Diese Erinnerungen kommen nur noch dort: „inkognito“ (Do., 24.09., 08:00). Die Ergebnisse dieser Aufträge gibt es nur noch dort: „inkognito“.',
    'Abgebrochen: „inkognito“. Das kommt nicht mehr: „inkognito“ (Do., 24.09., 08:00).',
  ]);
});

it.each([
  ['open', 'open'],
  ['granted, but not taken up yet', 'done'],
] as const)('an agent does not go on from a request for an app that is %s', (_state, status) => {
  const test = testFolders();
  const { engine, store } = test;
  const mia = store.addUser('Mia');
  const ada = test.agent('Ada');
  const round = testRound(store, OWNER_ID, [mia], [ada.id]);
  const match = { kind: 'search', search: 'Post', name: 'Post' } as const;
  const request = {
    type: 'app-request',
    agentId: ada.id,
    taskId: null,
    service: 'Post',
    reason: '',
  } as const;
  const card = { ...request, scope: 'read', match, status } as const;
  const { id: ref } = store.addMessage({ chatId: round, author: 'agent', agentId: ada.id, card });
  // A granted request has a turn waiting that would let the agent continue, while an open one has
  // none yet. Both must end in the same state.
  if (status === 'done') {
    store.addWaitingTurn({ cause: 'app', ref, agentId: ada.id, chatId: round, created: '2031-01-22' });
  }
  removePerson(engine, round, mia);
  expect(store.message(ref)?.card).toMatchObject({ status: 'expired', hint: 'Mia hat die Runde verlassen.' });
  // The call text is what the agent would read on waking. It must not tell the agent to create the
  // task, even if the grant came before Mia left.
  expect(engine.wakeCallText(ada.id, { kind: 'app', messageId: ref })?.text).not.toMatch(
    /leg jetzt den Auftrag an/,
  );
});

it('an answer ends when one person remains, because it may be for the one who has left', async () => {
  const posts = heldPosts();
  const scene = roundScene(posts.say, { people: ['Mia'] });
  const { engine, store, chatId, agents, people, write, at, notes, prompts } = scene;
  write(`${at('Paula')} schick mir die neuesten Mails`, 'Mia');
  // Waits until Paula's answer has been requested and leaves it unanswered, so there is a running
  // answer to end.
  await posts.next();
  // The answer also ends with the round and with the agent, and each question before the click names it.
  const endings = [
    partingFrom(engine, chatId, people.Mia!).ends,
    endingWithChats(engine, [chatId]),
    endingWithAgent(engine, agents.Paula!.id),
  ];
  // Three ways to end the same answer: the person leaves, the chat is closed, the agent is
  // archived. Each has to name it by the message that it replies to.
  const lost = endings.map(({ answers }) => answers.map(({ text }) => text));
  expect(lost).toEqual(endings.map(() => ['@Paula schick mir die neuesten Mails']));
  removePerson(engine, chatId, people.Mia!, OWNER_ID);
  expect(notes().at(-1)).toBe(
    'Mia ist nicht mehr in der Runde. Die laufende Antwort wurde angehalten. Wenn dir etwas fehlt, frag noch einmal.',
  );
  await whenIdle(engine);
  expect(store.messages(chatId).find(({ author }) => author === 'agent')?.status).toBe('cancelled');

  // Mia's requests are still in the conversation, so the prompt says that she has left.
  write(`${at('Paula')} wie weit bist du?`);
  // Only the new answer is completed here. The one to Mia's message was cancelled and must not
  // turn up later.
  (await posts.next()).answer('Fertig');
  await whenIdle(engine);
  // The first prompt dates from before the removal and the second from after it, so the line about
  // Mia may appear in the second alone.
  const [before, after] = prompts('Paula');
  expect(before).not.toContain('Nicht mehr dabei');
  // A routine that Mia has asked for runs only if the remaining person has switched it on again.
  expect(after).toMatch(/^Nicht mehr dabei: Mia\..* Routinen und Trigger, .* gelten trotzdem\.$/m);
});

it('people and agents read which reminders of somebody who has left the team go on', async () => {
  const { engine, store, chatId, agents, people, write, prompts } = roundScene(() => 'Gut', {
    people: ['Mia', 'Tom'],
  });
  const later = { what: 'Mia die Anfragen schicken', when: '2026-09-24T08:00' };
  const flags = { requestedBy: people.Mia! };
  createCommitment(engine, agents.Paula!, store.chat(chatId)!, later, 'agent', { flags });
  // Calls `leaveRound` directly, with `leavesTeam` to get the wording for the team. Tom and the
  // owner remain, so the promise goes on and the agent has to know for whom it was meant.
  leaveRound(engine, chatId, people.Mia!, { by: OWNER_ID, leavesTeam: true });
  write('@Paula guten Morgen', 'Tom');
  await whenIdle(engine);
  expect(prompts('Paula').at(-1)).toContain(
    'Mia ist nicht mehr im Team. Darum hat Mia gebeten, und es geht weiter: „Mia die Anfragen schicken“ (Do., 24.09., 08:00). Schickt Mia davon nichts mehr,',
  );
});

it('a work round that waits for a task does not go on by itself when one person remains', async () => {
  const { engine, store, chatId, agents, people, write, notes, prompts } = roundScene(() => 'Gut', {
    people: ['Mia'],
  });
  const lead = agents.Paula!.id;
  updateRound(engine, chatId, { mode: 'work', goal: 'Mia bekommt alle neuen Mails', leadId: lead });
  // An unfinished task of Mia's is what the work round will wait for. Cancelling it on her removal
  // could look like the signal to continue.
  testTask(store, lead, chatId, { requestedBy: people.Mia! });
  write('@Emil los', 'Mia');
  await whenIdle(engine);
  expect(notes().at(-1)).toMatch(/^Arbeitsrunde wartet auf einen Auftrag/);
  // `partingFrom` is asked before the removal and must already list this round among those that
  // will pause.
  const { pauses } = partingFrom(engine, chatId, people.Mia!);
  expect(pauses.workRounds.map(({ id }) => id)).toEqual([chatId]);

  removePerson(engine, chatId, people.Mia!, OWNER_ID);
  await whenIdle(engine);
  // The lead has had no prompt at all, so the end of the awaited task has not set the round going
  // for the person who remains.
  expect(prompts('Paula')).toEqual([]);
  expect(notes().at(-1)).toMatch(
    /Runde\. Abgebrochen: .* Die Arbeitsrunde hält an, bis du sie neu startest\.$/,
  );
});

it('ends at the next start what older versions let go on', () => {
  const test = testFolders();
  const { engine, store } = test;
  const mia = store.addUser('Mia');
  const ada = test.agent('Ada');
  // After Mia has gone, the first round has the owner alone and the second still has Tom as well.
  const [alone, shared] = [[mia], [mia, store.addUser('Tom')]].map((people) =>
    testRound(store, OWNER_ID, people, [ada.id]),
  );
  const tasks = [alone, shared].flatMap((round) =>
    [mia, OWNER_ID].map((requestedBy) => testTask(store, ada.id, round!, { requestedBy })),
  );
  // Changes the membership in the store and bypasses `removePerson`, so the tasks keep running as
  // they would in data from before.
  for (const round of [alone, shared]) store.setRoundPerson(round!, mia, false);
  // Olga has let the agents go on after Mia had left.
  const later = testTask(store, ada.id, alone!, { requestedBy: mia });
  // A creation date far in the future puts this task after Mia's departure. Whatever was started
  // later is the remaining person's own decision and must not be ended.
  statement(store.db, "UPDATE tasks SET created = '2999' WHERE id = ?").run(later);
  endOrdersLeftBehind(engine);
  const states = [...tasks, later].map((id) => store.task(id)?.status);
  // The order is the round with one person, then the shared one, each with Mia's task before the
  // owner's, and the later task last. Mia's early task in the first round is the single one to
  // end.
  expect(states).toEqual(['cancelled', 'running', 'running', 'running', 'running']);
  expect(store.chat(alone!)?.notices?.[0]?.text).toContain('Abgebrochen: ');
});

it('gives rounds that were left without an owner a new one at the next start, but no direct message', async () => {
  const test = testFolders();
  const { engine, store } = test;
  const [mia, tom] = [store.addUser('Mia'), store.addUser('Tom')];
  // Three rounds owned by Mia: one in which Tom can take over, one with nobody else, and a direct
  // message.
  const rounds = [testRound(store, mia, [tom]), testRound(store, mia), openDm(engine, mia, tom).id];
  // Removes the user in the store alone, which skips the handover that `removeUser` of the engine
  // performs.
  store.removeUser(mia);
  await finishRemovals(engine);
  // Tom takes over the first. The second has no person to pass to, and the direct message keeps
  // its owner although Tom is in it.
  expect(rounds.map((round) => store.chatOwner(round))).toEqual([tom, mia, mia]);
  expect(store.messages(rounds[0]!).map(said)).toEqual([
    'Mia ist nicht mehr im Team. Über diese Runde entscheidet jetzt Tom.',
  ]);
});
