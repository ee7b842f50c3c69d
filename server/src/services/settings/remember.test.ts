/*
 * Drives proposals to remember or forget a fact through the agent's tools, then compares the
 * German answer with the card that was posted or held back. Each test builds its own state with
 * `testSettings()`, seeds memory through `config` or `engine.memory`, and passes an agent, a chat
 * id, a tool name and arguments to `call`. The chat matters as much as the arguments, because the
 * person or round behind it decides which memory is meant and what an answer may reveal. The
 * reception's path is tested by calling `Settings` directly.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { testRound } from '#db/store/testing.ts';
import { MEMORY_SPLIT_KEY } from '#services/config/prompt-context.ts';
import { testSettings } from './testing.ts';

/**
 * Anchored at the start only, so hints may follow the phrase. The answer for a duplicate, which
 * begins with "Liegt", does not match.
 */
const PROPOSED = /^Vorschlag liegt dem Nutzer als Karte vor/;

describe('proposing a fact', () => {
  it('posts one card and writes one line for different spellings of a fact', async () => {
    const { config, agent, chat, call, decide } = testSettings();
    const ada = agent('Ada');
    const remember = (fact: string) => call(ada, chat(ada, OWNER_ID), 'remember', { fact, scope: 'agent' });
    const first = await remember('Kunden immer siezen');
    // Case and the closing full stop do not make a new fact, so the open first card blocks this
    // one.
    expect((await remember('KUNDEN IMMER SIEZEN.')).answer).toBe('Liegt dem Nutzer schon als Vorschlag vor.');
    const other = await remember('Mag Tee');
    decide(first.id, OWNER_ID);
    // The person edits the second card into the fact that the first has just written. Duplicates
    // must therefore be caught on acceptance too, not just when proposing.
    expect(decide(other.id, OWNER_ID, { fact: 'KUNDEN IMMER SIEZEN.' }).hint).toBe(
      'Stand schon im Gedächtnis.',
    );
    expect(config.forget('agent', ada, 'Kunden immer siezen', 'human', 'Vergessen').ok).toBe(true);
  });

  it('shows it as one sentence, without leftover tags of a tool call', async () => {
    const { agent, chat, call, eventsOf } = testSettings();
    const ada = agent('Ada');
    // Cleaning drops the leading dash, the double space and everything from `</fact>` on, leaving
    // "Trinkt Tee". The scope inside the leftover tag is not taken over: the card gets `person`.
    const { answer, card } = await call(ada, chat(ada, OWNER_ID), 'remember', {
      fact: '- Trinkt  Tee</fact>\n<parameter name="scope">agent',
      rationale: 'w'.repeat(400),
      section: 'Vorlieben',
    });
    expect(answer).toMatch(PROPOSED);
    // Compares the whole card, so an unexpected field with a value fails the test. The 400
    // characters of rationale end up as 300, the limit in `addCard`.
    expect(card).toEqual({
      type: 'setting',
      agentId: ada.id,
      taskId: null,
      kind: 'remember',
      scope: 'person',
      title: 'Für dich merken (Vorlieben): Trinkt Tee',
      fact: 'Trinkt Tee',
      section: 'Vorlieben',
      rationale: 'w'.repeat(300),
      status: 'open',
    });
    expect(eventsOf('message.new')).toHaveLength(1);
  });

  it('has the agent say that the card starts with the memory of one person', async () => {
    const { agent, chat, call } = testSettings();
    const ada = agent('Ada');
    const price = { fact: 'Der Saal kostet 180 €', scope: 'norv' };
    expect((await call(ada, chat(ada, OWNER_ID), 'remember', price)).answer).toContain(
      'noch „Für alle“ wählen',
    );
  });

  // Rows pair a fact with its answer: strings must match exactly, patterns need only match. The
  // length limit is inclusive, as 300 characters pass and 301 are refused.
  it.each([
    ['  - ', 'Leerer Fakt — nichts vorgeschlagen.'],
    ['x'.repeat(301), 'Zu lang — ein Fakt ist ein kurzer Satz (max. 300 Zeichen).'],
    ['x'.repeat(300), PROPOSED],
    // The agent has to learn that the longer line may be wrong now. It would otherwise only say that it knows this.
    ['MAG TEE.', /^Steht schon im Gedächtnis, .* längeren Notiz\. .* mit forget /],
    // The comment at the top of the file is not a known fact.
    ['Eine Zeile = ein Fakt', PROPOSED],
  ])('%j', async (fact, expected) => {
    const { agent, config, chat, call } = testSettings();
    const ada = agent('Ada');
    // "MAG TEE." is contained in this longer line once case and full stop are ignored, which
    // triggers the answer about a longer note.
    config.remember('agent', ada, 'Mag Tee am Morgen', 'human', '');
    const { answer } = await call(ada, chat(ada, OWNER_ID), 'remember', { fact, scope: 'agent' });
    expect(answer).toEqual(expected instanceof RegExp ? expect.stringMatching(expected) : expected);
  });

  it('promises no shared memory, because the person chooses one on the card', async () => {
    const { agent, chat, call } = testSettings();
    const ada = agent('Ada');
    const { card } = await call(ada, chat(ada, OWNER_ID), 'remember', {
      fact: 'Toner ist leer',
      scope: 'norv',
    });
    expect(card).toMatchObject({ scope: 'norv', title: 'Merken: Toner ist leer' });
  });

  // Duplicates are judged by the target memory, not by the proposing agent. Ben is blocked by
  // Ada's card for the owner, yet may propose the same fact for Mia, whose memory is separate. The
  // shared memory is one for all, so Ada's card in the owner's chat also blocks Ben in Mia's.
  it('posts one card per memory, even if several agents propose the fact', async () => {
    const { agent, store, chat, call } = testSettings();
    const [mia, ada, ben] = [store.addUser('Mia'), agent('Ada'), agent('Ben')];
    const propose = async (by: typeof ada, person: string, scope: string) =>
      (await call(by, chat(by, person), 'remember', { fact: 'Firma in Kiel', scope })).answer;
    const open = 'Liegt dem Nutzer schon als Vorschlag vor.';

    expect(await propose(ada, OWNER_ID, 'person')).toMatch(PROPOSED);
    expect(await propose(ben, OWNER_ID, 'person')).toBe(open);
    expect(await propose(ben, mia, 'person')).toMatch(PROPOSED);
    expect(await propose(ada, OWNER_ID, 'norv')).toMatch(PROPOSED);
    expect(await propose(ben, mia, 'norv')).toBe(open);
    expect(await propose(ada, OWNER_ID, 'agent')).toBe(open);
  });

  it('is refused for a full memory, and tells the agent what to do', async () => {
    const { agent, config, store, chat, call } = testSettings();
    const ada = agent('Ada');
    const own = chat(ada, OWNER_ID);
    const round = testRound(store, OWNER_ID, [store.addUser('Mia')], [ada.id]);
    // Two characters of bullet plus 3990 make the 3992 in the answers; the section heading is not
    // counted. Another bullet with the 12 characters of "Ben: 030 123" would pass 4000.
    const full = `- ${'x'.repeat(3_990)}`;
    config.writePersonMemory(OWNER_ID, `## Kontakte\n${full}`);
    config.writePersonMemory(round, full);

    const contact = { fact: 'Ben: 030 123', section: 'Kontakte' };
    expect((await call(ada, own, 'remember', contact)).answer).toMatch(
      /^Dieser Abschnitt im Gedächtnis des Nutzers ist voll \(3992 von 4000 Zeichen\)/,
    );
    // Without a section the same fact fits, because the limit applies to the section and not to
    // the person's whole memory.
    expect((await call(ada, own, 'remember', { fact: 'Ben: 030 123' })).answer).toMatch(PROPOSED);
    expect((await call(ada, round, 'remember', contact)).answer).toMatch(/voll \(3992 von 4000 Zeichen\)/);

    config.writePersonMemory(round, '');
    const { card, answer } = await call(ada, round, 'remember', contact);
    expect(answer).toMatch(/nur in dieser Runde/);
    expect(card).toMatchObject({ title: 'Für die Runde merken: Ben: 030 123' });
    // A round's memory takes no section, so the requested one is dropped from the card.
    expect(card).not.toHaveProperty('section');
  });
});

