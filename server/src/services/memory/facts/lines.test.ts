/*
 * Checks that taking back or correcting a sentence reaches its facts, its lines in the memory
 * files and the open cards that propose it. The tests share one scene in which a sentence is first
 * accepted through a card, which gives it both a line and a fact. They then end it in different
 * ways and compare what the agent is told, which facts still hold and what the cards show. Other
 * cases fix the limits: longer notes, the same sentence of another person, moved lines and shared
 * knowledge have to survive.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import type { Agent } from '@norv/shared/records/agent';
import type { CardOf } from '@norv/shared/records/cards';
import type { MemoryEntry } from '@norv/shared/records/memory';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, test } from 'vitest';
import { testRound } from '#db/store/testing.ts';
import type { TestEngineOptions } from '#engine/testing.ts';
import { configHistory, resetToCommit } from '#services/config/history.ts';
import { noticeEdits } from '#services/config/memory-files.ts';
import { testSettings } from '#services/settings/testing.ts';
import { applyMemorySplit } from '../split.ts';
import { listFacts } from './rows.ts';

/**
 * Written here without a full stop. Tests often accept it as `${FEST}.`, and both spellings have
 * to count as the same fact. `toContain(FEST)` matches both, and also a longer line that starts
 * with the sentence.
 */
const FEST = 'Das Sommerfest ist im Juni';

/** The owner, a member with a private agent and their round, each with the sentence as a line and as a fact. */
function withFest(options: TestEngineOptions = {}) {
  const scene = testSettings(options);
  const { engine, store, config, agent, chat, clock } = scene;
  // Cards have the real time.
  clock.now = new Date();
  // The clock has to be set before this, because `endElsewhere` compares a fact's creation time
  // with the time of a card.
  const { memory } = engine;
  const mia = store.addUser('Mia');
  const paula = agent('Paula');
  const steuer = agent('Steuer', { visibility: 'private' }, mia);
  const round = testRound(store, OWNER_ID, [mia], [paula.id]);
  // `principal` owns the facts and the memory that are looked up, while `person` decides the
  // cards. They differ for the round: its facts belong to the round's id, but Mia presses the
  // button. Facts of the private agent belong to Mia.
  const places = {
    owner: { principal: OWNER_ID, by: paula, chatId: chat(paula, OWNER_ID), person: OWNER_ID },
    member: { principal: mia, by: paula, chatId: chat(paula, mia), person: mia },
    round: { principal: round, by: paula, chatId: round, person: mia },
    'private agent': { principal: mia, by: steuer, chatId: chat(steuer, mia), person: mia },
  } as const;

  return {
    ...scene,
    memory,
    mia,
    paula,
    places,
    /** Accepts the sentence from a card, and proposes it once more with another agent's words. */
    async remember(place: keyof typeof places, scope = place === 'private agent' ? 'agent' : 'person') {
      // The first card is accepted and gives the line and the fact, both with a full stop. The
      // second one asks for the other scope and is left open, so a test can see whether it becomes
      // outdated.
      const { by, chatId, person, principal } = places[place];
      const { id } = await scene.call(by, chatId, 'remember', { fact: `${FEST}.`, scope });
      scene.decide(id, person, { scope: scope as 'agent' });
      const open = await scene.call(by, chatId, 'remember', {
        fact: FEST,
        scope: scope === 'agent' ? 'person' : 'agent',
      });
      // Takes the first fact of the principal, so call this once for each place, before other
      // facts exist there.
      const fact = listFacts(scene.engine, { owner: principal })[0] as MemoryEntry;
      return { fact, open: open.id };
    },
    // The whole context as one string, so a check covers the agent's memory and the person's
    // memory together.
    prompt: (by: Agent, principal: string) => JSON.stringify(config.promptContext(by, principal)),
    card: (id: string) => store.message(id)?.card as CardOf<'setting'>,
    /** Edits a file that has settled with another program, and waits until that counts. */
    editOutside(file: string, change: (text: string) => string) {
      // Looks 13 times (0 to 12) with no change in between, after which the file counts as
      // settled.
      const settle = () => {
        for (let look = 0; look <= 12; look++) noticeEdits(config);
      };
      // Without this first round, changes still pending from earlier steps would mix with the edit
      // that is tested.
      settle();
      scene.edit(file, change);
      config.sync();
      settle();
    },
  };
}

