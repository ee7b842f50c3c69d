/*
 * Checks the CEO's tools for changing an agent and for setting a department's lead, by the German
 * reply as well as by the cards, departments and commits that result. The tests go through
 * `ceoScene`: `run()` builds one list of tools and keeps it over several calls, while `call`
 * builds a new list each time. This matters for job descriptions, because what the CEO has read is
 * remembered per list.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { commits } from '#services/projects/testing.ts';
import { FROM_NORVD } from '../index.ts';
import { ceoScene } from '../testing.ts';

describe('change_agent', () => {
  it('replaces a job description only after the same run has read it', async () => {
    const { agent, run, cards } = ceoScene();
    agent('Ada');
    // The spaces and the lower case in the name show that the lookup ignores both. The tag inside
    // the instructions has to reach the card unchanged.
    const change = { agent: ' ada ', rationale: 'Neu', instructions: 'Du <name>rechnest</name> genau.' };
    // The next three calls share this run. The same change is refused before `norv_status` and
    // accepted after it, so only the read makes the difference.
    const first = run();
    expect(await first('change_agent', change)).toMatch(/^Lies zuerst die Stellenbeschreibung/);
    expect(await first('norv_status', { agent: 'ADA' })).toContain(
      'Stellenbeschreibung (vollständig):\nPrüft Rechnungen.',
    );
    expect(await first('change_agent', change)).toMatch(/^Vorschlag liegt dem Nutzer als Karte vor/);
    expect(cards()).toMatchObject([
      { card: { kind: 'change', changes: [{ field: 'instructions', new: change.instructions }] } },
    ]);
    // A new run starts with an empty set of read descriptions, so the read in `first` does not
    // count here.
    expect(await run()('change_agent', change)).toMatch(/^Lies zuerst/);
  });

  it('proposes no level and no second card when nobody asked', async () => {
    const { agent, call, cards } = ceoScene();
    agent('Ada');
    const wake = { wake: true };
    const level = { agent: 'Ada', rationale: 'Läuft', level: 'L3' };
    // Without the level only the rationale is left, which is no change, so the whole call is
    // refused and no card appears.
    expect(await call('change_agent', level, wake)).toMatch(/^Die Vertrauensstufe schlägst du/);
    expect(cards()).toEqual([]);
    // With a role beside it, the call goes through without the level. The reply then holds both
    // the confirmation and the note about the level.
    expect(await call('change_agent', { ...level, role: 'Prüft' }, wake)).toMatch(
      /vor\..* Die Vertrauensstufe/,
    );
    // `toMatchObject` also compares the length of arrays, so this proves that there is one card
    // with the role as its only change.
    expect(cards()).toMatchObject([{ card: { changes: [{ field: 'role' }] } }]);
    expect(await call('change_agent', { ...level, role: 'Bucht' }, wake)).toContain(
      'schon eine offene Änderungskarte',
    );
    // The default context is that of a person's message. The open card does not block this call,
    // and the level may be proposed.
    await call('change_agent', level);
    expect(cards()).toHaveLength(2);
  });

  it("never names a person's private agents to others, not even in a refusal", async () => {
    const { agent, call, mia } = ceoScene();
    agent('Ada');
    agent('Geheimrat', { visibility: 'private' }, OWNER_ID);
    // No agent is called Zoe, so the refusal lists the known agents. The owner has to find the
    // private agent there, or its absence from Mia's refusals below would prove nothing.
    const answer = (person: string) => call('change_agent', { agent: 'Zoe', rationale: '' }, {}, person);
    expect(await answer(OWNER_ID)).toContain('Geheimrat');
    for (const tool of ['change_agent', 'norv_status', 'delegate', 'read_chat', 'set_department_lead']) {
      const args = { agent: 'Geheimrat', department: 'büro' };
      const refusal = await call(tool, args, {}, mia);
      // A refusal may quote the name that Mia typed herself. `replace` removes only the first
      // quoted occurrence, so a further mention, such as in a list of agents, fails the test.
      expect(refusal.replace('„Geheimrat“', '')).not.toContain('Geheimrat');
    }
  });
});

it('set_department_lead sets and removes the lead under the name of the CEO', async () => {
  const { engine, agent, call, config } = ceoScene({ git: true });
  const { id } = engine.departments.create({ name: 'Büro' });
  const ada = agent('Ada');
  const lead = (name: string, context = {}) =>
    call('set_department_lead', { department: 'büro', agent: name }, context);
  expect(await lead('Ada')).toMatch(/^Ada ist nicht in „Büro“/);
  config.change(ada.id, { departmentId: id }, 'human');
  // Ada is in the department by now, so only the context can cause this refusal: `wakeNow` says
  // that the daemon started the turn.
  expect(await lead('Ada', { call: true, wakeNow: () => true })).toBe(FROM_NORVD);
  expect(await lead('Zoe')).toMatch(/^Keinen Agenten „Zoe“ gefunden/);
  expect(await lead('ada')).toBe(
    'Ada leitet jetzt „Büro“ — im Organigramm stehen die anderen dort darunter.',
  );
  expect(engine.departments.get(id).leadId).toBe(ada.id);
  // The commit starts with the CEO's name, which the tool passes to `departments.update` as the
  // author. The scene needs `git: true` for this.
  expect(commits(config.root)[0]).toBe('CEO: Abteilung „Büro“ geändert');
  expect(await lead('')).toBe('„Büro“ hat keine Leitung mehr.');
  expect(engine.departments.get(id).leadId ?? null).toBeNull();
});
