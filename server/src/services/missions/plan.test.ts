/*
 * Checks how a plan from the CEO is read, shown as a card, replaced, accepted or sent back with a
 * wish. The `readSteps` cases call the parser directly on a bare store, while the `propose_plan`
 * cases run in a full scene whose `propose` returns the tool's German answer. Each test builds its
 * own store or scene, so no state passes between tests. Accepted work goes on after `decidePlan`
 * returns, which is why tests of its outcome wait for `whenIdle` first.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { testAgent, testStore } from '#db/store/testing.ts';
import { setAgentPrivacy, updateAgent } from '#engine/agents/agents.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { acceptProposal, acceptTeam } from '#engine/reception/onboarding.ts';
import { decidePlan, stopMission } from './decide.ts';
import { readSteps, STEP_SCHEMA } from './plan.ts';
import { missionScene } from './testing.ts';

/**
 * No `key` is set, so `readSteps` numbers such steps by position: `s1`, `s2` and so on. The cases
 * below use these generated keys in `after`.
 */
const step = (values: object) => ({ title: 'T', brief: 'B', agent: 'Ada', ...values });

describe('readSteps', () => {
  // Ada is the only existing agent. `neu` must be in lower case here, because a planned name is
  // normalized before it is looked up among the proposed ones.
  function read(steps: unknown, known: string[] = []) {
    const store = testStore();
    testAgent(store, { name: 'Ada' });
    return readSteps(store, steps, {
      principal: OWNER_ID,
      proposed: new Set(['neu']),
      known: new Set(known),
    });
  }

  it.each([
    ['no list', 'x', 'Keine Schritte angegeben.'],
    [
      'a key like the default of another',
      [step({}), step({ key: 's1' })],
      'Schlüssel „s1“ kommt doppelt vor.',
    ],
    ['more steps than a plan can have', Array(14).fill(step({})), 'höchstens 12 Schritte, dieser hat 14.'],
    ['a missing brief', [step({ brief: ' ' })], 'Schritt „s1“: title und brief fehlen'],
    ['a brief that would lose its end', [step({ brief: 'x'.repeat(15_001) })], 'brief ist zu lang'],
    [
      'unknown agents',
      [step({ agent: 'Bo' }), step({ agent: '' })],
      'Unbekannte Agenten: Bo, (Schritt „s2“ ohne Agent). Agenten: Ada.',
    ],
    ['an unknown predecessor', [step({ after: ['x', 's1'] })], 'after verweist auf Unbekanntes (x).'],
    ['itself', [step({ after: 's1' })], 'Schritt „s1“ kann nicht nach sich selbst kommen.'],
    [
      'a cycle',
      [step({}), step({ after: ['s1', 's3'] }), step({ after: ['s2'] }), step({ after: ['s3'] })],
      'enthält einen Kreis.',
    ],
  ])('refuses %s', (_name, steps, refusal) => {
    // A refusal is a string, so `toContain` looks for a part of the sentence. The order is checked
    // only after all steps were read. In the cycle case the first round removes `s1`; `s2`, `s3`
    // and `s4` remain, and the next round removes none of them, which reveals the cycle even
    // though `s4` merely depends on it.
    expect(read(steps)).toContain(refusal);
  });

  it('finds agents regardless of upper and lower case', () => {
    // `alt` is no step of this plan and passes only because it is in `known`. Naming it twice does
    // no harm, since the check only asks whether the key exists.
    const steps = read([step({ agent: ' aDA ', after: ['alt', 'alt'] }), step({ agent: 'Neu' })], ['alt']);
    // An existing agent gives the step its stored spelling. A proposed one has no id yet, so
    // `agentId` is null and the name stays as the plan wrote it.
    expect(steps).toMatchObject([
      { agentName: 'Ada', checkpoint: false },
      { agentId: null, agentName: 'Neu' },
    ]);
  });
});

it('tells who plans or replans that no step waits for a time, and that it may read "morgen" days later', () => {
  // The expected text runs across the seam between the brief's own description and
  // `DATES_FOR_DAYS`, so it also fails if the two are no longer joined.
  expect(JSON.stringify(STEP_SCHEMA)).toContain(
    'Auf einen Tag oder eine Uhrzeit kann ein Schritt nicht warten. Aus „morgen“ oder „nächsten Freitag“ machst du das Datum.',
  );
});

