/*
 * Exercises how setting cards are decided, from the tool call that creates a card to its final
 * status. Most tests build an engine with `withMia`, let an agent propose something in a person's
 * chat, and pass the returned card id to `decide`. They then compare the card with what was really
 * stored: the agent as a given person sees it, the memory files, and the list of facts reported to
 * the memory service. Many tests change the state between proposal and decision, because a
 * decision checks rights, limits and old values again. A refused decision throws and leaves the
 * card open, so several tests decide the same id twice.
 */
import type { Agent } from '@norv/shared/records/agent';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { testRound } from '#db/store/testing.ts';
import { archiveAgent } from '#engine/agents/archive-agent.ts';
import type { TestEngineOptions } from '#engine/testing.ts';
import { configHistory } from '#services/config/history.ts';
import type { Memory } from '#services/memory/index.ts';
import { lessonsOf, topicState } from '#services/memory/learning/lessons.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { testSettings } from './testing.ts';

/**
 * Without a message the spread adds nothing, so the matcher compares the status alone.
 */
const refusal = (status: number, message?: string) =>
  expect.objectContaining({ status, ...(message && { message }) });

/** An engine with two agents: everybody can use Ada, and Steuer is private to the member Mia. */
function withMia(options: TestEngineOptions = {}) {
  // Both memory stubs append to this list in call order. Tests that compare it as a whole
  // therefore also notice an extra or missing report.
  const facts: unknown[][] = [];
  const memory: Partial<Memory> = {
    // The message id is left out of the row. A fact saved for a person is reported with scope
    // `norv` and no agent, so its row reads `['norv', undefined, fact, owner]`; the owner in the
    // last place tells it apart from shared knowledge, which has null there.
    fromRemember: (scope, agent, fact, _messageId, owner) => facts.push([scope, agent?.name, fact, owner]),
    // Returning false says that no stored fact was ended. Deciding a `forget` card relies on this
    // when the memory file had no matching line either: the card then closes as outdated instead
    // of applied.
    factsRemoved: ({ scope, userId }, removed) => {
      facts.push(['forgotten', scope, userId ?? null, ...removed]);
      return false;
    },
    ...options.memory,
  };
  // `memory` comes after the spread, so the merged stubs replace `options.memory`. Methods from
  // the caller still win, because they were spread last into `memory` itself.
  const test = testSettings({ ...options, memory });
  const mia = test.store.addUser('Mia');
  const ada = test.agent('Ada');
  const steuer = test.agent('Steuer', { visibility: 'private' }, mia);
  return {
    ...test,
    mia,
    ada,
    steuer,
    facts,
    // Reads the agent from the store again, since the object from the setup does not show later
    // changes. The person matters because computer access differs per person: the same agent can
    // be `see` for Mia and `off` for the owner.
    agentNow: (agent: Agent, person = OWNER_ID) =>
      test.store.agentFor(test.store.agent(agent.id) ?? agent, person),
    propose: (agent: Agent, person: string, args: Record<string, unknown>) =>
      test.call(agent, test.chat(agent, person), 'propose_setting', args),
    proposeFact: (agent: Agent, person: string, args: Record<string, unknown>) =>
      test.call(agent, test.chat(agent, person), 'remember', args),
  };
}

