/*
 * Checks what people are told when an agent, a round or a project they use is deleted or archived.
 * Each test sets up promises, routines, unread messages or waiting work in `scene`, triggers the
 * loss, and compares the exact system lines that `told` finds in a person's conversation with the
 * CEO. Whoever triggers the loss gets no line about it, and the others read only what concerns
 * them. Times are stored in UTC and shown one hour later.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it } from 'vitest';
import { putMessage, testProject, testRound, testTask } from '#db/store/testing.ts';
import { testFolders } from '#services/config/testing.ts';
import { configureHook } from '#services/live/share/hook.ts';
import { markSeen } from '#services/people/seen.ts';
import { PROBE } from '#services/routines/types.ts';
import { receiveRoutineCall } from '#services/routines/webhook.ts';
import { archiveAgent } from '../agents/archive-agent.ts';
import { inviteUser } from '../agents/people.ts';
import { createCommitment } from '../wake/commitments.ts';
import { archiveProject } from './archive-project.ts';
import { deleteChat } from './delete-chat.ts';
import { endingWithAgent, lossesFor, NOTHING } from './losses.ts';

/** Paula has promised things to the owner, Anna and Ben, and writes each of them a list. */
function scene() {
  const test = testFolders();
  const { engine, store, clock } = test;
  // The fixed clock puts the reminders of `promise` on the next day, so they are still due when
  // something is deleted.
  clock.now = new Date('2026-01-01T08:00:00Z');
  // `told` reads each person's conversation with the CEO, so an agent with this id comes first.
  test.agent('Chef', { id: CEO_ID });
  const [anna, ben] = [inviteUser(engine, 'Anna'), inviteUser(engine, 'Ben')];
  const paula = test.agent('Paula');
  const promise = (chatId: string, what: string) => {
    const when = '2026-01-02T09:00:00+01:00';
    createCommitment(engine, paula, store.chat(chatId)!, { what, when }, 'agent');
    store.createRoutine({
      ...{
        workspaceId: engine.workspaceId,
        agentId: paula.id,
        chatId,
        title: `Liste ${what}`,
        kind: 'message',
      },
      ...{ text: 'Guten Morgen', schedule: 'täglich 08:00', alsoAtNight: false, messageId: null },
    });
  };
  // Keeps system messages only. The conversation must exist, otherwise the `!` hides a null and
  // the call throws.
  const told = (person: string) =>
    store
      .messages(store.norvChat(null, person)!.id)
      .flatMap(({ author, text }) => (author === 'system' ? text : []));
  return { ...test, anna, ben, paula, promise, told };
}

/**
 * Fits a person with one promise. With several, the reminders come first and then the routines, so
 * the first test spells out Anna's line.
 */
const lost = (what: string) => `„${what}“ (Fr., 02.01., 09:00), Routine „Liste ${what}“ (täglich 08:00)`;

it('who loses an agent reads which reminders and routines end, and nothing of the others', async () => {
  const { engine, store, anna, ben, paula, promise, told } = scene();
  // Three places with different readers: Anna's own chat, the owner's own chat, and a round that
  // all three people share.
  promise(store.chatForAgent(paula.id, anna)!.id, 'Berufung');
  promise(store.chatForAgent(paula.id, OWNER_ID)!.id, 'Steuer');
  promise(testRound(store, ben, [anna, OWNER_ID], [paula.id]), 'Miete');
  // The preview for the owner counts all three promises but names two, „Steuer“ and „Miete“.
  // „Berufung“ belongs to Anna's chat and is only part of the count.
  const list = lossesFor(engine, { ends: endingWithAgent(engine, paula.id), pauses: NOTHING }, OWNER_ID);
  // The owner can't see what Paula has promised to Anna.
  expect(list.ends).toMatchObject([
    { kind: 'promise', count: 3, names: expect.toSatisfy(({ length }) => length === 2) },
    { kind: 'routine', count: 3, names: expect.toSatisfy(({ length }) => length === 2) },
  ]);

  await archiveAgent(engine, paula.id, OWNER_ID);
  // Anna reads about her own chat and the round in a single line. „Steuer“ is missing, since it
  // was promised in the owner's chat.
  expect(told(anna)).toEqual([
    'Paula wurde gelöscht. Das kommt nicht mehr: „Berufung“ (Fr., 02.01., 09:00), „Miete“ (Fr., 02.01., 09:00), Routine „Liste Berufung“ (täglich 08:00), Routine „Liste Miete“ (täglich 08:00).',
  ]);
  expect(told(ben)).toEqual([`Paula wurde gelöscht. Das kommt nicht mehr: ${lost('Miete')}.`]);
  // The owner loses „Steuer“ and „Miete“, too, but archived the agent himself and has the preview
  // for that.
  expect(told(OWNER_ID)).toEqual([]);
  // A person who has never written to the CEO finds the line in the lists.
  expect(store.norvChat(null, ben)?.lastMessage).toMatchObject({ author: 'system' });
  expect(store.norvChat(null, ben)?.notices?.[0]?.text).toBe(told(ben)[0]);
});

