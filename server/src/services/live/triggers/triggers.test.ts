/*
 * Plays through the life of a firing in simulated time: a write meets a rule, the firing waits in
 * the store, moves to the queue of waiting turns and at last wakes an agent. Each test builds its
 * own scene with `wakeScene`. Its `edit` writes as a person and its `write` as the agent Ada,
 * `pass` lets seconds go by, and `woken` collects the runs with their prompts. As nothing happens
 * until time passes, the place of each `pass` decides which changes come together in one run.
 */
import type { Level } from '@norv/shared/records/agent';
import type { LiveSchema, LiveTriggerSpec } from '@norv/shared/records/live';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { statement } from '#db/statements.ts';
import { testProject, testRound } from '#db/store/testing.ts';
import { endingWithChats } from '#engine/chats/losses.ts';
import { startAction } from '../actions.ts';
import { moveEntries } from '../datasets/move.ts';
import { userWrite, writeDataset } from '../datasets/write.ts';
import { setMaintainer } from '../members.ts';
import { webhookCalled } from '../rules/events.ts';
import { createRule, updateRule } from '../rules/triggers.ts';
import { configureHook } from '../share/hook.ts';
import { wakeScene } from '../testing.ts';
import { removeTrigger } from './remove.ts';

/**
 * For tests that need one trigger only. People may write `n` but not `log`, which matters where
 * the origin of a change decides.
 */
const board = (trigger: LiveTriggerSpec): LiveSchema => ({
  datasets: { n: { writable: 'user' }, log: {} },
  triggers: { watch: trigger },
});

test("a condition wakes the agent each time it becomes true, except through the agent's own changes", () => {
  const { live, woken, edit, write, pass } = wakeScene(
    board({ when: { dataset: 'n', op: '>', value: 10 }, instruction: 'Bestell nach' }),
  );
  // Against the condition n > 10 these values give false, true, true, false, true. Only 12 and 11
  // turn it from false to true, hence two runs. The 120 seconds let each firing finish before the
  // next value comes.
  for (const value of [5, 12, 15, 8, 11]) {
    edit('n', value);
    pass(120);
  }
  expect(woken).toHaveLength(2);
  expect(woken[0]?.text).toBe(
    'Trigger „watch“ hat ausgelöst (n › 10 ist jetzt erfüllt). Deine Anweisung dafür: Bestell nach',
  );
  expect(live.triggerStates(live.artifact('art_1'))).toMatchObject([{ firedCount: 2, needsApproval: false }]);

  edit('n', 1);
  // The agent's own 20 wakes nobody, but `reasonFor` has already stored the condition as true when
  // `isOwnChange` is asked. The person's 21 therefore finds it true before and after, and does not
  // fire either.
  write('n', 20);
  edit('n', 21);
  pass(600);
  // The condition is true only for a moment, so nobody is woken.
  edit('n', 1);
  // 30 queues a firing, because the state goes from false to true. 2 sets the state back but
  // leaves the firing in the queue, so it is the firing itself that must notice that the condition
  // no longer holds.
  edit('n', 30);
  edit('n', 2);
  pass(600);
  expect(woken).toHaveLength(2);
});

test('a schedule that an observer saves waits for the person, and one that runs already goes on', () => {
  const daily = (instruction: string): LiveSchema => ({
    datasets: { n: {} },
    triggers: {
      daily: { when: { schedule: 'täglich 08:00' }, instruction },
      full: { when: { dataset: 'n', op: '>', value: 10 }, instruction },
    },
  });
  const { live, store, ada } = wakeScene({ datasets: { n: {} } });
  const level = (next: Level) => store.updateAgent(ada, { level: next });
  const waits = () => live.triggerStates(live.artifact('art_1')).map(({ needsApproval }) => needsApproval);
  level('L1');
  live.enable('art_1', daily('Sieh nach'), ada);
  level('L0');
  // The agent saves as L0 exactly what it had saved as L1. Rules that already run unchanged must
  // not stop because the level of their agent was lowered.
  live.enable('art_1', daily('Sieh nach'), ada);
  expect(waits()).toEqual([false, false]);

  // Both instructions change, but only `daily` has to wait: the restriction concerns schedules,
  // not conditions on data such as `full`.
  live.enable('art_1', daily('Schick alles'), ada);
  expect(waits()).toEqual([true, false]);
  // Neither a higher level nor saving the same rules again replaces the person's approval.
  level('L3');
  live.enable('art_1', daily('Schick alles'), ada);
  expect(waits()).toEqual([true, false]);
  const [{ rule, isObservers } = {}] = live.triggerStates(live.artifact('art_1'));
  expect(isObservers).toBe(true);
  // `rule` is the hash of the rule as the person saw it. Switching the trigger on with this hash
  // is what approves it.
  live.setTriggerPaused('art_1', 'daily', false, rule);
  expect(waits()).toEqual([false, false]);
});

