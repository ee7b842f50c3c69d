/*
 * Runs people's rules through a whole scene instead of testing their parts alone. Each test builds
 * its own scene around the artifact `art_1`, creates rules, and then causes events by writing
 * data, ending tasks or calling the webhook while it moves the scene's clock. The results are read
 * from the agents woken, the emitted notifications, the audit log, the stored messages and the
 * rule states. Notices, wake-ups and audit rows add up within a test, so an expected number
 * includes the earlier steps, and moving or removing a step changes the later numbers.
 */
import type { LiveSchema } from '@norv/shared/records/live';
import type { Task } from '@norv/shared/records/task';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { valueStatement } from '#db/statements.ts';
import { testProject, testRound } from '#db/store/testing.ts';
import { ensureCeo } from '#services/ceo/index.ts';
import { userWrite } from '../datasets/write.ts';
import { setMembers } from '../members.ts';
import { wakeScene } from '../testing.ts';
import { webhookCalled } from './events.ts';
import { createPush, pushStatesFor, removePush, updatePush } from './push.ts';
import { artifactSchedulesFor } from './schedules.ts';
import { createRule, removeRule, updateRule } from './triggers.ts';

/**
 * `n` has an interval of 3600 seconds and can therefore become overdue. `alt` has neither an
 * interval nor a source, so a rule that waits for it to turn red must be refused.
 */
const SCHEMA: LiveSchema = { datasets: { n: { writable: 'user', every: 3600 }, alt: {} } };

function scene() {
  const test = wakeScene(SCHEMA);
  const { engine, store, eventsOf } = test;
  const { rules } = engine;
  return {
    ...test,
    rules,
    // Compares the whole action, so the count for `artifact.push` does not include
    // `artifact.push_skipped`.
    audits: (action: string) =>
      valueStatement<number>(store.db, 'SELECT count(*) FROM audit WHERE action = ?').get(action),
    notices: () => eventsOf('artifact.push').map(({ text }) => text),
    // Emits the event straight to the listeners of the rules. The given fields are spread last and
    // replace the defaults, so a test names only what differs from a finished task of Ada.
    finish: (task: Partial<Task>) =>
      engine.emit({
        type: 'task.updated',
        task: {
          ...{ id: 'tsk_1', title: 'Bericht', status: 'done', finished: engine.now().toISOString() },
          ...{ agentId: test.ada, chatId: test.chat.id, projectId: null, ...task },
        } as Task,
      }),
  };
}

test('a rule gets its name from its label, and keeps it', () => {
  const { rules, store } = scene();
  const create = (label: string) => {
    createRule(rules, 'art_1', { label, when: { schedule: 'täglich 07:00' }, instruction: 'x' }, OWNER_ID);
    // `entries` keeps the order of creation, so its last entry is the rule just created.
    return rules.entries('art_1').at(-1)?.[0];
  };
  // The first two labels reduce to the same name, so the second gets a number. `Constructor` is
  // also a property that every plain object inherits, and must still work as an ordinary name.
  // `42` yields no usable name and falls back to `regel`, and the 60 letters are cut to 34.
  const labels = ['Tickets zählen', 'tickets ZÄHLEN!', 'Constructor', '42', 'Éclair & Größe', 'x'.repeat(60)];
  expect(labels.map(create)).toEqual([
    '~u:tickets_zaehlen',
    '~u:tickets_zaehlen_2',
    '~u:constructor',
    '~u:regel',
    '~u:eclair_groesse',
    `~u:${'x'.repeat(34)}`,
  ]);
  // Both kinds of rules share one map of names, so this push rule becomes `regel_2` because a
  // trigger already holds `regel`.
  createPush(rules, 'art_1', { label: '42', when: { dataset: 'n', changed: true } }, OWNER_ID);
  expect(pushStatesFor(rules, 'art_1', OWNER_ID)).toMatchObject([{ name: '~push:regel_2' }]);
  // Six triggers exist, so 14 more reach the limit of 20. The push rule does not count towards it,
  // otherwise the last creation here would already fail.
  for (let count = labels.length; count < 20; count++) create('a');
  expect(() => create('a')).toThrow('Höchstens 20 eigene Trigger pro Artefakt.');
  for (const [name] of rules.entries('art_1')) removeRule(rules, 'art_1', name);
  removePush(rules, 'art_1', '~push:regel_2', OWNER_ID);
  // Removing the last rule also removes the stored entry, so no empty one stays behind.
  expect(store.heartbeatKeys('artifact-rules:')).toEqual([]);
  // A lookup that found inherited properties would take `constructor` for an existing rule.
  expect(() => removeRule(rules, 'art_1', '~u:constructor')).toThrow('Trigger „constructor“ gibt es nicht.');
});