it('who loses a routine reads which calls of its webhook wait, also if it is paused', async () => {
  const { engine, store, anna, paula, clock, told } = scene();
  const { id: routineId } = store.createRoutine({
    ...{ workspaceId: engine.workspaceId, agentId: paula.id, chatId: store.chatForAgent(paula.id, anna)!.id },
    ...{ title: 'Bestellungen', kind: 'agent', trigger: 'webhook', text: 'Sieh nach', schedule: '' },
    ...{ alsoAtNight: false, messageId: null },
  });
  // Stays at 0 for the whole test, and both calls are still waiting when the agent is archived.
  engine.norvRemaining = () => 0;
  const call = { method: 'POST', headers: {}, body: 'x', size: 1 };
  for (const time of ['09:00', '09:05']) {
    clock.now = new Date(`2026-01-02T${time}:00+01:00`);
    // Status 202 means that the call was accepted, not that the routine has run.
    expect(receiveRoutineCall(engine.routines, routineId, PROBE, call).status).toBe(202);
  }
  // Pausing comes after the calls have arrived. They must still be reported, although the routine
  // is no longer active.
  engine.routines.change(routineId, { status: 'paused' });
  await archiveAgent(engine, paula.id, OWNER_ID);
  // A webhook routine has no schedule to show in the brackets. The number of waiting calls stands
  // there, with the span from the first to the last.
  expect(told(anna)).toEqual([
    'Paula wurde gelöscht. Das kommt nicht mehr: Routine „Bestellungen“ (2 wartende Aufrufe: Fr., 02.01., 09:00 bis 09:05).',
  ]);
});

it('the others in a round read what ends with it', () => {
  const { engine, store, anna, ben, paula, promise, told } = scene();
  const round = testRound(store, ben, [anna], [paula.id]);
  promise(round, 'Miete');
  const page = { agentId: paula.id, chatId: round, title: 'Bestellungen', path: '/1', bytes: 1 };
  const { id } = store.createArtifact({ ...page, id: 'art_1', kind: 'html' });
  engine.live.enable(id, { datasets: { orders: {} } });
  deleteChat(engine, round, ben);
  // A deleted chat can still be read from the store, so its title is available after `deleteChat`.
  const title = store.chat(round)?.title;
  expect(told(anna)).toEqual([
    `Die Runde „${title}“ wurde gelöscht. Das kommt nicht mehr: ${lost('Miete')}, neue Daten der Live-Seite „Bestellungen“.`,
  ]);
  expect(told(ben)).toEqual([]);
});

it('routines rest while their project is archived, which their people read', async () => {
  const { engine, store, anna, ben, paula, promise, told } = scene();
  const project = testProject(store, 'prj_b', { location: 'external' });
  // Anna and Ben each have a chat of their own in the project, with the same promise in both. Anna
  // must read about hers once, not twice.
  for (const person of [anna, ben]) promise(store.newChat(paula.id, project, person).id, 'Umbau');
  const [chat] = store.chatsInProject([project], anna);
  const page = { agentId: paula.id, chatId: chat?.id ?? '', title: 'Zelte', path: '/1', bytes: 1 };
  const { id } = store.createArtifact({ ...page, id: 'art_1', kind: 'html' });
  const rule = (dataset: string) => ({ when: { dataset, changed: true as const }, instruction: 'Los' });
  // Two triggers that differ in their dataset: `orders` gets a webhook below, while `notes` is
  // writable by users. Only `buchen`, which listens to `orders`, is expected among the things that
  // rest.
  const triggers = { buchen: rule('orders'), ordnen: rule('notes') };
  engine.live.enable(id, { datasets: { orders: {}, notes: { writable: 'user' } }, triggers });
  configureHook(engine.share, id, { dataset: 'orders', mode: 'append' }, anna);
  await archiveProject(engine, project, ben);
  // Archiving a project is worded as a pause, not as an end. The reminder „Umbau“ isn't listed,
  // although `promise` created one next to the routine.
  expect(told(anna)).toEqual([
    `Ben hat das Projekt „${store.project(project)?.name}“ archiviert. Solange ruht: Routine „Liste Umbau“ (täglich 08:00), Trigger „Zelte: buchen“.`,
  ]);
  expect(told(ben)).toEqual([]);
});