test.each(['owner', 'private agent'] as const)(
  'a sentence that %s has accepted in two memories ends in both',
  async (place) => {
    const { memory, places, call, decide, prompt, engine } = withFest();
    const { by, chatId, person } = places[place];
    const accept = async (scope: 'agent' | 'person', fact: string) => {
      const { id } = await call(by, chatId, 'remember', { fact, scope });
      decide(id, person, { scope });
    };
    // A sentence accepted for `person` is stored with the scope `norv` and an owner, so
    // `factIn('norv')` finds the personal copy and `factIn('agent')` the one of the agent.
    const factIn = (scope: string) =>
      listFacts(engine, { userId: person }).find((fact) => fact.scope === scope) as MemoryEntry;

    await accept('agent', FEST);
    await accept('person', `${FEST}.`);
    // Names only the personal copy. The agent's copy differs by the full stop and has to be
    // corrected along with it.
    memory.markWrong(factIn('norv').id, 'Das Fest ist im Juli');
    expect(prompt(by, person)).not.toContain(FEST);
    // Three parts mean two occurrences of the corrected sentence: one line in each of the two
    // memories.
    expect(prompt(by, person).split('Das Fest ist im Juli')).toHaveLength(3);
    // The opposite direction: this time the agent's copy is named, and the personal one has to go
    // too.
    memory.forget(factIn('agent').id);
    expect(prompt(by, person)).not.toContain('Das Fest ist im Juli');
    expect(listFacts(engine, { userId: person })).toEqual([]);

    // The same start again, now ended by a card of the `forget` tool instead of a direct call.
    await accept('agent', FEST);
    await accept('person', `${FEST}.`);
    const { id } = await call(by, chatId, 'forget', { fact: FEST });
    decide(id, person);
    expect(prompt(by, person)).not.toContain(FEST);
  },
);

test('a sentence that a person moves to their own memory with two cards stays there', async () => {
  const { config, places, call, decide, prompt, paula, clock } = withFest();
  const { by, chatId, person } = places.owner;
  // Writes only the line. No fact belongs to it, so the `forget` card has to work on the file
  // alone.
  config.remember('agent', paula, FEST, 'human', 'Gemerkt');
  // The order matters: `forget` is proposed first but decided last, after the sentence has been
  // accepted elsewhere.
  const forget = await call(by, chatId, 'forget', { fact: FEST, scope: 'agent' });
  const remember = await call(by, chatId, 'remember', { fact: FEST, scope: 'person' });
  // One second ahead of the real time, so the accepted fact is newer than the `forget` card.
  // `endElsewhere` spares a `remember` fact only if it was created after the proposal.
  clock.now = new Date(Date.now() + 1000);
  decide(remember.id, person, { scope: 'person' });
  decide(forget.id, person);
  expect(config.memory('agent', paula)).not.toContain(FEST);
  expect(prompt(by, person)).toContain(FEST);
});

test('people read that a sentence which they correct or forget is still in their own or the shared memory', () => {
  const { memory, config } = withFest();
  // Creates a fact without a line in a file, so a line named in the note can only come from the
  // calls to `remember`.
  const say = (text: string, userId: string | null) =>
    memory.createFact({ scope: 'norv', kind: 'fact', text, sourceType: 'remember', userId });
  const own = (text: string) => say(text, OWNER_ID);
  config.remember('norv', null, FEST, 'human', 'Gemerkt');
  const note = 'Im gemeinsamen Wissen steht der Satz noch.';
  // The fact is personal, so its correction must not touch the shared line. The note tells the
  // person that the line remains.
  expect(memory.markWrong(own(FEST).id, 'Das Fest ist im Juli').note).toBe(`Berichtigt. ${note}`);
  expect(memory.forget(own(FEST).id).note).toBe(`Vergessen. ${note}`);
  // No memory file has this sentence, so there is nothing to report.
  expect(memory.forget(own('Mag Tee').id).note).toBeUndefined();

  config.remember('person', null, 'Mag Saft', 'human', 'Gemerkt', OWNER_ID);
  // The reverse case: the fact is shared (owner null), and the remaining line is in the owner's
  // personal memory.
  expect(memory.forget(say('Mag Saft', null).id).note).toBe(
    'Vergessen. In deinem Gedächtnis steht der Satz noch.',
  );
});