describe('accepting a change', () => {
  it('does not overwrite a newer value', async () => {
    const { ada, config, propose, decide, agentNow } = withMia();
    // The card remembers the old role `Rechnet`. The direct change to `Übersetzt` makes that value
    // stale, and one stale field outdates the whole card, so the effort stays `medium` although
    // nobody touched it.
    const { id } = await propose(ada, OWNER_ID, { role: 'Schreibt', effort: 'high' });
    config.change(ada.id, { role: 'Übersetzt' }, 'human');
    expect(decide(id, OWNER_ID)).toMatchObject({
      status: 'outdated',
      hint: 'Inzwischen geändert: Rolle. Bitte Ada um einen neuen Vorschlag.',
    });
    expect(agentNow(ada)).toMatchObject({ role: 'Übersetzt', effort: 'medium' });
    // An outdated card is closed like an applied one, so a second decision finds it no longer
    // open.
    expect(() => decide(id, OWNER_ID)).toThrow(refusal(409, 'Vorschlag wurde schon entschieden'));
  });

  it('works in a text with a secret, and never writes the mask in its place', async () => {
    const { ada, store, config, propose, decide, agentNow } = withMia();
    // Replaces the mask of the store, so that the agent's side shows `•••` where the stored text
    // holds the secret.
    store.secretMask = (text) => text.replaceAll('Tresorwert93718264', '•••');
    config.change(ada.id, { description: 'Kennwort: Tresorwert93718264' }, 'human');
    const kept = await propose(ada, OWNER_ID, { instructions: 'Neu. Kennwort: •••' });
    // Accepting the text as proposed would store the three dots instead of the secret. The refusal
    // leaves the card open, which is why the same id can be accepted below with the real value
    // typed in.
    expect(() => decide(kept.id, OWNER_ID)).toThrow(refusal(400));
    expect(agentNow(ada).description).toBe('Kennwort: Tresorwert93718264');
    const instructions = 'Neu. Kennwort: Tresorwert93718264';
    expect(decide(kept.id, OWNER_ID, { new: { instructions } }).status).toBe('applied');
    expect(agentNow(ada).description).toBe(instructions);

    // A text that contains no mask may drop the secret: the check concerns a mask that would be
    // written literally, not the removal of the passage.
    const removed = await propose(ada, OWNER_ID, { instructions: 'Ohne Kennwort' });
    expect(decide(removed.id, OWNER_ID).status).toBe('applied');
    expect(agentNow(ada).description).toBe('Ohne Kennwort');
  });

  it('refuses edited values that could not be proposed', async () => {
    const { store, agent, chat, call, decide } = testSettings();
    const ada = agent('Ada');
    const { id } = await call(ada, chat(ada, OWNER_ID), 'propose_setting', { model: 'opus' });
    // The edit bypasses the tool that checked the proposal, so the decision has to run the
    // setting's own refusal check again. The throw comes before anything is written, and the next
    // edit can still be accepted.
    expect(() => decide(id, OWNER_ID, { new: { model: 'gpt-5.5' } })).toThrow('Unbekanntes Modell „gpt-5.5“');
    expect(store.agent(ada.id)?.model).toBe('sonnet');
    expect(decide(id, OWNER_ID, { new: { model: 'haiku' } }).status).toBe('applied');
  });

  it('writes all fields or none', async () => {
    const { ada, config, propose, decide, agentNow, cards, chat } = withMia();
    const { id } = await propose(ada, OWNER_ID, { role: 'Schreibt', memory: '- Mag Tee' });
    const edited = (memory: string) => ({ new: { memory } });
    // The comment marks take 4 + 3 characters, so this text has 7,994 + 7 = 8,001 and is one too
    // long. The valid role must not be written either, which works because the memory is checked
    // before the first write.
    expect(() => decide(id, OWNER_ID, edited(`<!--${'x'.repeat(7_994)}-->`))).toThrow(refusal(400));
    expect(agentNow(ada).role).toBe('Rechnet');
    expect(cards(chat(ada, OWNER_ID))[0]?.card.status).toBe('open');

    // Comments count against the size limit of the file, but not against that of the memory.
    const memory = `<!--${'x'.repeat(7_993)}-->`;
    expect(decide(id, OWNER_ID, edited(memory))).toMatchObject({ status: 'applied', changed: true });
    expect(agentNow(ada).role).toBe('Schreibt');
    // The stored text ends with a line break that is not part of the edited value, so the 8,000
    // characters accepted above are counted without it.
    expect(config.memory('agent', ada)).toBe(`${memory}\n`);
  });

  it('needs the same right as a change in the profile', async () => {
    const { ada, steuer, mia, config, propose, decide, agentNow, read } = withMia();
    const role = { role: 'Schreibt', computer_use: 'see' };
    const shared = await propose(ada, mia, role);
    expect(decide(shared.id, mia).status).toBe('applied');
    expect(agentNow(ada).role).toBe('Schreibt');
    // The role is `Schreibt` by now, so `Rechnet` is a real change again. Proposing the current
    // value would produce no card.
    const late = await propose(ada, mia, { role: 'Rechnet' });
    // Raising the level after the proposal shows that the right is checked when the card is
    // decided, not just when it is created.
    config.change(ada.id, { level: 'L3' }, 'human');
    expect(() => decide(late.id, mia)).toThrow(
      refusal(403, 'Agenten für alle auf Stufe L3 ändert nur der Besitzer.'),
    );
    const own = await propose(steuer, mia, role);
    expect(decide(own.id, mia).status).toBe('applied');
    expect(agentNow(steuer, mia)).toMatchObject({ role: 'Schreibt', computerUse: 'see' });
    // The agent's file gets the new role, but not the member's computer access.
    expect(read('agents/steuer/AGENT.md')).toMatch(/^role: Schreibt$/m);
    // Read as the owner, whose access is the one kept in the agent's file. Mia's `see` is stored
    // separately and must not show up here.
    expect(agentNow(steuer).computerUse).toBe('off');
  });

  it('stores a member’s computer access only for this member', async () => {
    const { ada, mia, propose, decide, agentNow } = withMia();
    // The tool takes argument names such as `computer_use`, while edits in a decision are keyed by
    // the field name, such as `computerUse`.
    const wish = { computer_use: 'operate', computer_use_apps: 'Mail', computer_use_dirs: '~/Norv' };
    const { id } = await propose(ada, mia, wish);
    const level = (value: string) => ({ new: { computerUse: value } });
    expect(() => decide(id, mia, level('all'))).toThrow(
      refusal(400, 'Mein Rechner: Stufe: aus, sehen, bedienen, voll'),
    );
    expect(() => decide(id, mia, { new: { computerUseDirs: '/etc' } })).toThrow(refusal(400));
    // Both refused edits must leave nothing behind, not even the valid apps from the same card.
    expect(agentNow(ada, mia).computerUse).toBe('off');

    // `see` replaces the proposed `operate`, so the card is marked as changed. Fields without an
    // edit keep their proposed value, hence the app `Mail` is stored too.
    expect(decide(id, mia, level('see'))).toMatchObject({ status: 'applied', changed: true });
    expect(agentNow(ada, mia)).toMatchObject({ computerUse: 'see', computerUseApps: ['Mail'] });
    expect(agentNow(ada)).toMatchObject({ computerUse: 'off', computerUseApps: [] });
  });

  it('closes an old card that only proposes a budget as outdated', () => {
    const { ada, store, chat, decide } = withMia();
    // The card is written straight into the store, because the tool answers budget arguments with
    // a text and creates no card. Deciding drops this field, and a card left without changes
    // closes as outdated.
    const changes = [{ field: 'monthlyBudgetEur', label: 'Monatsbudget (€)', old: '10', new: '20' }] as const;
    const { id } = store.addMessage({
      chatId: chat(ada, OWNER_ID),
      author: 'agent',
      card: {
        type: 'setting',
        agentId: ada.id,
        kind: 'change',
        scope: 'agent',
        title: '',
        rationale: '',
        taskId: null,
        status: 'open',
        changes: [...changes],
      },
    });
    expect(decide(id, OWNER_ID)).toMatchObject({
      status: 'outdated',
      hint: expect.stringMatching(/^Budgets pro Agent/),
    });
  });
});

