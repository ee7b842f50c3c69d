/*
 * Checks how an agent's wish to change its settings or an approval rule becomes a card that a
 * person decides on. The tests call the agent's tools and compare the sentence the agent gets back
 * with the card in the chat. A refused wish must leave no card, and its answer must tell the agent
 * what to do or say next. For rules, `decide` then plays the person's click, which has to respect
 * what changed since the proposal.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, vi } from 'vitest';
import { testRound } from '#db/store/testing.ts';
import { testSettings } from './testing.ts';

function withAda() {
  const test = testSettings();
  test.engine.departments.create({ name: 'Vertrieb' });
  const ada = test.agent('Ada');
  const chatId = test.chat(ada, OWNER_ID);
  return {
    ...test,
    ada,
    chatId,
    // The way an agent takes on its own, through its tool in the chat with the owner.
    propose: (args: Record<string, unknown>) => test.call(ada, chatId, 'propose_setting', args),
    // The way taken when a person asked for the change. It skips the tool and accepts fields that
    // the tool refuses, such as the level.
    onWord: (fields: Record<string, unknown>) =>
      test.engine.settings.proposeChange(ada, fields, { chatId, taskId: null }, { norv: true }),
  };
}

describe('a proposed change', () => {
  it('is refused in a round in which nobody may accept it', async () => {
    const { store, ada, call } = withAda();
    const [mia, tom] = [store.addUser('Mia'), store.addUser('Tom')];
    // Varies the people in a round that Mia opened. With Tom there is no card, and with the owner
    // there is one, so the presence of someone entitled decides.
    const propose = (people: string[]) =>
      call(ada, testRound(store, mia, people, [ada.id]), 'propose_setting', { memory: '- Mag Tee' });
    expect(await propose([tom])).toMatchObject({ answer: expect.stringContaining('Das ändert nur'), id: '' });
    expect((await propose([OWNER_ID])).card).toMatchObject({ kind: 'change', status: 'open' });
  });

  it('shows nobody in a round what an agent may use on the computer of somebody else', async () => {
    const { config, store, ada, call, propose } = withAda();
    // Stores a folder whose name is private, so that the test can see where the old value would be
    // shown.
    config.change(ada.id, { computerUseDirs: ['~/Scheidung'] }, 'human');
    const wish = { computer_use_dirs: '~/Fotos' };
    const round = testRound(store, OWNER_ID, [store.addUser('Mia')], [ada.id]);
    const answer = expect.stringContaining('ändert jeder für sich');
    // The refusal comes without a card, because a card lists old values and Mia would read the
    // folder name. In the chat with the owner alone, the same wish shows it.
    expect(await call(ada, round, 'propose_setting', wish)).toEqual({ answer, id: '', card: undefined });
    expect((await propose(wish)).card?.changes).toMatchObject([{ old: '~/Scheidung', new: '~/Fotos' }]);
  });

  it('holds only fields with a new value, in the order of the settings', async () => {
    const { propose } = withAda();
    // The empty folder list, the unchanged effort and the `null` name change nothing and drop out.
    // The apps are split at commas and line breaks, trimmed and freed of the second `Mail`. The
    // role comes first on the card although it was sent later.
    const { answer, card } = await propose({
      computer_use_apps: ' Mail,Blender,\nMail ',
      computer_use_dirs: '',
      role: 'Schreibt ',
      effort: 'medium',
      name: null,
      rationale: 'Passt besser',
    });
    expect(answer).toBe('Vorschlag liegt dem Nutzer als Karte vor. Sag in einem Satz, was du vorschlägst.');
    expect(card).toMatchObject({
      kind: 'change',
      title: 'Ada: Rolle, Mein Rechner: Apps ändern',
      changes: [
        { field: 'role', label: 'Rolle', old: 'Rechnet', new: 'Schreibt' },
        { field: 'computerUseApps', label: 'Mein Rechner: Apps', old: '', new: 'Mail, Blender' },
      ],
      rationale: 'Passt besser',
    });
  });

  // Each row pairs arguments with the exact answer to the agent. An empty level is already
  // refused, so the presence of the field counts and not its value. With two invalid fields, as in
  // the row with the long name, the answer names the first problem alone.
  it.each<[Record<string, unknown>, string]>([
    [{ level: '' }, 'Vertrauensstufe und Zugänge kann nur der Nutzer im Profil ändern — sag ihm das kurz.'],
    [
      { budget: 5 },
      'Budgets pro Agent gibt es nicht — Kosten begrenzt nur die Kostengrenze, die der Besitzer unter Einstellungen › Kosten einstellt. Sag das dem Nutzer kurz.',
    ],
    [{ department: 'Vertrieb' }, 'Das ist schon so eingestellt — kein Vorschlag nötig.'],
    [{ chat_model: 'sonnet' }, 'Das ist schon so eingestellt — kein Vorschlag nötig.'],
    [
      { chat_model: 'gpt-6-sol' },
      'Unbekanntes Modell „gpt-6-sol“ für Claude — möglich: haiku, sonnet, opus. Das KI-Programm selbst kann nur der Nutzer im Profil wechseln.',
    ],
    [{ effort: 'hoch' }, 'Aufwand: low, medium oder high.'],
    [
      { heartbeat: 'alle 5min' },
      'Herzschlag: z. B. off · alle 4h · alle 30min · täglich 08:00 · werktags 08:00, 14:00.',
    ],
    [{ name: 'x'.repeat(41), effort: 'hoch' }, 'Name: höchstens 40 Zeichen.'],
    [{ memory: 'x'.repeat(4_001) }, 'Gedächtnis zu lang (max. 4000 Zeichen) — weiter verdichten.'],
    [{ computer_use: 'all' }, 'Mein Rechner: off, see, operate oder full.'],
  ])('is refused for %j', async (args, expected) => {
    const { propose, cards, chatId } = withAda();
    expect((await propose(args)).answer).toBe(expected);
    expect(cards(chatId)).toEqual([]);
  });

  // Both texts are one character too long. The limits differ by field: 100,000 for the job
  // description and 16,000 for the role.
  it('is refused for a text above the length limit', async () => {
    const { propose, cards, chatId } = withAda();
    const { answer } = await propose({ instructions: 'x'.repeat(100_001) });
    expect(answer).toBe('Stellenbeschreibung: höchstens 100000 Zeichen.');
    expect((await propose({ role: 'x'.repeat(16_001) })).answer).toBe('Rolle: höchstens 16000 Zeichen.');
    expect(cards(chatId)).toEqual([]);
  });
});

it('level and department can be proposed only when a person asked for it', () => {
  const { onWord, cards, chatId } = withAda();
  expect(onWord({ level: 'L9' }).message).toBe('Vertrauensstufe: L0, L1, L2 oder L3.');
  expect(onWord({ department: 'Einkauf' }).message).toBe(
    'Abteilung „Einkauf“ gibt es nicht — bestehende: Vertrieb.',
  );
  // Ada has no department yet, so `keine` would change nothing and is no proposal.
  expect(onWord({ department: 'keine' }).ok).toBe(false);
  // The department is found despite the leading space and the small first letter, and the card
  // shows its proper name. Both changes share one card, which the system and not Ada posts.
  expect(onWord({ level: 'L2', department: ' vertrieb' }).ok).toBe(true);
  const [proposal] = cards(chatId);
  expect(proposal?.message.author).toBe('system');
  expect(proposal?.card.changes?.map((change) => [change.old, change.new])).toEqual([
    ['L1', 'L2'],
    ['Ohne Abteilung', 'Vertrieb'],
  ]);
});

describe('a proposed rule', () => {
  // The target has a capital letter and a path. The rule keeps just the domain `partner.example`,
  // so it also meets rules written in the short form.
  const TRUST = { action: 'trust', target: 'https://Partner.example/preise', note: 'partner ist ok' };

  it('is described by its own sentence, and replaces a contradicting rule', async () => {
    const { ada, engine, chatId, call, decide } = withAda();
    const propose = (args: object) => call(ada, chatId, 'propose_rule', { ...args });
    // Exists before the proposal, so the card can announce that it will be replaced.
    const old = engine.approvalRules.create(OWNER_ID, { action: 'ask', target: 'partner.example' });

    const { id, card } = await propose(TRUST);
    expect(card).toMatchObject({
      kind: 'rule',
      title: engine.approvalRules.sentenceOf({
        action: 'trust',
        target: 'partner.example',
        effect: null,
        agentId: null,
      }),
      rationale: 'Du hast gesagt: partner ist ok',
      rule: { action: 'trust', target: 'partner.example', note: 'partner ist ok' },
      replaces: [{ id: old.id, sentence: old.sentence }],
    });
    // The first card is still open, so an identical proposal adds no second one. Limited to Ada,
    // as in the next line, it is a different rule and gets its own card.
    expect((await propose(TRUST)).answer).toBe('Liegt dem Nutzer schon als Vorschlag vor.');
    expect((await propose({ ...TRUST, all_agents: false })).card?.rule?.agentId).toBe(ada.id);

    expect(decide(id, OWNER_ID).status).toBe('applied');
    // The list holds a single rule, so accepting the card also removed the contradicting one. A
    // further proposal now meets an existing rule and no longer an open card.
    expect(engine.approvalRules.list(OWNER_ID)).toMatchObject([{ action: 'trust', agentId: null }]);
    expect((await propose(TRUST)).answer).toBe('Diese Regel gibt es schon.');
  });

  it('to ask tells the agent that nobody is asked yet', async () => {
    const { ada, chatId, call } = withAda();
    const answerTo = async (action: string) =>
      (await call(ada, chatId, 'propose_rule', { action, target: 'partner.example' })).answer;
    // A rule to ask sounds like protection that already applies. The agent must learn that it has
    // no effect before the person accepts it. For trust the answer carries no such warning.
    expect(await answerTo('ask')).toContain('Bis zu seinem Klick gilt sie nicht');
    expect(await answerTo('trust')).not.toContain('Klick');
  });

  it('is outdated when a newer rule contradicts it', async () => {
    const { ada, engine, chatId, call, decide } = withAda();
    const { id } = await call(ada, chatId, 'propose_rule', TRUST);
    // Created after the card, unlike in the first test. The person's latest decision wins, so
    // accepting the older card must not replace this rule.
    const newer = engine.approvalRules.create(OWNER_ID, { action: 'ask', target: 'partner.example' });
    expect(decide(id, OWNER_ID)).toMatchObject({
      status: 'outdated',
      hint: `Inzwischen sagt eine neuere Regel etwas anderes: ${newer.sentence} Bitte Ada um einen neuen Vorschlag.`,
    });
    // The newer rule is still there unchanged, and the outdated one was not added beside it.
    expect(engine.approvalRules.list(OWNER_ID)).toEqual([newer]);
  });

  it('is refused with a reason when it is invalid, and also after an internal error', async () => {
    const { ada, engine, chatId, call } = withAda();
    const propose = async (args: object) => (await call(ada, chatId, 'propose_rule', { ...args })).answer;
    expect(await propose({ action: 'trust' })).toBe('Vertrauen braucht ein Ziel (Adresse oder Domain).');
    // Keeps the expected error out of the test output.
    vi.spyOn(console, 'error').mockReturnValue();
    // Simulates a failure inside the check for contradictions. The agent gets a general sentence,
    // and the text of the internal error does not reach it.
    engine.approvalRules.clashes = () => {
      throw new Error('SQLITE_BUSY');
    };
    expect(await propose(TRUST)).toBe('Die Regel ließ sich nicht vorschlagen.');
  });
});
