/*
 * These tests run the store's routine methods against a fresh test store with one agent, one chat
 * and one routine, which are set up again before each test. They cover partial updates, webhook
 * secrets, webhook calls and schedule slots. The clock stands still unless a test advances it, so
 * rows often share a timestamp and their insertion order decides how they are sorted. The slot
 * tests compare the stored runs with the setting that records how far the schedule has advanced,
 * since both are written in one transaction.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Store } from './index.ts';
import type { NewRoutine } from './routines.ts';
import { testAgent, testStore } from './testing.ts';

let store: Store;
let values: NewRoutine;
let routine: string;

beforeEach(() => {
  // Only Date is replaced, so real timers keep working, while creation times become exact values
  // that the tests can compare.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
  store = testStore();
  const { agent, chat } = testAgent(store);
  values = {
    workspaceId: agent.workspaceId,
    agentId: agent.id,
    chatId: chat.id,
    title: 'Morgens',
    kind: 'agent',
    text: 'Lies die Post',
    schedule: 'täglich um 8',
    alsoAtNight: true,
    messageId: null,
  };
  routine = store.createRoutine(values).id;
});

afterEach(() => vi.useRealTimers());

/** The time `minute` minutes after midnight. */
const at = (minute: number) => new Date(Date.UTC(2026, 2, 16, 0, minute)).toISOString();

test('updating a routine changes only the given fields', () => {
  // The workspace is needed to create a routine but is not part of the record that is read back.
  const { workspaceId: _, ...record } = values;
  const created = {
    ...record,
    id: routine,
    trigger: 'time',
    requestedBy: OWNER_ID,
    budgetEur: 0,
    maxPerDay: null,
    status: 'active',
    created: '2026-03-15T12:00:00.000Z',
    lastRun: null,
    runCount: 0,
    hint: null,
    waitsFor: null,
  };
  expect(store.routine(routine)).toEqual(created);

  store.updateRoutine(routine, { maxPerDay: 5, hint: 'Zweimal gescheitert', runCount: 2, lastRun: at(0) });
  // Null clears the limit of 5, whereas undefined leaves the title as it was. The hint, run count
  // and last run from the first patch must survive the second.
  const changed = store.updateRoutine(routine, { maxPerDay: null, alsoAtNight: false, title: undefined });
  expect(changed).toEqual({
    ...created,
    alsoAtNight: false,
    hint: 'Zweimal gescheitert',
    runCount: 2,
    lastRun: at(0),
  });

  const other = store.createRoutine({ ...values, trigger: 'webhook', schedule: '' }).id;
  store.updateRoutine(other, { status: 'paused' });
  expect(store.routines({ status: 'paused', agentId: values.agentId }).map(({ id }) => id)).toEqual([other]);
  // Both routines have the same creation time, so the row id puts the older one first.
  expect(store.routines().map(({ id }) => id)).toEqual([routine, other]);
});

test('the record of a routine contains no webhook secrets', () => {
  expect(store.routineWebhook(routine)).toEqual({ hash: null, token: null });
  store.setRoutineWebhook(routine, 'hash', 'sealed');
  expect(store.routineWebhook(routine)).toEqual({ hash: 'hash', token: 'sealed' });
  expect(JSON.stringify(store.routine(routine))).not.toMatch(/hash|sealed/);
});

describe('calls of the webhook', () => {
  const receive = (body: string) =>
    store.addRoutineEvent({ routineId: routine, method: 'POST', headers: { 'x-a': 'b' }, body, size: 9 }).id;
  // A waiting turn points to its call through `text`, which holds the event id, and to the routine
  // through `ref`. The status of a call is derived from this link.
  const wait = (events: readonly string[]) =>
    events.map((text) => {
      const entry = { cause: 'webhook', ref: routine, agentId: null, chatId: values.chatId, text } as const;
      return store.addWaitingTurn({ ...entry, created: at(0) }).nr;
    });

  test('are shown newest first, and as new until the agent begins to work on them', () => {
    const events = ['a', 'b', 'c', 'd'].map(receive);
    expect(store.routineEvent(events[0] ?? '')).toMatchObject({ headers: { 'x-a': 'b' }, contentType: null });
    // Call a gets no waiting turn, b gets one that is begun, and c and d get turns that stay open.
    // Hence a and b read as processed, c and d as new.
    const [begun = 0, waiting = 0] = wait(events.slice(1));
    store.updateWaitingTurn(begun, { begun: at(0) });
    store.updateWaitingTurn(waiting, { reason: 'Kein Kontingent' });
    expect(store.routineEvents(routine).map(({ body, status }) => `${body} ${status}`)).toEqual([
      ...['d new', 'c new', 'b processed', 'a processed'],
    ]);
    expect(store.waitingRoutineCalls(routine)).toEqual({ count: 2, reason: 'Kein Kontingent' });

    // Without this step the four earlier calls would have the same time as `since` and be counted
    // too, because the comparison includes equality.
    vi.advanceTimersByTime(1000);
    const since = new Date().toISOString();
    receive('e');
    expect(store.countRoutineEvents(routine, since)).toBe(1);
  });

  test('are deleted when they are old, unless they still wait', () => {
    // Of calls 0 to 59, the newest 50 are 10 to 59. Calls 0 to 4 stay because they have waiting
    // turns, so only 5 to 9 are deleted.
    const events = Array.from({ length: 60 }, (_, i) => receive(String(i)));
    wait(events.slice(0, 5));
    store.cleanUpRoutineEvents(routine);
    const left = store.routineEvents(routine, 99).map(({ body }) => Number(body));
    expect(left.reverse()).toEqual([0, 1, 2, 3, 4, ...Array.from({ length: 50 }, (_, i) => i + 10)]);
  });
});