it('a card can be decided only once, and writes once', async () => {
  const { engine, owner, machine } = await startWithPeople({ git: true });
  const { agent, chat } = engine.config.create(
    { name: 'Ada', role: 'Rechnet', description: '', level: 'L1', model: 'sonnet' },
    'human',
  );
  const location = { chatId: chat.id, taskId: null };
  engine.settings.proposeChange(agent, { role: 'Schreibt' }, location);
  const [card] = engine.store.messages(chat.id);
  // Counted after the proposal, so the difference below belongs to the decision alone.
  const before = configHistory(engine.config, agent.id).length;

  const click = (person: typeof machine) =>
    person.api('POST', `/api/messages/${card?.id}/setting`, { decision: 'apply' });
  // Both requests are sent without waiting for each other. The decision runs synchronously, so
  // whichever comes second finds the card closed. The statuses are sorted because the test does
  // not fix who wins.
  const answers = await Promise.all([click(owner), click(machine)]);
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 409]);
  const history = configHistory(engine.config, agent.id);
  expect(history).toHaveLength(before + 1);
  expect(history[0]?.message).toBe(`Ada: Rolle geändert (Vorschlag, Karte ${card?.id})`);
});

describe('accepting a fact', () => {
  it('writes it to the memory and the section that the person chose', async () => {
    const { ada, config, proposeFact, decide, facts } = withMia();
    const own = await proposeFact(ada, OWNER_ID, { fact: 'Ben: 030 123' });
    // The edit is trimmed before it is saved and compared; it still differs from the proposed
    // number, so the card counts as changed. No scope is given, so the fact goes to the person's
    // own memory.
    expect(decide(own.id, OWNER_ID, { fact: ' Ben: 030 124 ', section: 'Kontakte' })).toMatchObject({
      status: 'applied',
      scope: 'person',
      section: 'Kontakte',
      fact: 'Ben: 030 124',
      changed: true,
    });
    expect(config.memory('person', null, OWNER_ID)).toBe('## Kontakte\n- Ben: 030 124\n');

    const team = await proposeFact(ada, OWNER_ID, { fact: 'Firma in Kiel' });
    const applied = decide(team.id, OWNER_ID, { scope: 'norv' });
    // The data folder has no git repository here, so there is no commit. The fact still counts as new.
    expect(applied).toMatchObject({ status: 'applied', scope: 'norv' });
    expect(applied).not.toHaveProperty('hint');
    expect(config.memory('norv', null)).toContain('- Firma in Kiel\n');

    const known = await proposeFact(ada, OWNER_ID, { fact: 'Kiel', scope: 'agent' });
    // Puts the same sentence into the memory between proposal and decision. The card still
    // applies, and its hint tells that no new line was written.
    config.remember('agent', ada, 'Kiel', 'human', '');
    expect(decide(known.id, OWNER_ID).hint).toBe('Stand schon im Gedächtnis.');
    expect(facts).toEqual([
      ['norv', undefined, 'Ben: 030 124', OWNER_ID],
      ['norv', 'Ada', 'Firma in Kiel', null],
      ['agent', 'Ada', 'Kiel', null],
    ]);
  });

  it('stores a fact that a member wants to share for the member, and proposes it to the owner', async () => {
    const { ada, steuer, mia, config, store, chat, cards, proposeFact, decide } = withMia();
    const { id } = await proposeFact(ada, mia, { fact: 'Firma in Kiel' });
    // Leaves too little room for the 13 characters of the fact. Saving for the member comes before
    // the proposal to the owner, so a full memory must also keep the owner's chat empty.
    config.writePersonMemory(mia, 'x'.repeat(3_999));
    expect(() => decide(id, mia, { scope: 'norv' })).toThrow(refusal(409));
    expect(cards(chat(ada, OWNER_ID))).toEqual([]);

    config.writePersonMemory(mia, '');
    expect(decide(id, mia, { scope: 'norv' })).toMatchObject({
      status: 'applied',
      scope: 'person',
      hint: 'Für dich gemerkt — für alle als Vorschlag beim Besitzer.',
    });
    expect(config.memory('person', null, mia)).toContain('- Firma in Kiel');
    expect(config.memory('norv', null)).not.toContain('Kiel');

    const [proposal] = cards(chat(ada, OWNER_ID));
    expect(proposal?.card.title).toBe('Mia schlägt fürs gemeinsame Wissen vor: Firma in Kiel');
    // No scope is passed. The card already has the scope `norv` and comes from the system, and
    // this combination makes the shared memory the default.
    expect(decide(proposal?.id ?? '', OWNER_ID).scope).toBe('norv');
    expect(config.memory('norv', null)).toContain('- Firma in Kiel');
    // A later correction of the shared sentence would not reach the member's copy.
    expect(config.memory('person', null, mia)).not.toContain('Kiel');

    // The card for the owner does not name a private agent.
    const secret = await proposeFact(steuer, mia, { fact: 'Steuerbüro Petersen' });
    decide(secret.id, mia, { scope: 'norv' });
    const main = store.norvChat(null, OWNER_ID)?.id ?? '';
    expect(cards(main)).toMatchObject([{ card: { agentId: '', fact: 'Steuerbüro Petersen' } }]);
  });

  it('writes to an agent’s memory only for the person who manages the agent', async () => {
    const { ada, steuer, mia, config, engine, proposeFact, call, chat, decide, facts } = withMia();
    const scope = { scope: 'agent' };
    const shared = await proposeFact(ada, mia, { fact: 'Rundet ab', ...scope });
    // Mia may not write Ada's memory, so the decision falls back to her own memory instead of
    // failing.
    expect(decide(shared.id, mia, { scope: 'agent' }).scope).toBe('person');
    const own = await proposeFact(steuer, mia, { fact: 'Rundet auf', ...scope });
    expect(decide(own.id, mia).scope).toBe('agent');
    expect(config.memory('agent', steuer)).toContain('- Rundet auf');

    const forgotten = await call(steuer, chat(steuer, mia), 'forget', { fact: 'Rundet auf', ...scope });
    expect(decide(forgotten.id, mia).status).toBe('applied');
    // The first row is skipped: it is the fact about Ada that went to Mia's memory.
    expect(facts.slice(1)).toEqual([
      ['agent', 'Steuer', 'Rundet auf', null],
      ['forgotten', 'agent', mia, 'Rundet auf'],
    ]);

    config.remember('agent', ada, 'Rechnet netto', 'human', '');
    const foreign = await call(ada, chat(ada, mia), 'forget', { fact: 'Rechnet netto', ...scope });
    expect(foreign.answer).toBe('Das steht in deinem Gedächtnis, und das ändert nur der Besitzer.');

    const late = await proposeFact(ada, OWNER_ID, { fact: 'Rechnet brutto', ...scope });
    // Archiving follows the proposal, so the open card now points to an agent whose memory can no
    // longer be written.
    await archiveAgent(engine, ada.id);
    expect(() => decide(late.id, OWNER_ID)).toThrow(refusal(404));
  });

  it('closes a card as outdated when the fact to forget no longer exists', async () => {
    const { ada, config, call, chat, decide } = withMia();
    config.writePersonMemory(OWNER_ID, '- Mag Tee');
    const { id } = await call(ada, chat(ada, OWNER_ID), 'forget', { fact: 'Tee' });
    config.writePersonMemory(OWNER_ID, '');
    expect(decide(id, OWNER_ID)).toMatchObject({
      status: 'outdated',
      hint: 'Der Eintrag ist nicht mehr im Gedächtnis.',
    });
  });

  it('stores a fact from a round for all its members', async () => {
    const { ada, mia, store, config, call, decide } = withMia();
    const round = testRound(store, OWNER_ID, [mia], [ada.id]);
    const { id } = await call(ada, round, 'remember', { fact: 'Trifft sich montags' });
    expect(decide(id, mia)).toMatchObject({ status: 'applied', scope: 'person' });
    // For a round, the scope `person` on the card means the memory of the round. That memory has
    // no sections, so the line stands without a heading.
    expect(config.memory('group', null, round)).toBe('- Trifft sich montags\n');
  });
});