it('people read who has archived a project in which they have a chat, also if nothing else ends', async () => {
  const { engine, store, anna, ben, paula, told } = scene();
  const project = testProject(store, 'prj_b', { location: 'external' });
  // A chat without promises or messages. Having it is enough for Anna to learn who archived the
  // project.
  store.newChat(paula.id, project, anna);
  await archiveProject(engine, project, ben);
  expect(told(anna)).toEqual([`Ben hat das Projekt „${store.project(project)?.name}“ archiviert.`]);
  // Ben did it himself, and the owner has no chat in the project, so neither gets a line.
  expect([told(ben), told(OWNER_ID)]).toEqual([[], []]);
});

it('an answer in an archived project that somebody has not read is quoted', async () => {
  const { engine, store, anna, ben, paula, told } = scene();
  const project = testProject(store, 'prj_b', { location: 'external' });
  const chatId = store.newChat(paula.id, project, anna).id;
  const created = '2026-01-01T07:00:00.000Z';
  // Nothing marks this answer as seen, so it counts as unread and its text is quoted in full.
  putMessage(store, chatId, { author: 'agent', agentId: paula.id, text: 'Die Frist endet heute.', created });
  await archiveProject(engine, project, ben);
  expect(told(anna)).toEqual([
    `Ben hat das Projekt „${store.project(project)?.name}“ archiviert. Ungelesen war noch: „Die Frist endet heute.“.`,
  ]);
});

it('a result that somebody has not read is quoted when its agent or round is deleted', async () => {
  const { engine, store, clock, anna, ben, paula, told } = scene();
  clock.now = new Date('2026-01-02T08:00:00Z');
  const round = testRound(store, ben, [anna, OWNER_ID], [paula.id]);
  // Puts a finished task of Anna's into the chat, together with its result card. `status` belongs
  // to the card and says whether the result has been looked at.
  const deliver = (chatId: string, title: string, status: 'new' | 'seen') => {
    const taskId = testTask(store, paula.id, chatId, { requestedBy: anna, status: 'done' });
    const card = {
      type: 'result' as const,
      taskId,
      title,
      content: 'Es kostet 1.250 €.',
      files: [],
      links: [],
      status,
    };
    putMessage(store, chatId, {
      author: 'agent',
      agentId: paula.id,
      taskId,
      card,
      created: '2026-01-01T08:00:00.000Z',
    });
  };
  deliver(round, 'Zelt', 'new');
  // Differs from „Zelt“ in its status alone, and must not be quoted.
  deliver(round, 'Bühne', 'seen');
  deliver(store.chatForAgent(paula.id, anna)!.id, 'Catering', 'new');
  // The round goes first, then the agent. Each deletion writes its own line, and „Zelt“ must not
  // appear again when Paula is archived.
  deleteChat(engine, round, ben);
  await archiveAgent(engine, paula.id, OWNER_ID);
  expect(told(anna)).toEqual([
    `Die Runde „${store.chat(round)?.title}“ wurde gelöscht. Ungelesen war noch: „Zelt: Es kostet 1.250 €.“.`,
    'Paula wurde gelöscht. Ungelesen war noch: „Catering: Es kostet 1.250 €.“.',
  ]);
  // Results in a round are for whoever has given the task.
  expect(told(OWNER_ID)).toEqual([]);
});