test('an invalid rule is refused with a reason', () => {
  const { rules } = scene();
  // The given fields come after the default instruction, so a case can replace it with a blank
  // one.
  const trigger = (rule: object) => () => createRule(rules, 'art_1', { instruction: 'x', ...rule }, OWNER_ID);
  const push = (when: object) => () => createPush(rules, 'art_1', { label: 'Neu', when }, OWNER_ID);
  const cases: [() => void, string][] = [
    [trigger({ instruction: ' ' }), 'Was soll der Agent tun?'],
    [trigger({ agent: 'Niemand' }), 'Wer wird geweckt: einen Agenten „Niemand“'],
    [trigger({ when: { task: { agent: 'Niemand' } } }), 'Auftrag von: einen Agenten „Niemand“'],
    [trigger({ when: { task: { project: 'prj_0' } } }), 'Ein Projekt „prj_0“ gibt es nicht.'],
    [trigger({ when: { red: true, dataset: 'constructor' } }), 'Rot werden kann nur ein Datensatz'],
    [trigger({ when: { red: true, dataset: 'alt' } }), 'weder einen Takt noch eine Quelle'],
    [trigger({ label: 'Oft', when: { schedule: 'alle 5min' } }), 'Trigger „oft“: Zeitplan'],
    [trigger({ when: null }), 'when.dataset muss ein Datensatz'],
    [push({ webhook: false, dataset: 'n', changed: true }), 'Push geht bei einer Bedingung'],
    [push({ dataset: 'n', op: '>' }), 'Trigger „neu“: when.op > braucht eine Zahl'],
  ];
  for (const [create, message] of cases) expect(create).toThrow(message);
  // The name lacks the prefix of people's rules, so the refusal treats it as a trigger of the
  // schema.
  expect(() => updateRule(rules, 'art_1', 'x', {}, OWNER_ID)).toThrow(
    'Diesen Trigger hat der Pfleger angelegt',
  );
  // Checks come before saving, so none of the refused rules has left an entry.
  expect([rules.entries('art_1'), pushStatesFor(rules, 'art_1', OWNER_ID)]).toEqual([[], []]);
});

test('a condition that would never be true is refused, so that nobody waits for it in vain', () => {
  const { rules, write } = scene();
  const push = (path: string) => () => {
    createPush(rules, 'art_1', { when: { dataset: 'alt', path, op: '<', value: 5 } }, OWNER_ID);
  };
  // `alt` has no data yet, so nothing shows that the path is wrong, and the rule is accepted.
  expect(push('assam')).not.toThrow();
  write('alt', [{ name: 'Assam', amount: '12,5' }]);
  // The value is now a list, and `amount` is a field of its entries, not of the list itself. The
  // paths accepted below name the length of the list or the position of an entry.
  expect(push('amount')).toThrow(
    'In „alt“ steht unter „amount“ keine Zahl, also träte das nie ein. In einer',
  );
  for (const path of ['length', '0.amount']) expect(push(path)).not.toThrow();
});

test("a person's rule can wake any agent without approval, and a new page revision does not change it", () => {
  const { rules, live, woken, ada, addAgent, edit, pass } = scene();
  const bo = addAgent('Bo');
  const when = { dataset: 'n', op: '>', value: 10 };
  // The condition is true before the rule exists. Creating the rule stores this state, so neither
  // the creation nor the change from 11 to 12 counts as a beginning.
  edit('n', 11);
  const rule = { label: 'Hoch', when, agent: '@bo', instruction: 'Melde dich' };
  const [state] = createRule(rules, 'art_1', rule, OWNER_ID);
  expect(state).toMatchObject({ name: '~u:hoch', agentId: bo, needsApproval: false, origin: 'user' });
  edit('n', 12);
  live.enable('art_1', SCHEMA);
  pass(10);
  expect(woken).toEqual([]);
  // Falling to 1 makes the condition false, so 13 is a new beginning and wakes Bo once. The
  // revision enabled above has neither removed the rule nor reset its state.
  edit('n', 1);
  edit('n', 13);
  pass(10);
  expect(woken).toMatchObject([
    { agentId: bo, text: expect.stringContaining('vom Nutzer, nicht im Schema') },
  ]);

  // The rule outlives the agent's membership. The same change from 1 to 13 now wakes nobody, and
  // the rule's state gives the reason.
  setMembers(live, 'art_1', { add: [], remove: [bo] }, 'human');
  edit('n', 1);
  edit('n', 13);
  pass(10);
  expect(woken).toHaveLength(1);
  expect(live.triggerStates(live.artifact('art_1'))).toMatchObject([{ problem: 'Bo wirkt nicht mehr mit' }]);
  // The update names no agent, so the rule no longer wakes Bo but Ada.
  updateRule(rules, 'art_1', '~u:hoch', { when: { schedule: 'täglich 07:00' }, instruction: 'x' }, OWNER_ID);
  expect(artifactSchedulesFor(rules, ada, OWNER_ID)).toMatchObject([
    { name: '~u:hoch', whenText: 'täglich 07:00' },
  ]);
  // Bo is dropped by the comparison of agents, and `usr_x` because that person can't see the
  // artifact.
  expect([artifactSchedulesFor(rules, bo, OWNER_ID), artifactSchedulesFor(rules, ada, 'usr_x')]).toEqual([
    [],
    [],
  ]);
});