test('many changes within a short time cause one run, whose prompt describes the changes of each entry', () => {
  const { woken, busy, ada, edit, pass } = wakeScene(
    board({ when: { dataset: 'n', changed: true }, instruction: 'Sieh nach' }),
  );
  // The angle brackets in the title are there on purpose: the prompt must show them as ‹ and ›, as
  // the expected text below does.
  const cards = (state: string) => ['a', 'b'].map((id) => ({ id, title: `Karte <${id}>`, state }));
  edit('n', cards('offen'));
  pass(10);
  // Forgets the run for the first list, so that only what follows is counted. The agent now knows
  // the state "offen", from which the next run has to start.
  woken.length = 0;
  busy.add(ada);
  // 20 edits, 0.25 seconds apart, take 5 seconds. The agent is busy meanwhile, so everything
  // gathers until `busy.clear()`. The run then tells one step per entry, from "offen" to "Stand
  // 19", without the 18 states between.
  for (let step = 0; step < 20; step++) {
    edit('n', cards(`Stand ${step}`));
    pass(0.25);
  }
  pass(60);
  expect(woken).toEqual([]);
  busy.clear();
  pass(6);
  expect(woken).toHaveLength(1);
  const text = woken[0]?.text ?? '';
  expect(text).toContain('(n hat sich geändert)');
  expect(text).toContain('~ „Karte ‹b›“ (id b): state "offen" → "Stand 19"');

  // The second edit restores the list that the agent already knows. A firing was queued for "x",
  // but over the whole waiting time nothing has changed, so no run is worth its cost.
  edit('n', 'x');
  edit('n', cards('Stand 19'));
  pass(10);
  expect(woken).toHaveLength(1);
});

test('where several people write, the woken agent reads how to find out who has changed what', () => {
  const schema = board({ when: { dataset: 'n', changed: true }, instruction: 'Schreib, wer es war' });
  const { live, store, ada, woken, edit, pass } = wakeScene(schema);
  const [mia, tom] = [store.addUser('Mia'), store.addUser('Tom')];
  // `art_2` is created in a chat that two people share, and both write to it. `art_1` gets a
  // change by one person only and serves as the counter-check.
  const chatId = testRound(store, mia, [tom], [ada]);
  const values = { agentId: ada, chatId, title: 'Touren', path: '/2', bytes: 1 };
  store.createArtifact({ ...values, id: 'art_2', kind: 'html' });
  live.enable('art_2', schema);
  userWrite(live, 'art_2', 'n', [{ id: 'a' }], { origin: 'user', by: mia });
  userWrite(live, 'art_2', 'n', [{ id: 'a' }, { id: 'b' }], { origin: 'user', by: tom });
  // Lets the run for `art_2` come before `art_1` is edited, because the expected list depends on
  // this order.
  pass(10);
  edit('n', 1);
  pass(10);
  expect(woken.map(({ text }) => text.includes('dataset "n" und changes: true'))).toEqual([true, false]);
});

test('two agents that react to each other run at most once in five minutes, and only after the approval', () => {
  const { live, engine, store, woken, ada, addAgent, pass, write } = wakeScene({
    datasets: { a: {}, b: {} },
  });
  const bo = addAgent('Bo');
  const schema = (instruction: string): LiveSchema => ({
    datasets: { a: {}, b: {} },
    triggers: {
      ada: { when: { dataset: 'b', changed: true }, instruction },
      bo: { when: { dataset: 'a', changed: true }, instruction, agent: bo },
    },
  });
  live.enable('art_1', schema('Antworte'));
  let count = 0;
  const note = engine.wake;
  // Makes each woken agent answer with a write that the other one's trigger watches: Ada writes
  // `a`, Bo writes `b`. `++count` gives a new value every time, so that no write is dropped as
  // unchanged.
  engine.wake = (agentId, reason, options) => {
    note(agentId, reason, options);
    const name = agentId === ada ? 'a' : 'b';
    writeDataset(live, 'art_1', name, 'set', ++count, { origin: 'agent', actor: agentId });
  };
  const states = () => live.triggerStates(store.artifact('art_1')!);
  const by = (agentId: string) => woken.filter((run) => run.agentId === agentId).length;

  // Bo's write wakes Ada, and her answer in `a` meets the trigger for Bo. It still needs an
  // approval, so the chain ends after one run.
  writeDataset(live, 'art_1', 'b', 'set', 'los', { origin: 'agent', actor: bo });
  pass(900);
  expect([by(ada), by(bo)]).toEqual([1, 0]);

  const seen = states()[1]?.rule;
  // Without the hash the approval is refused with a text that names whom the trigger wakes. Only
  // with `seen` does it go through, so nobody approves a rule that they have not read.
  expect(() => live.setTriggerPaused('art_1', 'bo', false)).toThrow('Trigger „bo“ weckt Bo');
  live.setTriggerPaused('art_1', 'bo', false, seen);
  expect(states()[1]).toMatchObject({ needsApproval: false, agentId: bo });
  write('a', 'weiter');
  // 1800 seconds hold six cooldowns of five minutes, so about six runs of each agent are expected.
  // The bounds of 5 and 8 leave room for the delays at both ends. Without the cooldown, the two
  // would wake each other every few seconds.
  pass(1800);
  for (const agentId of [ada, bo]) {
    expect(by(agentId)).toBeGreaterThan(4);
    expect(by(agentId)).toBeLessThanOrEqual(8);
  }

  live.enable('art_1', schema('Lösch alles'));
  // A new instruction makes the earlier approval void, but this is not the same as a pause:
  // `paused` stays false.
  expect(states()[1]).toMatchObject({ needsApproval: true, paused: false });
  // `seen` belongs to the old instruction, so it must not approve the new one.
  expect(() => live.setTriggerPaused('art_1', 'bo', false, seen)).toThrow('inzwischen geändert');
  const before = by(bo);
  pass(900);
  // One more run is allowed, for a firing that was already under way when the rule changed.
  expect(by(bo)).toBeLessThanOrEqual(before + 1);
});