it('a proposal to forget needs exactly one matching line', async () => {
  const { agent, config, chat, call } = testSettings();
  const ada = agent('Ada');
  config.writePersonMemory(OWNER_ID, '- Mag Tee\n- Tee am Morgen\n* Wohnt in Kiel');
  const forget = (fact: string) => call(ada, chat(ada, OWNER_ID), 'forget', { fact });
  expect((await forget('Kaffee')).answer).toBe('Nicht im Gedächtnis gefunden.');
  // Matching ignores case and accepts part of a line, so "tee" hits two of the three lines and no
  // choice is made for the agent.
  expect((await forget('tee')).answer).toBe(
    'Mehrdeutig — genauer bitte. Treffer:\n- Mag Tee\n- Tee am Morgen',
  );
  expect((await forget('kiel')).card).toMatchObject({
    kind: 'forget',
    title: 'Für dich vergessen: Wohnt in Kiel',
    fact: 'Wohnt in Kiel',
  });
});

it('answers reveal nothing of the shared memory to a member until it has been split', async () => {
  const { agent, config, store, chat, call } = testSettings();
  const mia = store.addUser('Mia');
  const ada = agent('Ada');
  config.remember('norv', null, 'Konto bei der Bank', 'human', '');
  store.writeSetting(MEMORY_SPLIT_KEY, 'pending');
  const ask = async (person: string, tool: string) =>
    (await call(ada, chat(ada, person), tool, { fact: 'Konto', scope: 'norv' })).answer;
  // While the split is pending, Mia gets the same answer as for a missing fact, and her proposal
  // to remember goes through as if it were new. The owner is told that the fact is already there.
  expect(await ask(mia, 'forget')).toBe('Nicht im Gedächtnis gefunden.');
  expect(await ask(OWNER_ID, 'remember')).toMatch(/^Steht schon im Gedächtnis/);
  expect(await ask(mia, 'remember')).toMatch(PROPOSED);
});