describe('deciding a lesson', () => {
  /** Creates a card that proposes to refine a lesson which belongs to `owner`. */
  function withLesson(owner: string = OWNER_ID) {
    const test = withMia();
    const { engine, ada, chat } = test;
    const chatId = chat(ada, OWNER_ID);
    const task = { id: 'tsk_1', chatId };
    // Saves the older lesson first; its id tells the card which lesson the new text refines.
    const { id: replaces } = engine.learning.saveLesson(ada, owner, task, 'Meistens netto.', null);
    const lesson = { taskId: task.id, topic: 'Rechnungen', replaces };
    const location = { chatId, taskId: task.id };
    const { id } = engine.settings.proposeLesson(ada, location, 'Immer netto.', 'Aus „x“', lesson);
    const learned = (person = OWNER_ID) => lessonsOf(engine, ada.id, person).map(({ text }) => text);
    // The card names the topic `Rechnungen`, and the state is found under `rechnungen` despite the
    // different case.
    const topic = () => topicState(engine, ada.id, OWNER_ID, 'rechnungen');
    return { ...test, id, learned, topic };
  }

  it('saves the edited text and replaces the refined lesson', () => {
    const { id, learned, topic, decide } = withLesson();
    // The line break becomes a space and the ends are trimmed, because a lesson is stored as a
    // single line.
    const card = decide(id, OWNER_ID, { fact: ' Immer\nbrutto. ' });
    expect(card).toMatchObject({ status: 'applied', fact: 'Immer brutto.', changed: true });
    expect(card.lesson?.entryId).toMatch(/^fct_/);
    expect([learned(), topic()]).toEqual([['Immer brutto.'], 'accepted']);
  });

  it('does not replace a lesson of another person', () => {
    // The older lesson belongs to somebody else than the chat of the card. Its id is then ignored,
    // and the new lesson is added beside it.
    const { id, learned, decide } = withLesson('usr_other');
    decide(id, OWNER_ID);
    expect([learned(), learned('usr_other')]).toEqual([['Immer netto.'], ['Meistens netto.']]);
  });

  it('stops all learning on the topic after a rejection', () => {
    const { id, learned, topic, decide } = withLesson();
    expect(decide(id, OWNER_ID, { decision: 'reject' }).status).toBe('rejected');
    expect([learned(), topic()]).toEqual([['Meistens netto.'], 'rejected']);
  });
});