// Four places times six ways give 24 runs, each with a scene of its own.
describe.each(['owner', 'member', 'round', 'private agent'] as const)('a sentence of %s', (place) => {
  test.each(['page', 'correction', 'deletion', 'editor', 'other program', 'tool'] as const)(
    'is taken back by %s',
    async (way) => {
      const scene = withFest();
      const { memory, config, places, call, decide, prompt, card } = scene;
      const { by, principal, chatId, person } = places[place];
      const { fact, open } = await scene.remember(place);
      expect(prompt(by, principal)).toContain(FEST);
      // Without this check, a card that was never open could pass the last expectation.
      expect(card(open).status).toBe('open');

      if (way === 'page') memory.markWrong(fact.id);
      if (way === 'correction') memory.markWrong(fact.id, 'Das Sommerfest ist im Juli');
      if (way === 'deletion') memory.forget(fact.id);
      // An agent's file is saved by the agent's id, the memory of a person or round by the
      // principal. Both saves replace the whole text, so the sentence counts as removed.
      if (way === 'editor' && place === 'private agent') config.writeFile(by.id, 'MEMORY.md', '', 'human');
      else if (way === 'editor') config.writePersonMemory(principal, '- Mag Tee');
      if (way === 'other program') {
        // A round has its file under `groups`, and an agent's folder is named by its slug instead
        // of an id.
        const folders = { owner: 'people', member: 'people', round: 'groups', 'private agent': 'agents' };
        const name = place === 'private agent' ? by.slug : principal;
        scene.editOutside(`${folders[place]}/${name}/MEMORY.md`, (text) => text.replace(`- ${FEST}.\n`, ''));
      }
      if (way === 'tool') {
        // The agent looks in the wrong memory first.
        const { id } = await call(by, chatId, 'forget', { fact: 'sommerfest', scope: 'norv' });
        // The request has the wrong memory and only a lower-case part of the sentence. The card
        // still has to find the full line where it really is.
        expect(decide(id, person).status).toBe('applied');
      }

      expect(prompt(by, principal)).not.toContain(FEST);
      // The editor's new line `Mag Tee` is not expected here: a line written by hand doesn't
      // become a fact.
      expect(listFacts(scene.engine, { owner: principal }).map(({ text }) => text)).toEqual(
        way === 'correction' ? ['Das Sommerfest ist im Juli'] : [],
      );
      expect(prompt(by, principal).includes('im Juli')).toBe(way === 'correction');
      expect(card(open)).toMatchObject({ status: 'outdated', hint: 'Gilt nicht mehr.' });
    },
  );
});

test('the owner no longer reads what a member has proposed for everybody and then forgotten', async () => {
  const { engine, memory, places, mia, paula, chat, cards, call, decide } = withFest();
  const { id } = await call(paula, places.member.chatId, 'remember', { fact: FEST });
  decide(id, mia, { scope: 'norv' });
  // A function, because the card is changed later and has to be read again.
  const proposal = () => cards(chat(paula, OWNER_ID)).at(-1)?.card;
  expect(proposal()).toMatchObject({ status: 'open', fact: FEST });
  memory.forget(listFacts(engine, { owner: mia })[0]?.id ?? '');
  expect(proposal()).toMatchObject({ status: 'outdated', title: 'Vorschlag von Mia' });
  // Searches the whole card, since the sentence could remain in a field other than `fact`.
  expect(JSON.stringify(proposal())).not.toContain('Sommerfest');
});

