/*
 * Checks the life of facts from entry through correction, deletion and restoring to the proposal
 * after frequent use. Each test builds its own scene with `withPeople`, so no facts carry over
 * from one to the next. Facts go in through the memory and are read back as search hits, as rows
 * or as chains, because a fact's chunk and its row have to change together. Who may see a fact
 * depends on its owner: a person, a round, or null for a shared one.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { MemoryHit } from '@norv/shared/records/memory';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { testAgent, testRound } from '#db/store/testing.ts';
import { Memory } from '../index.ts';
import { memoryStatus } from '../status.ts';
import { memoryScene } from '../testing.ts';
import type { NewFact } from '../types.ts';
import { countRetrievals } from './promotion.ts';
import { listFacts } from './rows.ts';

const COLOGNE = 'Die Firma sitzt in Köln.';

function withPeople() {
  const scene = memoryScene();
  const { store, memory } = scene;
  const mia = store.addUser('Mia');
  const tom = store.addUser('Tom');
  // `more` is spread last, so a test can override the defaults. Passing null as the user makes a
  // shared fact, while leaving the user out makes it the owner's.
  const add = (text: string, userId: string | null = OWNER_ID, more: Partial<NewFact> = {}) =>
    memory.createFact({ scope: 'norv', kind: 'fact', text, sourceType: 'pelko', userId, ...more });
  return { ...scene, mia, tom, add };
}

test('two people who enter the same sentence each find their own fact, even after a correction', async () => {
  const { engine, memory, mia, tom, add, find, events } = withPeople();
  const [own, mias] = [add(COLOGNE), add(COLOGNE, mia)];
  // Entering the sentence again with other spacing returns the existing fact. Mia's equal sentence
  // has another owner and stays separate.
  expect([add(' die  Firma sitzt in Köln.').id, mias.id === own.id]).toEqual([own.id, false]);
  // Three entries cause two events, because the repeated one changes nothing.
  expect(events.filter(({ type }) => type === 'memory.updated')).toHaveLength(2);
  expect([await find('Köln', OWNER_ID), await find('Köln', mia), await find('Köln', tom)]).toEqual([
    [COLOGNE],
    [COLOGNE],
    [],
  ]);

  // Without a corrected text, this only ends the fact, which stays in the list of old ones.
  memory.markWrong(mias.id);
  expect(await find('Köln', mia)).toEqual([]);
  // An ended fact doesn't count as a duplicate, so the sentence gets a new row.
  const again = add(COLOGNE, mia);
  expect(await find('Köln', mia)).toEqual([COLOGNE]);
  expect(listFacts(engine, { userId: mia, withOld: true }).map(({ id }) => id)).toEqual([again.id, mias.id]);
  expect(listFacts(engine, { userId: mia }).map(({ id }) => id)).toEqual([again.id]);
  // A fact that has already ended can't be marked again.
  expect(() => memory.markWrong(mias.id)).toThrow(expect.objectContaining({ status: 409 }));
});

test('the facts of a round are visible to its people, and a round finds no personal facts', async () => {
  const { engine, store, memory, mia, tom, add, find } = withPeople();
  const { agent } = testAgent(store);
  const round = testRound(store, OWNER_ID, [mia], [agent.id]);
  // The round's id stands where a person's id otherwise would, which makes the fact visible to its
  // members.
  add('Das Fest ist im Mai.', round);
  add('Das Fest wird teuer.', OWNER_ID);
  add('Das Fest ist öffentlich.', null);
  const scope = { agentId: agent.id, projectIds: [], chatId: round, userId: round };
  const count = async (person: string) => [
    (await find('Fest', person)).length,
    listFacts(engine, { userId: person }).length,
    memoryStatus(engine, memory, person).facts,
  ];
  // The rows are the owner, Mia and Tom; the columns are search, list and status, which have to
  // agree. Mia misses the owner's personal fact, and Tom, who is outside the round, gets only the
  // shared one.
  expect([await count(OWNER_ID), await count(mia), await count(tom)]).toEqual([
    [3, 3, 3],
    [2, 2, 2],
    [1, 1, 1],
  ]);
  // The owner's personal fact is missing although the owner belongs to the round.
  expect((await find('Fest', round, { scope })).sort()).toEqual([
    'Das Fest ist im Mai.',
    'Das Fest ist öffentlich.',
  ]);
});

test('agents have separate lessons, and undoing one restores the lesson that it superseded', () => {
  const { store, memory, add } = withPeople();
  const [ada, ben] = [testAgent(store).agent.id, testAgent(store, { name: 'Ben' }).agent.id];
  const learn = (agentId: string, text: string, more: Partial<NewFact> = {}) =>
    add(text, OWNER_ID, { scope: 'agent', kind: 'lesson', agentId, sourceType: 'review', ...more });
  const first = learn(ada, 'Immer netto.');
  expect([learn(ada, 'Immer netto.').id, learn(ben, 'Immer netto.').id]).toEqual([
    first.id,
    expect.not.stringMatching(first.id),
  ]);
  // The kind is part of the comparison, so a fact with the same words is not the same entry as the
  // lesson.
  expect(learn(ada, 'Immer netto.', { kind: 'fact' }).id).not.toBe(first.id);
  const second = learn(ada, 'Immer brutto.', { replaces: first.id });
  expect(memory.chain(first.id).map(({ text }) => text)).toEqual(['Immer netto.', 'Immer brutto.']);
  // Undoing returns the earlier lesson, valid again and without a successor. The undone one is
  // deleted, so a second undo has nothing to work on and returns null.
  expect(memory.undoLesson(second.id)).toMatchObject({ id: first.id, validUntil: null, replacedBy: null });
  expect([memory.fact(second.id), memory.undoLesson(second.id)]).toEqual([null, null]);
});

test('deleting a fact keeps its chain connected and removes its chunk', async () => {
  const { memory, add, find, mia } = withPeople();
  const first = add('Preis 10');
  const { added: second } = memory.markWrong(first.id, 'Preis 20');
  const { added: third } = memory.markWrong(second!.id, 'Preis 30');
  // Removes the middle of three, so the link of "Preis 10" has to move on to "Preis 30".
  memory.forget(second!.id);
  expect(memory.chain(third!.id).map(({ text }) => text)).toEqual(['Preis 10', 'Preis 30']);
  expect((await find('Preis', OWNER_ID, { withOld: true })).sort()).toEqual(['Preis 10', 'Preis 30']);
  const chunk = [...memory.chunks.all()].find(({ sourceId }) => sourceId === third!.id)!.id;
  // Mia gets "missing" for a chunk that exists but belongs to the owner's fact.
  expect([memory.chunkAccess(chunk, mia), memory.chunkAccess(chunk, OWNER_ID)]).toEqual(['missing', 'ok']);
  // Forgetting the chunk also deletes the fact behind it.
  memory.forgetChunk(chunk);
  expect(memory.fact(third!.id)).toBeNull();
});

test('a forgotten fact leaves neither earlier versions nor copies behind', () => {
  const { engine, store, memory, add, mia } = withPeople();
  const { agent } = testAgent(store);
  const first = add(COLOGNE, mia);
  add(COLOGNE, mia, { scope: 'agent', agentId: agent.id });
  const { added } = memory.markWrong(first.id, 'Die Firma sitzt in Bonn.');
  const facts = () => listFacts(engine, { userId: mia, withOld: true });
  // Two entries and the returned correction make three rows; the fourth also comes from
  // `markWrong`.
  expect(facts()).toHaveLength(4);
  // Forgetting the current version takes the superseded one with it. In the test above, forgetting
  // a superseded version left the others in place.
  memory.forget(added!.id);
  expect(facts()).toEqual([]);
});

test('facts from a transaction that was rolled back are not found', async () => {
  const { store, add, find, events } = withPeople();
  expect(() =>
    store.transaction(() => {
      add(COLOGNE);
      throw new Error('abgebrochen');
    }),
  ).toThrow('abgebrochen');
  // Neither a search hit nor an event may outlast the rollback.
  expect([await find('Köln', OWNER_ID), events]).toEqual([[], []]);
});

test('a new database restores all facts from the facts file, except for broken lines', async () => {
  const { engine, memory, mia, add } = withPeople();
  const old = add(COLOGNE, mia);
  memory.markWrong(old.id, 'Die Firma sitzt in Bonn.');
  add('Trinkt Tee.');
  // The file is read right after this, so it has to be complete once the memory has stopped.
  memory.stop();
  const file = join(engine.daemonOptions.dataDir, 'memory', 'facts.jsonl');
  const lines = readFileSync(file, 'utf8').trimEnd().split('\n');
  expect(lines).toHaveLength(3);
  // Each copy of a valid line has one spoiled field and, except for the numeric id, a new valid
  // id. Only that field can therefore be why it is left out.
  const broken = [
    { created: 'gestern' },
    { kind: 'rumour' },
    { id: 5 },
    { text: ' ' },
    { importance: 9 },
  ].map((change, number) => JSON.stringify({ ...JSON.parse(lines[0]!), id: `fct_${number}`, ...change }));

  const lost = memoryScene();
  lost.store.addUser('Mia');
  mkdirSync(lost.memory.root, { recursive: true });
  writeFileSync(join(lost.memory.root, 'facts.jsonl'), ['{', ...broken, ...lines, ''].join('\n'));
  vi.spyOn(console, 'log').mockReturnValueOnce();
  // The import runs only while the database has no facts, which is why this uses a second, empty
  // scene.
  const next = new Memory(lost.engine);
  next.init();
  expect(listFacts(lost.engine, { withOld: true })).toHaveLength(3);
  // Ids, links and owners come from the file, so the chain can be followed from the old id.
  expect(next.chain(old.id).map(({ text, userId }) => [text, userId])).toEqual([
    [COLOGNE, mia],
    ['Die Firma sitzt in Bonn.', mia],
  ]);
  // Finding the facts by search shows that their chunks were written again after the import.
  expect(await next.search('Tee Firma', { userId: OWNER_ID })).toMatchObject([{ text: 'Trinkt Tee.' }]);
  expect(await next.search('Tee Firma', { userId: mia })).toMatchObject([
    { text: 'Die Firma sitzt in Bonn.' },
  ]);
  next.stop();
});

test('a fact that is often used is proposed once, and only in a chat of its owner', () => {
  const { engine, store, memory, clock, mia, add } = withPeople();
  const { agent, chat } = testAgent(store);
  const fact = add(COLOGNE, OWNER_ID, { importance: 4 });
  const propose = vi.spyOn(engine.settings, 'proposeRemember');
  const recall = (userId: string) => {
    const hits = [{ memoryEntry: fact }] as MemoryHit[];
    countRetrievals(engine, hits, { agentId: agent.id, projectIds: [], chatId: chat.id, userId });
  };
  for (let use = 0; use < 4; use++) recall(OWNER_ID);
  // Moves the first four uses out of the 14 days. Otherwise, the next four would bring the count
  // to eight, above the six at which the proposal comes below.
  clock.now = new Date(clock.now.getTime() + 15 * 86_400_000);
  for (let use = 0; use < 4; use++) recall(OWNER_ID);
  recall(mia);
  expect(propose).not.toHaveBeenCalled();
  recall(OWNER_ID);
  recall(OWNER_ID);
  expect(propose.mock.calls).toMatchObject([
    [{ id: agent.id }, chat.id, COLOGNE, 'person', 'oft gebraucht (6× in 14 Tagen)'],
  ]);
  // The total of 4 + 4 + 1 + 2 includes Mia's use and those older than 14 days.
  expect(memory.fact(fact.id)).toMatchObject({ retrievals: 11, promoted: expect.any(String) });
});