it('an agent that forgets something quotes nothing to others that only the owner has told it', async () => {
  const { engine, agent, store, chat, call } = testSettings();
  const mia = store.addUser('Mia');
  const ada = agent('Ada');
  const fact = 'Tom wird im Mai entlassen';
  const heard = { agentId: ada.id, kind: 'fact', text: fact, sourceType: 'agent', userId: OWNER_ID } as const;
  // The fact has the shared scope but carries the owner's `userId`, and that origin is what must
  // keep it from others.
  engine.memory.createFact({ ...heard, scope: 'norv' });
  const forget = (chatId: string) => call(ada, chatId, 'forget', { fact: 'entlassen' });
  // The round includes the owner, but Mia reads along, so it is treated like her private chat.
  for (const chatId of [testRound(store, OWNER_ID, [mia], [ada.id]), chat(ada, mia)]) {
    expect(await forget(chatId)).toEqual({
      answer: 'Nicht im Gedächtnis gefunden.',
      id: '',
      card: undefined,
    });
  }
  expect((await forget(chat(ada, OWNER_ID))).card).toMatchObject({ kind: 'forget', scope: 'person', fact });
});

it('the reception proposes facts for the person, and gets a short reason when refused', () => {
  const { engine, store, cards } = testSettings();
  const chat = store.norvChat(null, OWNER_ID)?.id ?? '';
  const propose = (fact: string) => engine.settings.proposeNorvRemember(chat, fact, 'hast du gesagt');
  expect(propose('Mag Tee')).toEqual({ ok: true, message: 'Vorschlag liegt als Karte vor.' });
  expect(propose('mag tee')).toEqual({ ok: false, message: 'liegt schon als Vorschlag vor' });
  expect(propose(' ')).toEqual({ ok: false, message: 'leer' });
  // The array must have exactly one element, which proves that the two refused calls posted
  // nothing. `addCard` stores a null `agentId` on a system message, while the card keeps the empty
  // string.
  expect(cards(chat)).toMatchObject([
    { card: { agentId: '', scope: 'person' }, message: { author: 'system', agentId: null } },
  ]);
});