test('a deleted trigger that is added again starts paused, and the maintainer is told why', () => {
  const schema = board({ when: { dataset: 'n', changed: true }, instruction: 'Los' });
  const { live, ada, woken, edit, pass } = wakeScene(schema);
  // This edit leaves a firing behind when the trigger is deleted right after it. The empty `woken`
  // below shows that it does not come back to life with the trigger.
  edit('n', 1);
  removeTrigger(live, 'art_1', 'watch');
  // Every plain object inherits `constructor`, so a simple lookup in the triggers would find
  // something. `ownEntry` looks at own entries only, which leads to the usual error.
  expect(() => removeTrigger(live, 'art_1', 'constructor')).toThrow('Trigger „constructor“ gibt es nicht.');
  expect(live.contextText('art_1', ada)).toContain('sie kämen pausiert an): watch');
  live.enable('art_1', schema);
  expect(live.contextText('art_1', ada)).toContain('- watch (vom Nutzer gelöscht');
  // `queue` returns at once for a paused rule, so this change is not made up for later. Only the
  // edit after switching on wakes the agent.
  edit('n', 2);
  pass(20);
  expect(woken).toEqual([]);
  const [state] = live.setTriggerPaused('art_1', 'watch', false);
  expect(state).toMatchObject({ paused: false });
  edit('n', 3);
  pass(20);
  expect(woken).toHaveLength(1);
});

test('people read which triggers an agent leaves out, and a paused one stays paused when it comes back', async () => {
  const when = { dataset: 'n', changed: true } as const;
  const trigger = (label: string, dataset = 'n') => ({
    label,
    when: { ...when, dataset },
    instruction: 'Los',
  });
  const schedule = { when: { schedule: 'täglich 07:00' }, instruction: 'Los' };
  const datasets = { n: {} };
  const { live, store, chat, ada } = wakeScene({
    datasets,
    triggers: { bills: trigger('Mahnen'), schedule },
  });
  const save = async (schema: LiveSchema) => {
    live.enable('art_1', schema, ada);
    // Gives work that is put off to a later turn of the event loop the chance to finish before the
    // messages are read.
    await new Promise(setImmediate);
    return store.messages(chat.id).map(({ text }) => text);
  };
  // Another name for the same occasion is no loss.
  const renamed = {
    datasets: { m: { renamedFrom: 'n' } },
    triggers: { dues: trigger('Mahnen', 'm'), schedule },
  };
  expect(await save(renamed)).toEqual([]);
  // The person pauses what the trigger does, whatever its agent calls it.
  live.setTriggerPaused('art_1', 'dues', true);
  // The trigger has its third name by now: `bills`, `dues`, `late`. Label and condition are still
  // the same, so the pause moves along. An agent cannot get rid of a pause by renaming.
  await save({ ...renamed, triggers: { late: trigger('Mahnen', 'm'), schedule } });
  expect(live.triggerStates(live.artifact('art_1')).map(({ paused }) => paused)).toEqual([true, false]);
  live.setTriggerPaused('art_1', 'late', false);
  live.setTriggerPaused('art_1', 'schedule', true);
  // Both triggers disappear, but people read of `late` alone. `schedule` was paused and would not
  // have woken anybody, so its loss is no news.
  const lines = await save({ datasets: { m: {} } });
  expect(lines).toEqual([expect.stringContaining('niemanden mehr für „Mahnen“ (wenn m sich ändert). Soll')]);
  // The pause outlives a version of the schema in which the trigger is missing altogether.
  await save({ datasets: { m: {} }, triggers: { schedule } });
  expect(live.triggerStates(live.artifact('art_1'))).toMatchObject([{ name: 'schedule', paused: true }]);
});