test('a longer note stays and is named, and so does the same sentence of another person', async () => {
  const scene = withFest();
  const { memory, config, mia, paula, prompt } = scene;
  const { fact } = await scene.remember('owner');
  await scene.remember('member');
  // Contains the sentence but says more, so it is not the same fact and may only be reported.
  config.remember('person', null, `${FEST}, aber nur bei Sonne`, 'human', '', OWNER_ID);
  expect(memory.forget(fact.id)).toEqual({
    ok: true,
    note: `Vergessen. Eine längere Notiz enthält es noch: „${FEST}, aber nur bei Sonne“`,
  });
  // The full stop and the line break matter: the bare sentence would also match the longer note,
  // which stays.
  expect(config.memory('person', null, OWNER_ID)).not.toContain(`${FEST}.\n`);
  expect(prompt(paula, mia)).toContain(FEST);
  expect(listFacts(scene.engine, { owner: mia })).toHaveLength(1);
});

test('an unreadable file refuses the correction, and nothing has changed', async () => {
  const scene = withFest();
  const { fact } = await scene.remember('owner');
  const file = scene.path('people', OWNER_ID, 'MEMORY.md');
  // The byte 0xff never occurs in valid UTF-8, so the file can't be read as text.
  writeFileSync(file, Buffer.concat([readFileSync(file), Buffer.of(0xff)]));
  // `markWrong` checks the files before its transaction, so the refusal comes before a fact has
  // changed.
  expect(() => scene.memory.markWrong(fact.id, 'Im Juli')).toThrow(expect.objectContaining({ status: 409 }));
  expect(listFacts(scene.engine, { owner: OWNER_ID })).toMatchObject([{ id: fact.id }]);
});

test('a correction from a conversation proposes the new line, which replaces the old one', async () => {
  const scene = withFest();
  const { memory, config, places, paula, cards, decide, prompt } = scene;
  const { fact } = await scene.remember('owner');
  const values = { scope: 'norv', kind: 'fact', sourceType: 'pelko', userId: OWNER_ID } as const;
  const { chatId } = places.owner;
  for (const [text, replaces] of [['Das Sommerfest ist im Juli', fact.id]] as const) {
    // `replaces` ends the old fact at once, but its line stays in the file until the person
    // accepts the card.
    memory.proposeCorrection(memory.createFact({ ...values, text, replaces }), paula, chatId);
  }
  const { id, card } = cards(chatId).at(-1)!;
  expect(card).toMatchObject({
    kind: 'remember',
    fact: 'Das Sommerfest ist im Juli',
    replaces: [{ id: fact.id, sentence: `${FEST}.` }],
  });
  expect(prompt(paula, OWNER_ID)).toContain(FEST);
  // The person changes the text while accepting. It then differs from the newest fact, so
  // `acceptCorrection` corrects that fact as well as replacing the line.
  decide(id, OWNER_ID, { fact: 'Das Sommerfest ist im Juli in Köln' });
  expect(config.memory('person', null, OWNER_ID)).toBe(
    '## Sonstiges\n- Das Sommerfest ist im Juli in Köln\n',
  );
  expect(listFacts(scene.engine, { owner: OWNER_ID }).map(({ text }) => text)).toEqual([
    'Das Sommerfest ist im Juli in Köln',
  ]);
});

test.each(['card', 'page'] as const)('of two corrections, the later one on the %s holds', async (way) => {
  const scene = withFest();
  const { memory, config, places, paula, cards, decide } = scene;
  let { fact } = await scene.remember('owner');
  const { chatId } = places.owner;
  const correct = (text: string) => {
    const values = { scope: 'norv', kind: 'fact', sourceType: 'pelko', userId: OWNER_ID } as const;
    // Keeps the newest fact, so that a second correction continues the chain instead of branching
    // off from the first sentence.
    fact = memory.createFact({ ...values, text, replaces: fact.id });
    memory.proposeCorrection(fact, paula, chatId);
    return cards(chatId).at(-1)!.id;
  };
  const first = correct('Das Sommerfest ist im Juli');
  // On the page, the corrected fact has no line yet. The file still has the sentence from before
  // it, which `markWrong` finds through the earlier versions.
  if (way === 'card') decide(correct('Das Sommerfest ist im August'), OWNER_ID);
  else memory.markWrong(fact.id, 'Das Sommerfest ist im August');
  expect(scene.card(first)).toMatchObject({ status: 'outdated', hint: 'Gilt nicht mehr.' });
  expect(config.memory('person', null, OWNER_ID)).toBe('## Sonstiges\n- Das Sommerfest ist im August\n');
  expect(listFacts(scene.engine, { owner: OWNER_ID }).map(({ text }) => text)).toEqual([
    'Das Sommerfest ist im August',
  ]);
});