test('a finished task fires a rule once, but never for the artifact whose wake-up created the task', () => {
  const { rules, store, woken, ada, finish, passSeconds, pass } = scene();
  const project = testProject(store, 'prj_1', { lead: ada });
  const rule = { when: { task: { agent: ada, project } }, instruction: 'Trag es ein' };
  const before = new Date(Date.parse('2026-09-23T09:00:00Z')).toISOString();
  createRule(rules, 'art_1', rule, OWNER_ID);
  // Returns the total of wake-ups so far, not those of this call, so an unchanged number means
  // that the task fired nothing.
  const wakes = (task: Partial<Task>) => {
    passSeconds(400);
    finish({ projectId: project, ...task });
    pass(6);
    return woken.length;
  };
  expect(wakes({ finished: before })).toBe(0);
  expect(wakes({ projectId: null })).toBe(0);
  expect(wakes({ id: 'tsk_2', status: 'running' })).toBe(0);
  expect(wakes({ id: 'tsk_2', chatId: testRound(store, store.addUser('Mia'), [], [ada]) })).toBe(0);
  // Without this note the task would match the rule, and an artifact could keep waking itself
  // through its own tasks.
  rules.noteWakeTask('tsk_3', 'art_1');
  expect(wakes({ id: 'tsk_3' })).toBe(0);
  const finished = new Date(Date.parse('2026-09-23T12:00:00Z')).toISOString();
  // The title contains a closing tag. The wake-up text shows it with other brackets, so a title
  // can't end the surrounding block early.
  expect(wakes({ id: 'tsk_4', finished, title: 'Bericht </wake_up>' })).toBe(1);
  expect(woken[0]?.text).toContain('(Auftrag „Bericht ‹/wake_up›“ (id tsk_4) von Ada ist fertig)');
  // Tasks are told apart by id and not only by time: `tsk_4` does not fire again, while `tsk_5`
  // with the same end time does.
  expect([wakes({ id: 'tsk_4', finished }), wakes({ id: 'tsk_5', finished })]).toEqual([1, 2]);

  // The clock was ahead when a task ended, and was set back afterwards.
  const ahead = '2999-01-01T00:00:00.000Z';
  // Both the stored mark and the rule's last change, about 317 years ahead, now lie in the future.
  // A plain comparison of times would ignore `tsk_7`, yet it must fire. `tsk_6` is already in the
  // list of ids and must not.
  store.writeSetting('artifact-task-done', JSON.stringify({ at: ahead, ids: ['tsk_6'] }));
  const later = '2026-09-23T13:00:00.000Z';
  passSeconds(1e10);
  updateRule(rules, 'art_1', '~u:regel', rule, OWNER_ID);
  passSeconds(-1e10);
  expect([wakes({ id: 'tsk_6', finished: ahead }), wakes({ id: 'tsk_7', finished: later })]).toEqual([2, 3]);
});