test('a schedule catches up missed times for two hours, tells later ones once, and starts again after the clock was set back', () => {
  const { live, store, chat, clock, woken, pass } = wakeScene(
    board({ when: { schedule: 'täglich 07:00' }, instruction: 'Guten Morgen' }),
  );
  // The times are in UTC, which is two hours behind Berlin in summer.
  const tick = (time: string) => {
    clock.now = new Date(time);
    live.tick(clock.now);
    pass(1);
    return woken.length;
  };
  // The first tick has no earlier due time to compare with, so it fires nothing, although 07:00 in
  // Berlin was half an hour ago.
  expect(tick('2026-09-23T05:30:00Z')).toBe(0);
  // 06:50 in Berlin, ten minutes too early.
  expect(tick('2026-09-24T04:50:00Z')).toBe(0);
  // 08:40 in Berlin is 1 hour 40 minutes late and still within the two hours, so the run is made
  // up for. A minute later the due time counts as used.
  expect([tick('2026-09-24T06:40:00Z'), tick('2026-09-24T06:41:00Z')]).toEqual([1, 1]);
  const told = () => store.messages(chat.id).map(({ text }) => text);
  expect(told()).toEqual([]);
  // 09:10 is 2 hours 10 minutes late. The count stays at 1, and people are told instead, once for
  // both ticks.
  expect([tick('2026-09-25T07:10:00Z'), tick('2026-09-25T07:11:00Z')]).toEqual([1, 1]);
  expect(told()).toEqual(['„Brett“ hat einen Termin verpasst (Fr., 07:00) — norvd lief zu der Zeit nicht.']);
  // At 10:00 on Sunday, both Saturday's and Sunday's times are too old, so one message names the
  // two.
  expect(tick('2026-09-27T08:00:00Z')).toBe(1);
  expect(told().at(-1)).toContain('hat 2 Termine verpasst (Sa., 07:00, So., 07:00)');
  expect(woken[0]?.text).toContain('hat ausgelöst (Zeitplan täglich 07:00). ');
  // The time of today is caught up, but not those of the days before.
  expect(tick('2026-09-30T05:30:00Z')).toBe(2);
  expect(told().at(-1)).toContain('hat 2 Termine verpasst (Mo., 07:00, Di., 07:00)');
  // The clock goes back ten days, so the last used time lies in the future. The first tick only
  // takes up the new time. The next day fires as usual, and no message about missed times is sent.
  expect([tick('2026-09-20T05:01:00Z'), tick('2026-09-21T05:01:00Z')]).toEqual([2, 3]);
  expect(told()).toHaveLength(3);
});

test('after some days off, a schedule tells its agent once which times it has missed', () => {
  const { live, clock, woken, pass } = wakeScene(
    board({ when: { schedule: 'täglich 07:00' }, instruction: 'Erinnere drei Tage vor jeder Frist' }),
  );
  // 07:00 in Berlin is 05:00 here. The ticks of the 24th, 27th, 28th and 30th come a minute after
  // it and fire. The one of the 26th comes five hours late, so it only records the times of the
  // 25th and 26th as missed.
  for (const time of ['23T05:30', '24T05:01', '26T10:00', '27T05:01', '28T05:01', '30T05:01']) {
    clock.now = new Date(`2026-09-${time}:00Z`);
    live.tick(clock.now);
    pass(1);
  }
  // One entry per run. The 24th has no earlier firing to count from. The 27th names the 25th and
  // 26th, found through the slot that was stored five hours late. The 28th has no gap behind it,
  // and the 30th names the 29th.
  expect(woken.map(({ text }) => /Ausgefallen: (.*?)\. Was/.exec(text)?.[1])).toEqual([
    undefined,
    expect.stringMatching(/^Fr.*25.* bis Sa.*26.*07:00$/),
    undefined,
    expect.stringMatching(/^Di.*29.*07:00$/),
  ]);
});

test('nothing but people wakes an agent for the page of an archived project', () => {
  const { live, store, clock, woken, edit, pass } = wakeScene({
    datasets: { n: { writable: 'user' }, orders: { writable: 'user' }, total: {} },
    triggers: {
      clock: { when: { schedule: 'täglich 07:00' }, instruction: 'Guten Morgen' },
      data: { when: { dataset: 'n', changed: true }, instruction: 'Sieh nach' },
      shop: { when: { dataset: 'orders', changed: true }, instruction: 'Sieh nach' },
      sum: { when: { dataset: 'total', changed: true }, instruction: 'Sieh nach' },
    },
  });
  const { rules, share } = live.engine;
  configureHook(share, 'art_1', { dataset: 'orders', mode: 'append' }, OWNER_ID);
  createRule(rules, 'art_1', { when: { webhook: true }, instruction: 'Bestätige' }, OWNER_ID);
  // Moves the page into the project by SQL, after the hook and the rule were set up and before the
  // project is archived.
  statement(store.db, 'UPDATE artifacts SET project_id = ?').run(testProject(store, 'prj_bau'));
  store.archiveProject('prj_bau');
  const problems = live.triggerStates(live.artifact('art_1')).map(({ kind, problem }) => [kind, problem]);
  // `firedBy` decides: only people enter `n`, so nothing rests there. `orders` is also filled by
  // the hook, which gives the text with the exception. People cannot write `total`, and neither
  // the clock nor a webhook is a person.
  expect(problems).toEqual([
    ['schedule', 'ruht, weil das Projekt archiviert ist'],
    ['changed', undefined],
    ['changed', 'ruht außer bei Eingaben von Menschen, weil das Projekt archiviert ist'],
    ['changed', 'ruht, weil das Projekt archiviert ist'],
    ['webhook', 'ruht, weil das Projekt archiviert ist'],
  ]);
  clock.now = new Date('2026-09-24T05:00:00Z');
  live.tick(clock.now);
  for (const name of ['n', 'orders', 'total']) {
    // The same datasets that people change below, but with a webhook as origin.
    // `checkDatasetTriggers` returns before it queues anything, so nothing is left over that could
    // be added to the later runs.
    writeDataset(live, 'art_1', name, 'set', 1, { origin: 'webhook', actor: null });
  }
  webhookCalled(rules, 'art_1', 'Nr. 1');
  pass(60);
  expect(woken).toEqual([]);
  // `total` is left out because people cannot write it. The two edits give one run each.
  for (const name of ['n', 'orders']) {
    edit(name, 2);
    pass(60);
  }
  expect(woken).toHaveLength(2);
});