it("who has not read a colleague's message in a deleted round learns of it, but the CEO does not read it", () => {
  const { engine, store, clock, anna, ben, paula, told } = scene();
  clock.now = new Date('2026-01-02T08:00:00Z');
  const round = testRound(store, ben, [anna, OWNER_ID], [paula.id]);
  const write = (userId: string, created: string) =>
    putMessage(store, round, { author: 'human', userId, text: 'Weber hat gekündigt.', created });
  // Anna's unread message is Ben's, as her own doesn't count. The owner has seen the round up to
  // 07:30, which lies between the two, so only Anna's message at 08:00 is unread for him.
  write(ben, '2026-01-01T07:00:00.000Z');
  write(anna, '2026-01-01T08:00:00.000Z');
  markSeen(engine, OWNER_ID, { [round]: '2026-01-01T07:30:00.000Z' });
  deleteChat(engine, round, ben);
  // The line names the author and the time but not the words, so „Weber hat gekündigt.“ must not
  // turn up in it.
  const gone = `Die Runde „${store.chat(round)?.title}“ wurde gelöscht. Ungelesen war noch:`;
  expect(told(anna)).toEqual([`${gone} eine Nachricht von Ben (Do., 01.01., 08:00).`]);
  expect(told(OWNER_ID)).toEqual([`${gone} eine Nachricht von Anna (Do., 01.01., 09:00).`]);
});

it('whoever deletes a round to take back their words takes back the answer and the approval, too', () => {
  const { engine, store, clock, anna, ben, paula, told } = scene();
  clock.now = new Date('2026-01-02T08:00:00Z');
  const round = testRound(store, ben, [anna], [paula.id]);
  const created = '2026-01-01T08:00:00.000Z';
  // Links a post of Paula's to the question that led to it: the question opens a cycle, and the
  // post is assigned to that cycle. With `null` as the asker there is no question, and the cycle
  // starts without one.
  const answer = (asker: string | null, text: string) => {
    const asked = asker && putMessage(store, round, { userId: asker, text: 'Und?', created });
    const cycleId = store.createCycle(round, asked);
    const post = putMessage(store, round, { author: 'agent', agentId: paula.id, text, created });
    store.setMessageGroup(post, { cycleId });
  };
  // Ben deletes the round, so the answer to his question is announced to Anna without its text.
  // The answers to Anna and to nobody are quoted.
  answer(ben, 'Glückwunsch zum Verkauf!');
  answer(anna, 'Das Zelt kostet 80 €.');
  answer(null, 'Heute ist die Frist.');
  // Ben and Anna each get the same pair of cards, one open and one approved. Only Anna's pair may
  // appear in her line, because Ben's approvals are withdrawn together with his words.
  for (const [requestedBy, title] of [
    [ben, 'Notar bezahlen'],
    [anna, 'Zelt bezahlen'],
  ] as const) {
    const taskId = testTask(store, paula.id, round, { requestedBy, status: 'done' });
    const card = { type: 'approval', title, taskId, status: 'open' };
    const put = (card: object) =>
      putMessage(store, round, { author: 'agent', agentId: paula.id, taskId, card, created });
    put(card);
    const ref = put({ ...card, title: `${title}, erlaubt`, status: 'approved' });
    // The approved card still waits for its turn, so deleting the round ends an action that was
    // already allowed.
    engine.waiting.add(
      { cause: 'card', ref, agentId: paula.id, chatId: round, created },
      { isNeeded: false },
    );
  }
  const messageId = putMessage(store, round, { userId: ben, text: 'Was sagt der Notar?', created });
  // Paula is about to answer Ben's last question. Anna's line must not mention that this answer is
  // lost.
  engine.starting.set(round, { agentId: paula.id, messageId, begun: 0, stop: new AbortController() });
  deleteChat(engine, round, ben);
  const [from, at] = ['eine Nachricht von', '(Do., 01.01., 09:00)'];
  // Ben's two messages are his „Und?“ and his question about the notary, both without their text.
  // Anna's own „Und?“ isn't listed.
  expect(told(anna)).toEqual([
    `Die Runde „${store.chat(round)?.title}“ wurde gelöscht. Das kommt nicht mehr: die Freigabe „Zelt bezahlen“, „Zelt bezahlen, erlaubt“. Ungelesen war noch: ${from} Paula ${at}, „Das Zelt kostet 80 €.“, „Heute ist die Frist.“, ${from} Ben ${at}, ${from} Ben ${at}.`,
  ]);
});