it('a rule can be decided only by the person for whom it would apply', async () => {
  const { ada, mia, call, chat, decide } = withMia();
  const { id } = await call(ada, chat(ada, mia), 'propose_rule', { action: 'ask', effect: 'publish' });
  // Rejecting is tested as well, because the check of the person comes before the two decisions
  // part ways. After both refusals the card is still open for Mia.
  for (const decision of ['apply', 'reject'] as const) {
    expect(() => decide(id, OWNER_ID, { decision })).toThrow(
      refusal(403, 'Regeln bestätigt nur der Mensch, dem sie gehören.'),
    );
  }
  expect(decide(id, mia).status).toBe('applied');
});

it('a card about a deleted agent cannot be decided', () => {
  const { store, decide, engine, steuer } = withMia();
  const chatId = store.norvChat(null, OWNER_ID)?.id ?? '';
  // A copy with an id that the store does not know stands in for a deleted agent. A `change` card
  // needs its agent, unlike a rule or a fact for a person.
  const gone = { ...steuer, id: 'agt_gone' };
  engine.settings.proposeChange(gone, { role: 'x' }, { chatId, taskId: null }, { norv: true });
  const [message] = store.messages(chatId);
  expect(() => decide(message?.id ?? '', OWNER_ID)).toThrow(refusal(404, 'Agent nicht gefunden'));
  expect(() => decide('msg_x', OWNER_ID)).toThrow(refusal(404, 'Kein Einstellungsvorschlag gefunden'));
});