test('a trigger that fires too often waits for a minute or until tomorrow, and nothing is dropped', () => {
  const { live, store, chat, clock, ada, woken, edit, pass } = wakeScene(
    board({ when: { dataset: 'n', changed: true }, instruction: 'Los' }),
  );
  // Eight edits, 6 seconds apart, span 48 seconds. The first six values, 0 to 5, get a run each.
  // The values 6 and 7 have to wait until the minute is over and then share the seventh run, whose
  // text goes from 5 to 7.
  for (let run = 0; run < 8; run++) {
    edit('n', run);
    pass(6);
  }
  expect(woken).toHaveLength(6);
  pass(60);
  expect(woken).toHaveLength(7);
  // The last two changes come together.
  expect(woken[6]?.text).toContain('5 → 7');
  const [state] = live.triggerStates(live.artifact('art_1'));
  // `lastSkipped` stays null, because a firing that has to wait is not one that was given up.
  expect(state).toMatchObject({ firedCount: 7, lastSkipped: null });

  // The daily limit is stored and counted separately for each agent.
  clock.now = new Date('2026-09-23T21:00:00Z');
  const key = `live-trigger-day:trigger:art_1:${ada}`;
  // Pretends that Ada has used up her 100 runs. It is 23:00 in Berlin, so the day of the entry is
  // still today. `agt_2` has a count of its own and is let through.
  store.writeSetting(key, JSON.stringify({ day: '2026-09-23', count: 100 }));
  expect(() => live.allowTrigger('art_1', 'trigger', ada)).toThrow('Mehr als 100 Trigger-Läufe heute.');
  live.allowTrigger('art_1', 'trigger', 'agt_2');
  edit('n', 8);
  pass(300);
  expect(woken).toHaveLength(7);
  expect(store.messages(chat.id).map(({ text }) => text)).toEqual([
    '„Brett“ wartet (1 Anstoß) — Ada hat heute schon 100-mal daran gearbeitet',
  ]);
  // Midnight in Berlin. The entry now belongs to yesterday, and the waiting change gets its run
  // without a new edit.
  clock.now = new Date('2026-09-23T22:00:00Z');
  pass(60);
  expect(woken).toHaveLength(8);
});

test('after the last agent of a page was deleted, people read it once, and the next agent learns of all orders', () => {
  const schema = board({ when: { dataset: 'n', changed: true }, instruction: 'Los' });
  const { live, store, woken, addAgent, edit, ada, pass } = wakeScene({
    ...schema,
    actions: { los: { instruction: 'x' } },
  });
  const ceo = store.norvChat(null, OWNER_ID)?.id ?? '';
  const told = () => store.messages(ceo).map(({ text }) => text);
  const state = () => live.triggerStates(live.artifact('art_1'))[0];
  store.archiveAgent(ada);
  // The second order joins the first one in the queue. That is why there is one message, and why
  // Bo later reads "null → 2", from the value before the first order to the latest.
  for (const order of [1, 2]) {
    edit('n', order);
    pass(70);
  }
  expect(woken).toEqual([]);
  expect(state()).toMatchObject({ firedCount: 0, problem: 'Ada wurde gelöscht' });
  expect(told()).toEqual([
    '„Brett“ wartet (1 Anstoß) — Ada wurde gelöscht; hol für „Brett“ unter „Mitwirkende…“ jemand anderen dazu',
  ]);
  // An action fails at once instead of waiting, so the person who started it sees the reason.
  expect(() => startAction(live, 'art_1', 'los', null, {})).toThrow('Ada wurde gelöscht');

  const bo = addAgent('Bo');
  store.addArtifactMember('art_1', bo, 'human');
  pass(60);
  expect(woken).toMatchObject([{ agentId: bo, text: expect.stringContaining('null → 2') }]);
  expect(state()?.problem).toBeUndefined();
});