it('the CEO reads neither the unread words of an incognito agent nor what it works on', async () => {
  const { engine, store, anna, ben, paula, promise, told } = scene();
  store.setAgentIncognito(paula.id, true);
  const project = testProject(store, 'prj_b', { location: 'external' });
  const chat = store.newChat(paula.id, project, anna);
  // The promises and the page all carry the title „Scheidung“, and the messages below contain the
  // word, so a leak from any of these places would show in the expected lines.
  promise(chat.id, 'Scheidung');
  const round = testRound(store, ben, [anna], [paula.id]);
  promise(round, 'Scheidung');
  testTask(store, paula.id, round, { requestedBy: anna });
  const place = { agentId: paula.id, chatId: round };
  store.createArtifact({ ...place, id: 'art_1', kind: 'html', title: 'Scheidung', path: '/1', bytes: 1 });
  engine.live.enable('art_1', { datasets: {} });
  // Adds a waiting turn that comes from the live page. It appears as „1 Anstoß“, with the page's
  // title masked.
  engine.waiting.add({ cause: 'artifact', ref: 'art_1', text: 'Los', ...place }, { isNeeded: false });
  const created = '2026-01-01T07:00:00.000Z';
  for (const chatId of [chat.id, round]) {
    putMessage(store, chatId, {
      author: 'agent',
      agentId: paula.id,
      text: 'Die Scheidung ist durch.',
      created,
    });
  }
  await archiveProject(engine, project, ben);
  deleteChat(engine, round, ben);
  // The same masked ending fits both lines: author and time stay, the words „Die Scheidung ist
  // durch.“ do not. 07:00 UTC is shown as 08:00.
  const unread = 'Ungelesen war noch: eine Nachricht von Paula (Do., 01.01., 08:00).';
  // The project line lists just the resting routine, while the round's line also has the cancelled
  // task, the reminder, the page and its waiting turn. Each title is replaced, but kinds and times
  // stay readable.
  expect(told(anna)).toEqual([
    `Ben hat das Projekt „${store.project(project)?.name}“ archiviert. Solange ruht: Routine „inkognito“ (täglich 08:00). ${unread}`,
    `Die Runde „${store.chat(round)?.title}“ wurde gelöscht. Abgebrochen: „inkognito“. Das kommt nicht mehr: „inkognito“ (Fr., 02.01., 09:00), Routine „inkognito“ (täglich 08:00), neue Daten der Live-Seite „inkognito“, 1 Anstoß von „inkognito“. ${unread}`,
  ]);
});

it('nobody reads in a conversation with the CEO what an incognito agent has promised', async () => {
  const { engine, store, anna, paula, promise, told } = scene();
  promise(store.chatForAgent(paula.id, anna)!.id, 'Scheidung');
  // Set after the promise was made. What counts is the agent's state when it is archived, so the
  // earlier title is masked as well.
  store.setAgentIncognito(paula.id, true);
  await archiveAgent(engine, paula.id, OWNER_ID);
  expect(told(anna)).toEqual([
    'Paula wurde gelöscht. Das kommt nicht mehr: „inkognito“ (Fr., 02.01., 09:00), Routine „inkognito“ (täglich 08:00).',
  ]);
});

it('who waits for an answer of a deleted agent reads that it does not come', async () => {
  const { engine, store, anna, paula, told } = scene();
  const chatId = store.chatForAgent(paula.id, anna)!.id;
  const ask = (text: string) => store.addMessage({ chatId, author: 'human', userId: anna, text });
  const { id: messageId } = ask('Schick die Rechnung');
  // The first question already has a turn that is starting, and the second one below still waits
  // in the queue. Both answers must be reported as lost.
  engine.starting.set(chatId, { agentId: paula.id, messageId, begun: 0, stop: new AbortController() });
  // The engine was created at the real time, so a message of the test's time would be too old.
  const created = new Date().toISOString();
  const next = { cause: 'message', ref: ask('Und bestell Stühle').id, agentId: paula.id, chatId } as const;
  engine.waiting.add({ ...next, created }, { isNeeded: false });
  // The owner sees that two answers are lost but gets no names, since the questions are in Anna's
  // chat.
  const { ends } = lossesFor(engine, { ends: endingWithAgent(engine, paula.id), pauses: NOTHING }, OWNER_ID);
  expect(ends).toEqual([{ kind: 'answer', count: 2, names: [] }]);
  await archiveAgent(engine, paula.id, OWNER_ID);
  // Anna reads her own questions quoted, the one whose turn was starting before the one that was
  // waiting.
  expect(told(anna)).toEqual([
    'Paula wurde gelöscht. Das kommt nicht mehr: Antwort auf „Schick die Rechnung“, Antwort auf „Und bestell Stühle“.',
  ]);
});