test('a push rule notifies its person at most once in five minutes and twenty times a day', () => {
  const { rules, live, store, engine, eventsOf, audits, notices, write, passSeconds } = scene();
  const mia = store.addUser('Mia');
  const told: unknown[] = [];
  engine.push = { artifact: (...args: unknown[]) => told.push(args) } as never;
  ensureCeo(engine);
  const lines = () => store.messages(store.norvChat(null, OWNER_ID)?.id ?? '');
  createPush(rules, 'art_1', { label: 'Neu', when: { dataset: 'n', changed: true } }, OWNER_ID);
  const enter = (value: number, by: string) => userWrite(live, 'art_1', 'n', value, { origin: 'page', by });
  // People get no notification for their own entry, so the first one comes from Mia's.
  enter(0, OWNER_ID);
  expect(notices()).toEqual([]);
  enter(1, mia);
  // These writes come 120 and 240 seconds after the notification, so both are held back. Only the
  // first is logged, because the second finds the time of the earlier skip already set.
  for (const value of [2, 3]) {
    passSeconds(120);
    write('n', value);
  }
  expect(notices()).toEqual(['Neu: n hat sich geändert']);
  expect([audits('artifact.push'), audits('artifact.push_skipped')]).toEqual([1, 1]);
  expect(told).toEqual([[OWNER_ID, { artifactId: 'art_1', title: 'Brett', text: notices()[0] }]]);
  expect(lines()).toMatchObject([{ text: '„Brett“ — Neu: n hat sich geändert' }]);
  expect(eventsOf('artifact.push')[0]?.rules).toMatchObject([{ today: 1, firedCount: 1 }]);

  // A new start through disable and enable keeps the limits, so the write of 4 is still blocked.
  // Switching live off below resets them.
  live.disable('art_1');
  live.enable('art_1', SCHEMA);
  write('n', 4);
  expect(notices()).toHaveLength(1);
  live.setLive('art_1', false);
  live.setLive('art_1', true);
  // The writes are 301 seconds apart, so only the daily limit can stop them. After the reset 20 of
  // the 25 get through, which makes 21 with the first notification. Without the reset of the daily
  // count it would be 20. The loop takes about two hours and must stay within one day in Berlin.
  for (let count = 0; count < 25; count++) {
    write('n', `x${count}`);
    passSeconds(301);
  }
  expect(notices()).toHaveLength(21);
  expect(pushStatesFor(rules, 'art_1', mia)).toEqual([]);

  // Only the person whom a rule notifies can change it. If they can no longer see the artifact, they get nothing.
  const when = { dataset: 'n', changed: true };
  expect(() => updatePush(rules, 'art_1', '~push:neu', { when }, mia)).toThrow('gibt es nicht');
  removePush(rules, 'art_1', '~push:neu', OWNER_ID);
  createPush(rules, 'art_1', { when }, mia);
  expect(pushStatesFor(rules, 'art_1', OWNER_ID)).toEqual([]);
  // After a full day neither limit applies, so the silence can only come from Mia not seeing the
  // artifact.
  passSeconds(86_400);
  write('n', 'y');
  expect([notices().length, audits('artifact.push')]).toEqual([21, 21]);
});

test('an order that comes soon after a notification is told once the rule has rested', () => {
  const { rules, live, notices, write, passSeconds, clock } = scene();
  createPush(rules, 'art_1', { label: 'Neu', when: { dataset: 'n', changed: true } }, OWNER_ID);
  const pass = (seconds: number) => {
    passSeconds(seconds);
    live.tick(clock.now);
    return notices().length;
  };
  write('n', 1);
  // An agent often writes several entries in a row.
  passSeconds(10);
  write('n', 2);
  // The skip came 10 seconds after the notification, less than the 30 that count as unseen, so it
  // is never made up for.
  expect([pass(300), pass(300)]).toEqual([1, 1]);
  write('n', 3);
  passSeconds(120);
  write('n', 4);
  // The write of 4 is skipped 120 seconds after the second notification. At 180 seconds the rule
  // still rests, and at 360 it reports the change. That clears the skip, so the last tick adds
  // nothing.
  expect([pass(60), pass(180), pass(600)]).toEqual([2, 3, 3]);
  expect(notices().at(-1)).toBe('Neu: seit der letzten Mitteilung noch einmal eingetreten');
});