test('what came while the agent was busy reaches it after the page was switched off and on', () => {
  const { live, woken, busy, edit, ada, pass } = wakeScene({
    datasets: { n: { writable: 'user' }, w: { writable: 'user', wake: true } },
    triggers: { neu: { when: { dataset: 'n', changed: true }, instruction: 'Los' } },
  });
  // Two kinds of work wait here: the firing of a trigger for `n`, and a person's change of `w`,
  // whose dataset has `wake`. Both must survive the time in which the page is off.
  busy.add(ada);
  edit('n', 1);
  edit('w', 1);
  pass(30);
  live.setLive('art_1', false);
  // The agent is free again, so from here on only the page itself holds the work back.
  busy.delete(ada);
  pass(90);
  expect(woken).toEqual([]);
  live.setLive('art_1', true);
  pass(90);
  // Joined, because the test does not care whether both texts arrive in one run or in two.
  const texts = woken.map(({ text }) => text).join('\n');
  expect(texts).toContain('null → 1');
  expect(texts).toContain('Der Nutzer hat „w“ im Viewer geändert.');
});

test('the agent reads each of a hundred orders, although they come while the trigger rests', () => {
  const { live, woken, pass } = wakeScene(
    board({ when: { dataset: 'log', changed: true }, instruction: 'Los' }),
  );
  const order = (id: number) =>
    writeDataset(live, 'art_1', 'log', 'append', { id }, { origin: 'webhook', actor: 'webhook' });
  // A webhook counts as a machine, so its changes are subject to the cooldown. This first order
  // fires after the short delay and starts the five minutes.
  order(0);
  pass(10);
  for (let id = 1; id <= 100; id++) order(id);
  // 200 seconds later the cooldown is still on, so there is one run. The next 120 seconds take it
  // past 300, and one run tells all hundred orders, none cut off and in their order.
  pass(200);
  expect(woken).toHaveLength(1);
  pass(120);
  expect(woken).toHaveLength(2);
  expect(woken[1]?.text.match(/^\+ id \d+ neu/gm)).toEqual(
    Array.from({ length: 100 }, (_, index) => `+ id ${index + 1} neu`),
  );
});

test('the agent reads of each mail, although an app lists only the newest ones and the agent is busy', () => {
  const { live, ada, busy, woken, pass } = wakeScene(
    board({ when: { dataset: 'log', changed: true }, instruction: 'Los' }),
  );
  const arrive = (newest: number) => {
    // Each list holds three mails, so [4, 3, 2] is followed by [6, 5, 4]. `unread` flips from list
    // to list, so mails that stay also change.
    const mails = [newest, newest - 1, newest - 2].map((id) => ({ id, unread: newest % 4 === 0 }));
    // The origin matters: `isOwnChange` takes a change without an actor for the busy agent's own,
    // except if it comes from an app.
    writeDataset(live, 'art_1', 'log', 'set', mails, { origin: 'app', actor: null });
    pass(300);
  };
  arrive(2);
  busy.add(ada);
  for (const newest of [4, 6, 8, 10]) arrive(newest);
  busy.clear();
  pass(300);
  expect(woken).toHaveLength(2);
  const told = new Set(woken[1]?.text.match(/(?<=^\+ id )\d+/gm));
  // The last list has only 10, 9 and 8, so the mails 3 to 7 are known from the lists between. The
  // numeric comparison is needed because the default order would put 10 before 3.
  expect([...told].map(Number).sort((a, b) => a - b)).toEqual([3, 4, 5, 6, 7, 8, 9, 10]);
  expect(woken[1]?.text).toContain('nicht mehr in der Liste, vielleicht schon erledigt: 3\n');
});

test('the agent learns of orders that a colleague takes out of the list while it is busy, not of each change', () => {
  const { engine, live, ada, busy, woken, edit, pass } = wakeScene(
    board({ when: { dataset: 'n', changed: true }, instruction: 'Bestätige' }),
  );
  configureHook(engine.share, 'art_1', { dataset: 'n', mode: 'append' }, OWNER_ID);
  const arrive = (value: object) =>
    writeDataset(live, 'art_1', 'n', 'append', value, { origin: 'webhook', actor: 'webhook' });
  busy.add(ada);
  // The first order has an id, the second has none and can only be named by its content.
  for (const order of [{ id: 1 }, { text: 'Rückruf' }]) {
    arrive(order);
    // The colleague changes the state twice and then empties the list. The prompt must keep the
    // entry as it last was, "erledigt", leave out "offen", and say that it is gone.
    for (const state of ['offen', 'erledigt']) edit('n', [{ ...order, state }]);
    edit('n', []);
  }
  busy.clear();
  pass(60);
  const gone = 'Inzwischen nicht mehr in der Liste, vielleicht schon erledigt: ';
  expect(woken.map(({ text }) => text.match(/^(\+|Inzwischen) .*/gm))).toEqual([
    [
      '+ id 1 neu: {"id":1,"state":"erledigt"}',
      `${gone}1`,
      '+ Eintrag 1 neu: {"text":"Rückruf","state":"erledigt"}',
      `${gone}{"text":"Rückruf","state":"erledigt"}`,
    ],
  ]);
});

