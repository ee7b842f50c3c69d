/*
 * Drives the minute tick of the heartbeat with fixed times and checks what it wakes, reminds,
 * resumes, hands over and announces. Almost every test begins with a helper that builds an engine
 * with a store and one agent with a chat, and replaces the calls that would start work by
 * recorders. A test then puts rows into the store, ticks at chosen times, and compares the
 * recorded ids, events and audit entries. State between ticks lives mainly in the store, so the
 * order of the ticks within a test matters.
 */
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { putMessage, testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import type { Engine } from '#engine/index.ts';
import { testEngine } from '#engine/testing.ts';
import { pairPhone } from '#services/devices/push/testing.ts';
import { Heartbeat } from './index.ts';

/** Berlin wall time in January 2026: "05 08:30" is Monday, the 5th. */
function at(wallTime: string): Date {
  const [day, time] = wallTime.split(' ');
  // The fixed offset is Berlin's winter time, so this helper is right for January but not for a
  // date in summer.
  return new Date(`2026-01-${day}T${time}:00+01:00`);
}

/**
 * A heartbeat with an engine that records wake-ups and commitments. By default nothing prevents an agent from running.
 */
function start(stand: Partial<Engine> = {}) {
  const woken: string[] = [];
  const fulfilled: string[] = [];
  const { engine, eventsOf } = testEngine({
    with: {
      // The stubs only record and change nothing in the store. A commitment that was handed over
      // therefore stays open and is found again by the next tick.
      wake: (agentId, reason) => void woken.push(`${reason.kind} ${agentId}`),
      fulfillCommitment: (id) => void fulfilled.push(id),
      runObstacle: () => null,
      agentBusy: () => false,
      norvRemaining: () => 5,
      ...stand,
    },
  });
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  // The heartbeat keeps a reference to this engine and reads its fields at each tick, so a test
  // can still replace them after this line.
  const heartbeat = new Heartbeat(engine);
  return {
    ...{ engine, store, heartbeat, eventsOf, woken, fulfilled, agentId: agent.id, chatId: chat.id },
    // Writes the column directly. The tick loads the agents from the store each time, so the new
    // text counts from the next tick on.
    setSchedule: (text: string | null) =>
      store.db.prepare('UPDATE agents SET heartbeat = ? WHERE id = ?').run(text, agent.id),
    /** Ticks at each of these times. Returns how often the agent was woken at each. */
    wakeUps: (...times: string[]) =>
      times.map((time) => {
        // `woken` grows over the whole test, so the difference gives the wake-ups of this one
        // tick.
        const before = woken.length;
        heartbeat.tick(at(time));
        return woken.length - before;
      }),
    // Loads the agent again, because `setSchedule` changes only the row and not an object that was
    // read earlier.
    info: (time: string) => {
      const current = store.agent(agent.id);
      return current && heartbeat.info(current, at(time));
    },
    // The pattern also matches the suspended and resumed entries. Sorting by `rowid` keeps the
    // order of writing even when entries have the same time.
    audit: () =>
      store.db
        .prepare("SELECT action, object, time, data FROM audit WHERE action LIKE 'heartbeat%' ORDER BY rowid")
        .all(),
  };
}

test('the first check-in happens at the next scheduled time, and earlier times are not caught up', () => {
  const { setSchedule, wakeUps, woken, agentId, audit } = start();
  setSchedule('täglich 08:00');
  // The first tick, at 08:30, only stores a starting point, so the slot of 08:00 that day is not
  // made up for. The next slot is due on the 6th at 08:00, and a minute later it is already taken.
  expect(wakeUps('05 08:30', '05 08:31', '05 23:00', '06 07:59', '06 08:00', '06 08:01')).toEqual([
    0, 0, 0, 0, 1, 0,
  ]);
  expect(woken).toEqual([`heartbeat ${agentId}`]);
  expect(audit()).toEqual([
    {
      action: 'heartbeat',
      object: agentId,
      time: at('06 08:00').toISOString(),
      data: '{"slot":"2026-01-06 08:00"}',
    },
  ]);
});

test('an interval schedule counts from the first tick and skips the night', () => {
  const { setSchedule, wakeUps } = start();
  setSchedule('alle 4h');
  // Counted from 15:00, four hours are not yet over at 18:59 but are at 19:00. The next time would
  // be 23:00, which falls in the night, so the agent is woken at 07:00 instead.
  expect(wakeUps('05 15:00', '05 18:59', '05 19:00', '05 23:00', '06 06:59', '06 07:00')).toEqual([
    0, 0, 1, 0, 0, 1,
  ]);
});

test('a changed schedule continues from the last time that was used', () => {
  const { setSchedule, wakeUps, info } = start();
  setSchedule('alle 4h');
  // This first tick wakes nobody but stores 07:00 as the last time.
  wakeUps('05 07:00');
  setSchedule('täglich 08:00');
  // The slot of 08:00 lies after the stored 07:00, so it is due at 08:31 although the schedule is
  // new. Without the stored time, this would count as a first tick and wake nobody.
  expect(wakeUps('05 08:31', '05 08:32')).toEqual([1, 0]);
  setSchedule('aus');
  expect(wakeUps('06 08:00')).toEqual([0]);
  expect(info('06 08:00')).toMatchObject({ schedule: 'aus', next: null });
});

test.each<[string, Partial<Engine>]>([
  ['Konfiguration', { runObstacle: () => 'Kein Harness', agentBusy: () => true }],
  ['arbeitet gerade', { agentBusy: () => true, norvRemaining: () => 0 }],
  ['Kostengrenze erreicht (Einstellungen › Kosten)', { norvRemaining: () => 0 }],
])('an agent that cannot run skips this check-in, which is logged once: %s', (reason, stand) => {
  // In the first two rows several obstacles apply at once, so the expected reason also fixes the
  // order of the checks: configuration, then busy, then the cost limit.
  const { engine, setSchedule, wakeUps, audit, agentId } = start(stand);
  setSchedule('täglich 08:00');
  expect(wakeUps('05 07:00', '05 08:00', '05 08:01', '05 09:00')).toEqual([0, 0, 0, 0]);
  // There is one entry and not three, because the slot is stored before the obstacles are checked.
  // At 08:01 and 09:00 it is already taken.
  expect(audit()).toEqual([
    {
      action: 'heartbeat.suspended',
      object: agentId,
      time: at('05 08:00').toISOString(),
      data: JSON.stringify({ reason }),
    },
  ]);
  // The obstacles are gone, but the skipped check-in is not made up for at 09:01. The agent is
  // woken at the next slot, and a remaining budget of 1 is enough because only zero or less blocks
  // it.
  Object.assign(engine, { runObstacle: () => null, agentBusy: () => false, norvRemaining: () => 1 });
  expect(wakeUps('05 09:01', '06 08:00')).toEqual([0, 1]);
});

test('two reports without a reply suspend the check-ins until somebody writes', () => {
  const { store, agentId, setSchedule, wakeUps, info } = start();
  setSchedule('täglich 08:00');
  wakeUps('05 07:00');
  // Two is the limit itself, and reaching it already pauses the check-ins.
  store.writeSetting(`unanswered:${agentId}`, '2');
  // `last` is the time of the first tick, although it woke nobody. `next` is still given while the
  // check-ins are paused.
  expect(info('05 07:30')).toEqual({
    schedule: 'täglich 08:00',
    last: at('05 07:00').toISOString(),
    next: at('05 08:00').toISOString(),
    paused: true,
  });
  expect(wakeUps('05 08:00')).toEqual([0]);
  store.writeSetting(`unanswered:${agentId}`, '0');
  expect(info('05 08:30')?.paused).toBe(false);
  // The slot of 08:00 was used up during the pause, so the reply brings no check-in at 08:30, only
  // the one on the next day.
  expect(wakeUps('05 08:30', '06 08:00')).toEqual([0, 1]);
});

test('a waiting card gets only one reminder, even after a restart, which rings and stands in no list beside the card', () => {
  const { engine, store, heartbeat, chatId, agentId, eventsOf } = start();
  const rang: string[] = [];
  engine.push = { notice: ({ text }: Message) => rang.push(text) } as never;
  const taskId = testTask(store, agentId, chatId, { status: 'waiting' });
  const card = (values: object, created: string) =>
    putMessage(store, chatId, {
      author: 'agent',
      agentId,
      created: at(created).toISOString(),
      card: { taskId, status: 'open', ...values },
    });
  // At 12:00 the cutoff is 09:00, three hours earlier. This card from 08:59 is just old enough,
  // and the one from 09:01 below is not.
  const question = card({ type: 'question', question: 'Rot oder blau?' }, '05 08:59');
  store.db.prepare('UPDATE messages SET task_id = ? WHERE id = ?').run(taskId, question);
  card({ type: 'approval', title: 'Mail an Tom senden', taskId: null }, '05 07:20');
  card({ type: 'takeover', agentId, reason: 'Anmelden' }, '02 06:00');
  card({ type: 'question', question: 'Noch frisch?' }, '05 09:01');
  card({ type: 'question', question: 'Beantwortet?', status: 'answered' }, '05 06:00');
  card({ type: 'setting', title: 'Vorschlag' }, '05 06:00');

  for (let minute = 0; minute < 20; minute++) heartbeat.tick(new Date(at('05 12:00').getTime() + minute));
  // A new heartbeat shares nothing with the old one but the engine and its store, so only the
  // stored reminder key can prevent a second reminder.
  new Heartbeat(engine).tick(at('05 12:00'));

  const reminders = eventsOf('message.new').map(({ message }) => message);
  // Waiting times are rounded to hours: 3:01 gives 3 and 4:40 gives 5. The takeover has waited 78
  // hours, which is over the limit of 48, so it is shown as 3 days.
  expect(reminders.map(({ text }) => text)).toEqual([
    'Erinnerung: Rückfrage „Rot oder blau?“ wartet seit 3 Std. auf dich.',
    'Erinnerung: Freigabe „Mail an Tom senden“ wartet seit 5 Std. auf dich.',
    'Erinnerung: Übernahme: Anmelden wartet seit 3 Tagen auf dich.',
  ]);
  expect(reminders[0]).toMatchObject({ chatId, taskId, author: 'system' });
  expect(eventsOf('chat.updated')).toHaveLength(3);
  expect(rang).toEqual(reminders.map(({ text }) => text));
  expect(store.chat(chatId)?.notices).toBeUndefined();
});

test('a reminder waits for the end of the quiet hours, in which it would ring on no phone', () => {
  const { engine, store, heartbeat, chatId, agentId, eventsOf } = start();
  pairPhone(engine);
  const card = { type: 'approval', title: 'Angebot senden', taskId: null, status: 'open' };
  putMessage(store, chatId, { author: 'agent', agentId, created: at('05 22:30').toISOString(), card });
  // The card is three hours old at 01:30, so from the first tick on only the quiet hours hold the
  // reminder back. The counts are running totals, so the last 1 means that 07:01 added none.
  const reminders = ['06 01:31', '06 06:59', '06 07:00', '06 07:01'].map((time) => {
    heartbeat.tick(at(time));
    return eventsOf('message.new').length;
  });
  expect(reminders).toEqual([0, 0, 1, 1]);
});

test('in a round with several people, a reminder names the person who has to act and goes only to them', () => {
  const { store, heartbeat, agentId, eventsOf } = start();
  const mia = store.addUser('Mia');
  const card = { type: 'approval', title: 'Notiz', status: 'open' };
  // The second round has no people besides the owner, so `people[0]` is undefined there and the
  // reminder addresses the owner as "dich".
  for (const people of [[mia, store.addUser('Tom')], []]) {
    const chatId = testRound(store, OWNER_ID, people, [agentId]);
    const taskId = testTask(store, agentId, chatId, { status: 'waiting', requestedBy: people[0] });
    // 08:10 is 3:50 before the tick and rounds up to 4 hours, so both reminders give the same
    // duration.
    const created = at(people.length > 0 ? '05 08:10' : '05 08:00').toISOString();
    putMessage(store, chatId, { author: 'agent', agentId, created, card: { ...card, taskId } });
  }
  heartbeat.tick(at('05 12:00'));
  const reminders = eventsOf('message.new').map(({ message }) => [message.text, store.addressees(message)]);
  expect(reminders).toEqual([
    ['Erinnerung: Freigabe „Notiz“ wartet seit 4 Std. auf Mia.', [mia]],
    ['Erinnerung: Freigabe „Notiz“ wartet seit 4 Std. auf dich.', [OWNER_ID]],
  ]);
});

test('only a running task without a run and without recent changes is resumed', () => {
  const started: string[] = [];
  const busy = new Set<string>();
  const { engine, store, heartbeat, chatId, agentId, audit } = start();
  engine.tasks.busy = (id) => busy.has(id);
  engine.tasks.start = (id) => started.push(id);
  const task = (secondsAgo: number, status?: string) => {
    const id = testTask(store, agentId, chatId, { status });
    const updated = new Date(at('05 12:00').getTime() - secondsAgo * 1000).toISOString();
    // Sets the time of the last change directly, because the age of a task decides whether it
    // counts as stuck.
    store.db.prepare('UPDATE tasks SET updated = ? WHERE id = ?').run(updated, id);
    return id;
  };
  // Exactly two minutes is already long enough, because only a shorter time is skipped. The other
  // three tasks each miss one condition: too recent, not running, or busy.
  const hanging = task(120);
  task(90);
  task(600, 'waiting');
  busy.add(task(600));

  heartbeat.tick(at('05 12:00'));
  expect(started).toEqual([hanging]);
  expect(audit()).toEqual([
    { action: 'heartbeat.resumed', object: hanging, time: at('05 12:00').toISOString(), data: null },
  ]);
});

test('a commitment is handed over when its time has come or its task has ended', () => {
  const { engine, store, heartbeat, chatId, agentId, fulfilled } = start();
  const promise = (on: { due: Date } | { taskId: string }) =>
    store.createCommitment({
      ...{ workspaceId: engine.workspaceId, agentId, chatId, text: 'Ich melde mich.' },
      ...('due' in on ? { trigger: 'time', due: on.due.toISOString() } : { trigger: 'task', ...on }),
    }).id;
  const task = (status: string) => testTask(store, agentId, chatId, { status });
  // A commitment is due at its exact time, while the one a minute later has to wait.
  const due = promise({ due: at('05 12:00') });
  promise({ due: at('05 12:01') });
  const ended = ['done', 'blocked', 'cancelled'].map((status) => promise({ taskId: task(status) }));
  promise({ taskId: task('running') });
  // Its time has passed, but a cancelled commitment must not be handed over.
  store.updateCommitment(promise({ due: at('05 11:00') }), { status: 'cancelled' });

  heartbeat.tick(at('05 12:00'));
  // Commitments with a time come first, because the tick handles them before those of ended tasks.
  expect(fulfilled).toEqual([due, ...ended]);
});

test('an agent is not woken for the result of a task whose files are still being written back', () => {
  const { engine, store, heartbeat, chatId, agentId, fulfilled } = start();
  const taskId = testTask(store, agentId, chatId, { status: 'done' });
  const promise = { workspaceId: engine.workspaceId, agentId, chatId, text: 'Ich melde mich.', taskId };
  const { id } = store.createCommitment({ ...promise, trigger: 'task' });
  engine.tasks.busy = (busy) => busy === taskId;
  heartbeat.tick(at('05 12:00'));
  expect(fulfilled).toEqual([]);
  engine.tasks.busy = () => false;
  // The commitment was only skipped while the task was busy, so the next tick finds it again.
  heartbeat.tick(at('05 12:01'));
  expect(fulfilled).toEqual([id]);
});

test('a failing step is logged by name and does not stop the other steps', () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => errors.mockRestore());
  const failure = new Error('kaputt');
  const live: Date[] = [];
  const { heartbeat, store, engine, chatId, agentId, fulfilled } = start();
  engine.routines.tick = () => {
    heartbeat.tick(at('05 12:00')); // A tick inside a running tick does nothing.
    throw failure;
  };
  engine.live.tick = (now) => void live.push(now);
  store.createCommitment({
    ...{ workspaceId: engine.workspaceId, agentId, chatId, text: 'Ich melde mich.' },
    ...{ trigger: 'time', due: at('05 12:00').toISOString() },
  });

  heartbeat.tick(at('05 12:00'));
  heartbeat.tick(at('05 12:01'));
  // One error for each outer tick shows that the failure did not leave the heartbeat marked as
  // active, which would have blocked the second tick.
  expect(errors.mock.calls).toEqual(Array(2).fill(['[norvd] Herzschlag: Routinen', failure]));
  expect(live).toEqual([at('05 12:00'), at('05 12:01')]);
  // One for each outer tick, as the stub leaves the commitment open. The nested ticks add none.
  expect(fulfilled).toHaveLength(2);
});