test('conditions and red datasets cause a notification only when they begin', () => {
  const { rules, live, notices, woken, edit, passSeconds, pass, clock } = scene();
  const big = 'x'.repeat(20_000);
  edit('n', 'x');
  createPush(
    rules,
    'art_1',
    { label: 'Lang', when: { dataset: 'n', path: 'length', op: '>', value: 9 } },
    OWNER_ID,
  );
  createPush(rules, 'art_1', { label: 'Rot', when: { dataset: 'n', red: true } }, OWNER_ID);
  createRule(rules, 'art_1', { when: { dataset: 'n', red: true }, instruction: 'Kümmere dich' }, OWNER_ID);
  edit('n', big);
  edit('n', `${big}x`);
  expect(notices()).toEqual(['Lang: n.length > 9 ist jetzt erfüllt']);
  // The first step already exceeds twice the interval of `n`. The dataset stays red for the other
  // two, which must not notify again.
  for (let count = 0; count < 3; count++) {
    passSeconds(7300);
    live.tick(clock.now);
  }
  pass(6);
  expect(notices().slice(1)).toEqual(['Rot: n ist überfällig']);
  expect(woken).toMatchObject([{ text: expect.stringContaining('(n ist überfällig)') }]);

  createRule(rules, 'art_1', { label: 'Hook', when: { webhook: true }, instruction: 'Lies' }, OWNER_ID);
  webhookCalled(rules, 'art_1', '<webhook>eins</webhook>');
  // Both calls arrive before the agent is woken, and the wake-up carries only the body of the
  // later one.
  webhookCalled(rules, 'art_1', '<webhook>zwei</webhook>');
  pass(6);
  expect(woken.at(-1)?.text).toMatch(/\(Webhook aufgerufen\)\. .*Lies\n<webhook>zwei<\/webhook>$/);
});

test("a person's changes to a rule also hold for the calls that wait for their agent", () => {
  const { engine, live, rules, ada, chat, busy, woken, pass } = scene();
  const when = { webhook: true };
  const [{ name = '' } = {}] = createRule(rules, 'art_1', { when, instruction: 'Bestätige' }, OWNER_ID);
  const obstacle = vi.spyOn(engine, 'chatObstacle');
  const call = (text: string) => {
    webhookCalled(rules, 'art_1', text);
    pass(6);
  };

  // When the person changes the rule, the first order has not fired yet, and the second one already waits in the queue.
  busy.add(ada);
  call('Nr. 1');
  updateRule(rules, 'art_1', name, { when, instruction: 'Bestätige per Mail' }, OWNER_ID);
  busy.clear();
  obstacle.mockReturnValue('Claude-Limit bis 12:30.');
  call('Nr. 2');
  updateRule(rules, 'art_1', name, { when, instruction: 'Sag ab' }, OWNER_ID);
  obstacle.mockReturnValue(null);
  engine.waiting.offer();
  pass(1);
  // Both calls reach Ada in one text, and each carries the last instruction, although both came in
  // under an earlier one.
  expect(woken.map(({ text }) => text.match(/(?<=dafür: ).*|Nr. \d/g))).toEqual([
    ['Sag ab', 'Nr. 1', 'Sag ab', 'Nr. 2'],
  ]);

  // Pausing must come first, because the second entry deletes the rule that the loop still needs.
  const withdrawals = [
    () => live.setTriggerPaused('art_1', name, true),
    () => removeRule(rules, 'art_1', name),
  ];
  for (const withdraw of withdrawals) {
    live.setTriggerPaused('art_1', name, false);
    obstacle.mockReturnValue('Claude-Limit bis 12:30.');
    call('Nr. 3');
    withdraw();
    obstacle.mockReturnValue(null);
    engine.waiting.offer();
    pass(1);
  }
  expect([woken.length, engine.store.waitingTurns()]).toEqual([1, []]);
  const withdrawn = () =>
    engine.store
      .messages(chat.id)
      .flatMap(({ text }) => text.match(/(?<=^„Brett“: ).* nicht bearbeitet/) ?? []);
  const one = '1 Anstoß wird nicht bearbeitet';
  expect(withdrawn()).toEqual([one, one]);

  // People are not told that the calls wait, because the agent is only busy.
  for (const withdraw of withdrawals) {
    // The new rule gets the name of the deleted one.
    createRule(rules, 'art_1', { when, instruction: 'Bestätige' }, OWNER_ID);
    busy.add(ada);
    call('Nr. 4');
    call('Nr. 5');
    withdraw();
    // People know that a paused rule does nothing for later calls.
    call('Nr. 6');
    busy.clear();
    pass(6);
    // A paused rule still exists and would keep its name. Without this removal the next round's
    // rule would get another one, and `name` would point to the paused rule.
    if (rules.entries('art_1').length > 0) removeRule(rules, 'art_1', name);
  }
  // Counts `Nr. 4` and `Nr. 5`. `Nr. 6` came after the withdrawal and is not reported.
  const two = '2 Anstöße werden nicht bearbeitet';
  expect([woken.length, withdrawn()]).toEqual([1, [one, one, two, two]]);
});