describe('slots', () => {
  const KEY = 'routine:x';
  const claim = (slot: string, minute: number, status: 'pending' | 'skipped' = 'pending') =>
    store.claimRoutineSlot(routine, KEY, { slot, plannedAt: at(minute), status });

  test('are claimed only once', () => {
    const first = claim('08:00', 1);
    store.updateRoutineRun(first.id, { status: 'running', startedAt: at(2), attempts: 1, runId: 'run_1' });
    // The second claim meets the stored slot and returns that row with its progress, ignoring the
    // new status. The setting is still rewritten, so its time moves to minute 3.
    expect(claim('08:00', 3, 'skipped')).toEqual({
      ...first,
      status: 'running',
      startedAt: at(2),
      attempts: 1,
      runId: 'run_1',
    });
    expect(store.readSetting(KEY)).toEqual({ value: '08:00', time: at(3) });
    expect(store.routineRuns(routine)).toHaveLength(1);
  });

  test('the schedule does not advance when a slot cannot be stored', () => {
    claim('08:00', 1);
    // The setting is written before the run is inserted, so the failed foreign key must roll back
    // an advance that has already been made.
    const nobody = () =>
      store.claimRoutineSlot('rou_x', KEY, { slot: '09:00', plannedAt: at(2), status: 'pending' });
    expect(nobody).toThrow('FOREIGN KEY');
    // The first entry is valid and gets inserted before the second fails on its missing time. The
    // rollback has to remove 09:00 as well.
    const missed = [
      { slot: '09:00', plannedAt: at(2), reason: 'Aus' },
      { slot: '10:00', plannedAt: null as unknown as string, reason: 'Aus' },
    ];
    const anchor = { slot: '10:00', time: at(3) };
    expect(() => store.recordMissedRoutineRuns(routine, KEY, missed, anchor, at(4))).toThrow('NOT NULL');
    expect(store.readSetting(KEY)).toEqual({ value: '08:00', time: at(1) });
    expect(store.routineRuns(routine).map(({ slot }) => slot)).toEqual(['08:00']);
  });

  test('missed ones are stored together with the advanced schedule', () => {
    claim('08:00', 1);
    // 08:00 is already claimed and must stay pending; only 09:00 is added as missed.
    const missed = ['08:00', '09:00'].map((slot, i) => ({ slot, plannedAt: at(i + 1), reason: 'Aus' }));
    store.recordMissedRoutineRuns(routine, KEY, missed, { slot: null, time: at(5) }, at(4));
    expect(store.readSetting(KEY)).toEqual({ value: null, time: at(5) });
    expect(store.routineRuns(routine)).toMatchObject([
      { slot: '09:00', status: 'missed', reason: 'Aus', endedAt: at(4), incidental: true },
      { slot: '08:00', status: 'pending', reason: null, endedAt: null, incidental: false },
    ]);
  });

  test('old ones are deleted, unless they still wait or run', () => {
    for (let i = 0; i < 8; i++) {
      const { id } = claim(String(i), i);
      // Slots 1 and 6 stay pending, the other six are closed.
      if (i !== 1 && i !== 6) store.updateRoutineRun(id, { status: 'ok', costEur: 0.5, incidental: true });
    }
    store.cleanUpRoutineRuns(routine, 3);
    const slots = (options?: Parameters<Store['routineRuns']>[1]) =>
      store.routineRuns(routine, options).map(({ slot }) => slot);
    // The newest three are 7, 6 and 5, and the pending 6 counts towards them. Slot 1 is older but
    // still open, so 0, 2, 3 and 4 are deleted.
    expect(slots()).toEqual(['7', '6', '5', '1']);
    expect(slots({ closed: true, limit: 1 })).toEqual(['7']);

    // With two open slots, the one planned last is returned; once it is deleted, the older one
    // follows.
    const open = store.openRoutineRun(routine);
    expect(open?.slot).toBe('6');
    store.deleteRoutineRun(open?.id ?? '');
    expect(store.openRoutineRun(routine)?.slot).toBe('1');
  });
});