describe('propose_plan', () => {
  const PLAN = { goal: 'Umzug', criteria: ['Alles steht'], steps: [step({})] };

  it.each([
    [{ goal: ' ' }, 'goal fehlt'],
    [{ criteria: [] }, 'Nenn mindestens ein Fertig-Kriterium.'],
    [{ deadline: '2026-02-30' }, '„2026-02-30“ ist kein gültiges Datum'],
    [{ deadline: '2026-09-22' }, 'Die Frist 2026-09-22 liegt in der Vergangenheit.'],
  ])('changes nothing for %j', async (values, refusal) => {
    const scene = await missionScene();
    // Each case spoils one field of a valid plan. The refusals return before the transaction
    // begins, so no mission is stored.
    expect(await scene.propose({ ...PLAN, ...values })).toContain(refusal);
    expect(scene.engine.missions.list(OWNER_ID)).toEqual([]);
  });

  it('replaces the open plan, except during a wake-up', async () => {
    const scene = await missionScene();
    // Today's date is the end of today in Berlin.
    await scene.propose({ ...PLAN, deadline: '2026-09-23' });
    const first = scene.mission();
    // Berlin is two hours ahead of UTC in September, so the last millisecond of the day falls at
    // 21:59 UTC.
    expect(first.deadline).toBe('2026-09-23T21:59:59.999Z');
    // `true` marks the call as made during a wake-up. It is refused before the arguments are read,
    // and the open plan stays.
    expect(await scene.propose(PLAN, true)).toMatch(/^Es liegt schon ein Plan offen/);
    expect(await scene.propose({ ...PLAN, goal: 'Messe' })).toContain(
      'Er ersetzt den noch offenen Plan „Umzug“.',
    );
    expect(scene.mission().id).not.toBe(first.id);
    expect(scene.store.message(first.messageId ?? '')?.card).toMatchObject({
      status: 'outdated',
      hint: 'Durch einen neuen Plan ersetzt.',
    });
  });

  it('names the missions that go on beside an open plan, until they end', async () => {
    // This promise never settles, so accepted missions keep running for the whole test.
    const scene = await missionScene(() => new Promise(() => {}));
    const { engine, store } = scene;
    const running = () => {
      const { card } = store.message(scene.mission().messageId ?? '') ?? {};
      return card?.type === 'mission' ? card.running?.map(({ goal }) => goal) : undefined;
    };
    const accept = () => {
      const { id, messageId } = scene.mission();
      decidePlan(engine, messageId ?? '', { decision: 'apply' }, OWNER_ID);
      return id;
    };
    expect(await scene.propose({ ...PLAN, goal: 'Sommerfest' })).not.toContain('läuft weiter');
    const party = accept();
    expect(await scene.propose({ ...PLAN, goal: 'Umzug' })).toContain(
      '„Übernehmen“. „Sommerfest“ läuft weiter, der neue Plan ersetzt es nicht.',
    );
    expect(running()).toEqual(['Sommerfest']);
    accept();
    // The list is left out of the card rather than stored empty, hence undefined and not `[]`.
    expect(running()).toBeUndefined();
    expect(await scene.propose({ ...PLAN, goal: 'Messe' })).toContain(
      '„Sommerfest“ und „Umzug“ laufen weiter',
    );
    const plan = scene.mission();
    // The open plan and both running missions are expected despite the 1, with the plan first.
    expect(engine.missions.list(OWNER_ID, 1).map(({ goal }) => goal)).toEqual([
      'Messe',
      'Sommerfest',
      'Umzug',
    ]);
    // Ending a mission must also update the card of the open plan, which was stored while both
    // were running.
    stopMission(engine, party, OWNER_ID);
    expect(store.message(plan.messageId ?? '')?.card).toMatchObject({ running: [{ goal: 'Umzug' }] });
  });

  it('cannot be accepted before its proposed agent was created', async () => {
    const scene = await missionScene();
    const { engine, ceo, chat } = scene;
    const proposal = { name: 'Carla', role: 'Malt', level: 'L1', firstMessage: '' };
    // The card has to exist before the plan: `propose` collects the names from open proposal cards
    // and would otherwise refuse `carla` as unknown.
    engine.proposeAgentsCard(chat, ceo.id, [proposal as never], []);
    const answer = await scene.propose({ ...PLAN, steps: [step({ agent: 'carla' })] });
    expect(answer).toContain('carla muss er vorher anlegen');
    const apply = () => decidePlan(engine, scene.mission().messageId ?? '', { decision: 'apply' }, OWNER_ID);
    // The failed attempt must leave the plan open, because the same call is repeated once the
    // agent exists.
    expect(apply).toThrow('Leg zuerst carla an');
    const values = { name: 'Carla', role: 'Malt', description: '', level: 'L1', model: 'sonnet' } as const;
    engine.config.create(values, 'human', null);
    apply();
    await whenIdle(engine);
    expect(scene.mission().status).toBe('done');
  });

  it.each(['one agent', 'a team'])('knows %s whom the person renames on the card and later', async (what) => {
    const scene = await missionScene();
    const { engine, ceo, chat } = scene;
    const [carla, dora] = ['Carla', 'Dora'].map((name) => ({
      name,
      role: 'Malt',
      description: '',
      level: 'L1',
      firstMessage: '',
    }));
    const isTeam = what === 'a team';
    // Dora comes first in the team, so matching by position instead of by name would give the step
    // to the wrong agent.
    const card = engine.proposeAgentsCard(chat, ceo.id, (isTeam ? [dora, carla] : [carla]) as never, []);
    await scene.propose({ ...PLAN, steps: [step({ agent: 'carla' })] });
    if (isTeam) acceptTeam(engine, card?.id ?? '', { proposals: [dora, { ...carla, name: 'Clara' }] });
    else acceptProposal(engine, card?.id ?? '', { name: 'Clara' });
    const { messageId } = scene.mission();
    expect(scene.store.message(messageId ?? '')?.card).toMatchObject({
      mission: { steps: [{ agentName: 'Clara' }] },
    });
    const clara = scene.store.agents().find(({ name }) => name === 'Clara');
    // By now the step holds the agent's id, so a further rename must not stop the plan from being
    // carried out.
    updateAgent(engine, clara?.id ?? '', { name: 'Klara' });
    decidePlan(engine, messageId ?? '', { decision: 'apply' }, OWNER_ID);
    await whenIdle(engine);
    expect(scene.mission().status).toBe('done');
  });

  it('gives no step to an agent that is incognito, or that becomes incognito later', async () => {
    const scene = await missionScene();
    const { engine, ada } = scene;
    const refusal = 'Ada ist inkognito und arbeitet an keinem Vorhaben mit.';
    setAgentPrivacy(engine, ada.id, { incognito: true }, OWNER_ID);
    expect(await scene.propose(PLAN)).toBe(refusal);
    setAgentPrivacy(engine, ada.id, { incognito: false }, OWNER_ID);
    await scene.propose(PLAN);
    // The plan was valid when proposed, so privacy has to be checked again when the step is due.
    // The step then fails with the same sentence and gets no task.
    setAgentPrivacy(engine, ada.id, { incognito: true }, OWNER_ID);
    decidePlan(engine, scene.mission().messageId ?? '', { decision: 'apply' }, OWNER_ID);
    await whenIdle(engine);
    expect(scene.mission().steps).toMatchObject([{ status: 'failed', hint: refusal, taskId: null }]);
  });

  it('passes a wish on to the CEO and leaves the plan open', async () => {
    const scene = await missionScene();
    await scene.propose(PLAN);
    // The long middle part would push the last words out if the wish were shortened on its way to
    // the CEO.
    const text = `schneller${'!'.repeat(3000)} Aber nicht vor Mai`;
    const decision = { decision: 'change', text } as const;
    const message = decidePlan(scene.engine, scene.mission().messageId ?? '', decision, OWNER_ID);
    expect(message.card).toMatchObject({ status: 'open', hint: expect.stringContaining('beim CEO') });
    const wish = scene.store.messages(scene.chat.id).find(({ author }) => author === 'human');
    expect(wish?.text).toBe(`Änderung am Plan „Umzug“: ${text}`);
    expect(scene.engine.tasks.isWrittenByNorvd(wish?.id ?? '')).toBe(true);
    await whenIdle(scene.engine);
    expect(scene.store.messages(scene.chat.id).at(-1)).toMatchObject({ agentId: CEO_ID, text: 'Gut.' });
  });
});