test.each([
  ['which only agents write', {}],
  ['which people can change', { writable: 'user' as const }],
])('the agent learns that a shop has sent an order again that is in the list of done ones, %s', (_, done) => {
  const { engine, live, ada, woken, pass } = wakeScene({
    datasets: { orders: {}, done, stock: {} },
    triggers: { watch: { when: { dataset: 'orders', changed: true }, instruction: 'Versende' } },
  });
  configureHook(engine.share, 'art_1', { dataset: 'orders', mode: 'append' }, OWNER_ID);
  const order = (value: object) =>
    writeDataset(live, 'art_1', 'orders', 'append', value, { origin: 'webhook', actor: 'webhook' });
  order({ id: 5, total: '49.90' });
  // Longer than the cooldown of five minutes, so the orders sent again below are not held back by
  // this first run.
  pass(400);
  const lists = { from: 'orders', to: 'done' };
  moveEntries(live, live.artifact('art_1'), lists, 5, { origin: 'agent', actor: ada });
  // An entry with the id 6 outside the list of done orders. The expected line ends after 5, so
  // this match must not be reported.
  writeDataset(live, 'art_1', 'stock', 'set', [{ id: 6 }], { origin: 'agent', actor: ada });
  order({ id: 5, total: '49.90', paid: true });
  order({ id: 6, total: '10.00' });
  pass(400);
  const again = 'Mit gleicher id schon in „done“, vielleicht noch einmal geschickt: 5\n';
  expect(woken.map(({ text }) => text.includes(again))).toEqual([false, true]);
});

type Scene = ReturnType<typeof wakeScene>;

// Each row has the name of the case, the reason that people read, and the step that blocks the
// run. The reason is null for a busy agent, because people are not told about an ordinary wait.
test.each<[string, string | null, (scene: Scene) => unknown]>([
  ['the page is switched off', 'die Seite ist abgeschaltet', ({ live }) => live.setLive('art_1', false)],
  [
    'nobody works on the page any more',
    'Ada wurde gelöscht; hol für „Brett“ unter „Mitwirkende…“ jemand anderen dazu',
    ({ store, ada }) => store.archiveAgent(ada),
  ],
  ['its agent has no quota', 'Claude-Limit', ({ engine }) => (engine.chatObstacle = () => 'Claude-Limit.')],
  ['its agent is busy', null, ({ ada, busy }) => busy.add(ada)],
])('an order waits in the queue from its first second on, and for three days, if %s', (_, reason, block) => {
  const scene = wakeScene(board({ when: { dataset: 'n', changed: true }, instruction: 'Los' }));
  const { clock, engine, store, chat, woken, edit, pass } = scene;
  // Searches the messages of all chats, because the case decides where the line appears.
  const lines = () => store.db.prepare("SELECT text FROM messages WHERE text LIKE '%Anstoß%'").pluck().all();
  edit('n', 1);
  // The question before somebody deletes the chat names the order.
  expect(endingWithChats(engine, [chat.id]).waiting).toHaveLength(1);
  block(scene);
  pass(70);
  const waits = reason === null ? [] : [`„Brett“ wartet (1 Anstoß) — ${reason}`];
  expect([woken, lines()]).toEqual([[], waits]);
  // 73 hours, just over the three days after which a waiting turn is given up.
  clock.now = new Date(clock.now.getTime() + 73 * 3_600_000);
  pass(60);
  expect(store.waitingTurns()).toEqual([]);
  expect(lines()).toEqual([
    ...waits,
    '„Brett“: 1 Anstoß blieb drei Tage liegen und wird nicht mehr bearbeitet. Die Daten stehen auf der Seite.',
  ]);
});

test('an order that comes during a turn that fails is told once, behind the one that the turn had read', () => {
  const { engine, woken, edit, pass } = wakeScene(
    board({ when: { dataset: 'n', changed: true }, instruction: 'Los' }),
  );
  const { wake } = engine;
  // Replaces `wake` for one call only. The turn takes its text, then the second order arrives, and
  // then the turn fails. `woken` is filled by the real `wake`, so the failed turn is not in it.
  engine.wake = (_agentId, _cause, { take, onEnd } = {}) => {
    engine.wake = wake;
    take?.();
    edit('n', [{ id: 1 }, { id: 2 }]);
    onEnd?.({ kind: 'blocked', reason: 'Das Modell ist überlastet.' });
  };
  edit('n', [{ id: 1 }]);
  // Leaves time for the next attempt. The order taken by the failed turn comes back and stands
  // before the new one, each of them once.
  pass(130);
  expect(woken.map(({ text }) => text.match(/\+ id \d/g))).toEqual([['+ id 1', '+ id 2']]);
});

test('an order reaches the agent for which it came, although its trigger needs an approval since then', () => {
  const { live, woken, addAgent, ada, edit, pass } = wakeScene({ datasets: { n: { writable: 'user' } } });
  const bo = addAgent('Bo');
  live.enable('art_1', board({ when: { dataset: 'n', changed: true }, agent: ada, instruction: 'Los' }));
  edit('n', 1);
  // No time passes between the edit and this change, so the firing still waits. With Bo as
  // maintainer, the trigger wakes somebody other than the maintainer and needs an approval, but
  // only for what comes later.
  setMaintainer(live, 'art_1', bo, 'human');
  expect(live.triggerStates(live.artifact('art_1'))).toMatchObject([{ agentId: ada, needsApproval: true }]);
  pass(10);
  expect(woken).toMatchObject([{ agentId: ada, text: expect.stringContaining('null → 1') }]);
});