test('an edit with another program ends no fact that it only moves, and restoring a file restores its facts', async () => {
  const scene = withFest();
  const { engine, config, mia, places, edit, editOutside, read } = scene;
  await scene.remember('private agent');
  const facts = () => listFacts(engine, { owner: mia }).map(({ text }) => text);
  const [ofAgent, ofPerson] = [
    `agents/${places['private agent'].by.slug}/MEMORY.md`,
    `people/${mia}/MEMORY.md`,
  ];
  config.writePersonMemory(mia, '- Mag Tee');
  const before = read(ofAgent);
  // The line is added to the new file before it leaves the old one, so at no time is it missing
  // from both.
  edit(ofPerson, (text) => `${text}- ${FEST}\n`);
  editOutside(ofAgent, (text) => text.replace(`- ${FEST}.\n`, ''));
  expect(read(ofPerson)).toContain(FEST);
  // The full stop shows that this is still the original fact, although the line in the other file
  // has none.
  expect(facts()).toEqual([`${FEST}.`]);

  // Now the last line is gone, so the fact ends.
  editOutside(ofPerson, () => '- Mag Tee\n');
  expect(facts()).toEqual([]);
  // The line comes back, and `followEdit` makes the ended fact valid again.
  editOutside(ofAgent, () => before);
  expect(facts()).toEqual([`${FEST}.`]);
});

test('lines of the shared memory end with their facts, but not when the memory is split', async () => {
  // The test needs git, because it later returns to an earlier commit.
  const { config, engine, memory, mia, paula, call, chat, editOutside } = withFest({ git: true });
  const share = (text: string) => {
    // `remember` writes the line and `fromRemember` stores the fact, so shared knowledge needs
    // both calls.
    config.remember('norv', null, text, 'human', 'Gemerkt');
    memory.fromRemember('norv', null, text, 'msg_1', null);
  };
  const shared = () => listFacts(engine, { userId: mia }).map(({ text }) => text);
  share(FEST);
  share('Mag Tee');
  const refused = await call(paula, chat(paula, mia), 'forget', { fact: FEST });
  expect(refused.answer).toBe('Das steht im gemeinsamen Wissen, und das ändert nur der Besitzer.');

  applyMemorySplit(engine, []);
  expect(shared().sort()).toEqual([FEST, 'Mag Tee']);
  share('Firma in Kiel');
  // Only `Firma in Kiel` ends with its line. The two facts from before the split have to outlast
  // the emptied file.
  config.writeNorvFile('MEMORY.md', '', 'human');
  expect(shared().sort()).toEqual([FEST, 'Mag Tee']);

  // The same holds for edits with another program, and for going back to an earlier state.
  share('Firma in Mainz');
  // Ends the fact about Mainz. Trier gets a line but no fact, so it is missing from the list
  // below.
  editOutside('MEMORY.md', (text) => text.replace('Mainz', 'Trier'));
  share('Firma in Köln');
  // Taken after Köln and before Bonn, so the reset removes only the line about Bonn, and its fact
  // ends.
  const [{ hash } = { hash: '' }] = configHistory(config, null);
  share('Firma in Bonn');
  resetToCommit(config, null, hash);
  expect(shared().sort()).toEqual([FEST, 'Firma in Köln', 'Mag Tee']);
});

test('a line that somebody moves to another memory on the page stays there', async () => {
  const scene = withFest();
  const { config, mia, places } = scene;
  await scene.remember('private agent');
  // Saves the new place first. Emptying the agent's file afterwards must count as a move, not as
  // taking the sentence back everywhere.
  config.writePersonMemory(mia, `- Mag Tee\n- ${FEST}.`);
  config.writeFile(places['private agent'].by.id, 'MEMORY.md', '', 'human');
  expect(config.memory('person', null, mia)).toContain(FEST);
});