test('the heartbeat ticks at its interval until it is stopped', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ticks: (number | undefined)[] = [];
  const { heartbeat, engine } = start();
  engine.routines.tick = (_, tickMs) => void ticks.push(tickMs);
  heartbeat.start();
  // Starting again replaces the first timer. If that one kept running, it would add a third tick
  // after 60 seconds.
  heartbeat.start(30_000);
  vi.advanceTimersByTime(60_000);
  heartbeat.stop();
  vi.advanceTimersByTime(60_000);
  expect(ticks).toEqual([30_000, 30_000]);
});

test('open pages learn of the costs of a new month, which begins at midnight in Berlin', () => {
  const { store, heartbeat, eventsOf } = start();
  testProject(store, 'prj_umzug');
  const sent = (time: string) => {
    heartbeat.tick(new Date(time));
    return [eventsOf('costs.updated').length, eventsOf('project.updated').length];
  };
  // The engine was created in September.
  expect(sent('2026-09-30T21:59:00Z')).toEqual([0, 0]);
  // Berlin is two hours ahead of UTC on this date, so 22:00 UTC is midnight and October begins.
  // The single project gets one event of its own.
  expect(sent('2026-09-30T22:00:00Z')).toEqual([1, 1]);
  // The tick before moved the remembered month to October, so nothing is announced again.
  expect(sent('2026-09-30T22:01:00Z')).toEqual([1, 1]);
});