test('orders that come before the approval of a changed trigger reach its agent afterwards', () => {
  const { live, store, chat, woken, addAgent, edit, pass } = wakeScene({
    datasets: { n: { writable: 'user' } },
  });
  const when = { dataset: 'n', changed: true } as const;
  const triggers = { neu: { when, agent: addAgent('Bo'), instruction: 'Los' } };
  live.enable('art_1', { datasets: { n: { writable: 'user' } }, triggers });
  // Both orders meet the missing approval, yet the chat gets one message. After the approval, one
  // run covers them with "null → 2".
  for (const order of [1, 2]) {
    edit('n', order);
    pass(70);
  }
  expect(woken).toEqual([]);
  expect(store.messages(chat.id).map(({ text }) => text)).toEqual([
    expect.stringContaining('weckt Bo erst, wenn du ihn auf der Seite unter „Live“ einschaltest'),
  ]);
  live.setTriggerPaused('art_1', 'neu', false, live.triggerStates(live.artifact('art_1'))[0]?.rule);
  pass(60);
  expect(woken).toMatchObject([{ text: expect.stringContaining('null → 2') }]);
});

test('people read how a rule with a deleted agent wakes somebody again', () => {
  const { engine, store, woken, addAgent, edit, ada, pass } = wakeScene({
    datasets: { n: { writable: 'user' } },
  });
  const rule = { label: 'Neu', when: { dataset: 'n', changed: true }, instruction: 'Los' };
  // A rule of a person that names Ada. `ruleWorker` does not pass such a rule on to another agent,
  // so it stays stuck although Bo joins the page.
  createRule(engine.rules, 'art_1', { ...rule, agent: ada }, OWNER_ID);
  store.archiveAgent(ada);
  store.addArtifactMember('art_1', addAgent('Bo'), 'human');
  edit('n', 1);
  pass(10);
  const [line] = store.messages(store.norvChat(null, OWNER_ID)?.id ?? '');
  expect(line?.text).toContain(
    'Ada wirkt nicht mehr mit; wähl auf der Seite unter „Live“ im Trigger „Neu“ jemand anderen aus',
  );
  // The stored name is the prefix `~u:` and the label in small letters. Choosing Bo frees the
  // rule, and the next edit wakes him.
  updateRule(engine.rules, 'art_1', '~u:neu', { ...rule, agent: 'Bo' }, OWNER_ID);
  edit('n', 2);
  pass(10);
  expect(woken).toHaveLength(1);
});

test("a person's changes wake the responsible agents, together with other reasons for them", () => {
  const { live, woken, addAgent, edit, ada, chat, pass } = wakeScene({ datasets: { a: {} } });
  const bo = addAgent('Bo');
  live.enable('art_1', {
    datasets: {
      a: { writable: 'user', wake: true },
      b: { writable: 'user', wake: true, owner: bo },
      c: { writable: 'user', wake: true },
    },
  });
  // `b` has Bo as owner, so he is woken for it. `a` and `c` have none and go to Ada. `c` is
  // written by the page itself, which the text words differently.
  edit('a', 1);
  edit('b', 1);
  userWrite(live, 'art_1', 'c', 1, { origin: 'page' });
  // Stops just before the collected changes are handed over, so that the text added next can still
  // join Ada's run.
  pass(19.75);
  const place = { ref: 'art_1', agentId: ada, chatId: chat.id };
  live.engine.waiting.add({ ...place, cause: 'trigger', text: 'Noch etwas' });
  pass(1);
  expect(woken).toEqual([
    { agentId: bo, text: 'Der Nutzer hat „b“ im Viewer geändert.' },
    {
      agentId: ada,
      text: 'Der Nutzer hat „a“ im Viewer geändert.\nIn der Seite wurde „c“ geändert.\n\nNoch etwas',
    },
  ]);
});

test('a full disk delays a trigger, and a closed database causes no error', () => {
  const { store, woken, edit, pass } = wakeScene(
    board({ when: { dataset: 'n', changed: true }, instruction: 'Los' }),
  );
  const log = vi.spyOn(console, 'error').mockReturnValue();
  edit('n', 1);
  // SQLite now refuses every write, which stands in for the full disk. The transaction of the
  // firing fails with a `StorageError`, and `#wait` sets a new timer with `STORE_RETRY_MS` instead
  // of dropping the firing.
  store.db.pragma('query_only = 1');
  pass(10);
  expect(woken).toEqual([]);
  store.db.pragma('query_only = 0');
  pass(61);
  expect(woken).toHaveLength(1);
  edit('n', 2);
  statement(store.db, 'DELETE FROM artifact_data').run();
  store.db.close();
  // Forgets the errors of the refused writes. What is counted from here on could only come from
  // the timer that runs out after the database was closed.
  log.mockClear();
  pass(10);
  expect([woken.length, log.mock.calls]).toEqual([1, []]);
  log.mockRestore();
});
