/**
 * Records due times that passed while the daemon was not running. For an interval schedule, the whole gap becomes one
 * record, and the current slot runs at once. Missed fixed times are also reported to people, in one message per chat.
 */

import type { Routine } from '@norv/shared/records/routine';
import { weekdayTimeText } from '#base/time/berlin-time.ts';
import { type LastOccurrence, nextHeartbeat, plannedBetween } from '#base/time/due-times.ts';
import { attempt } from '#db/attempt.ts';
import { UNKNOWN_ROUTINES_KEY } from '#services/installation/import/routine-runs.ts';
import { tellPeople } from '../announce.ts';
import { setHint } from './announce.ts';
import { anchorKey, GAP_COUNT_MAX, type RoutineSchedule, type TickTimes } from './schedules.ts';
import type { RoutinesEngine } from './types.ts';

const MISSED = 'norvd lief zu der Zeit nicht';
const UNCERTAIN = 'vielleicht aber schon gelaufen, denn das Backup ist älter';
const SHOWN_TIMES = 3;

interface Summary {
  count: number;
  /** Whether earlier times were missed as well, which `count` does not include. */
  hasMore: boolean;
  /** The latest missed times. */
  times: string;
  reason: typeof MISSED | typeof UNCERTAIN;
}

interface MissedTimes extends Summary {
  title: string;
}

/** The missed fixed times that one tick found, by chat id. */
export type MissedReports = Map<string, MissedTimes[]>;

/** Whether the routine may have run at this time, because the data were restored later and don't know it. */
export function mayHaveRun({ store }: Pick<RoutinesEngine, 'store'>, planned: Date): boolean {
  const until = store.readSetting(UNKNOWN_ROUTINES_KEY)?.time;
  return until !== undefined && planned < new Date(until);
}

/** The line for people about fixed times at which `what` should have run, oldest first. */
export function missedText(
  engine: Pick<RoutinesEngine, 'store'>,
  what: string,
  planned: readonly Date[],
): string {
  return textOf(what, summaryOf(engine, planned));
}

function summaryOf(
  engine: Pick<RoutinesEngine, 'store'>,
  planned: readonly Date[],
  hasMore = false,
): Summary {
  const latest = planned.slice(-SHOWN_TIMES).map(weekdayTimeText);
  return {
    count: planned.length,
    hasMore,
    times: (hasMore || planned.length > SHOWN_TIMES ? '… ' : '') + latest.join(', '),
    reason: planned.some((time) => mayHaveRun(engine, time)) ? UNCERTAIN : MISSED,
  };
}

function textOf(what: string, { count, hasMore, times, reason }: Summary): string {
  const slots = count === 1 ? 'einen Termin' : `${count} Termine`;
  return `${what} hat ${hasMore ? 'mehr als ' : ''}${slots} verpasst (${times}) — ${reason}.`;
}

/** Records the slots that were missed since the anchor. Returns the new anchor, from which the schedule continues. */
export function noteMissed(
  engine: RoutinesEngine,
  routine: Routine,
  schedule: RoutineSchedule,
  anchor: LastOccurrence,
  times: TickTimes,
  reports: MissedReports,
): LastOccurrence {
  return schedule.kind === 'interval'
    ? noteGap(engine, routine, schedule, anchor, times)
    : noteTimes(engine, routine, schedule, anchor, times, reports);
}

function noteGap(
  engine: RoutinesEngine,
  routine: Routine,
  schedule: Extract<RoutineSchedule, { kind: 'interval' }>,
  anchor: LastOccurrence,
  times: TickTimes,
): LastOccurrence {
  const { count, first } = times.missedIntervals(routine, schedule, anchor);
  if (!first) return anchor;
  const { store } = engine;
  const { id } = routine;
  const since = first.toISOString();
  const reason = `norvd lief nicht (${countText(count)} seit ${weekdayTimeText(first)})`;
  const next = { slot: anchor.slot, time: new Date(times.now.getTime() - schedule.ms).toISOString() };
  const gap = { slot: `gap:${since}`, plannedAt: since, reason };
  store.transaction(() => {
    store.recordMissedRoutineRuns(id, anchorKey(id), [gap], next, times.now.toISOString());
    store.audit('norv', 'routine.missed', id, { count, first: since });
    setHint(engine, id, `Verpasst: ${reason}`);
  });
  return next;
}

function countText(count: number): string {
  if (count >= GAP_COUNT_MAX) return `über ${GAP_COUNT_MAX} Termine`;
  return count === 1 ? '1 Termin' : `${count} Termine`;
}

function noteTimes(
  engine: RoutinesEngine,
  routine: Routine,
  schedule: RoutineSchedule,
  anchor: LastOccurrence,
  times: TickTimes,
  reports: MissedReports,
): LastOccurrence {
  const missed = times.missedTimes(routine, schedule, anchor);
  const [oldest, newest] = [missed[0], missed.at(-1)];
  if (!oldest || !newest) return anchor;
  const { store } = engine;
  const { id, title, chatId } = routine;
  const next = { slot: newest.slot, time: newest.planned.toISOString() };
  // The list of missed times goes back only some days, and a holiday is longer. Its first time is recorded, too, because
  // an agent makes up for what a monthly task has missed since then.
  const since = new Date(anchor.time);
  const first = new Date(nextHeartbeat(schedule, since, null) ?? oldest.planned);
  const earlier = first < oldest.planned ? plannedBetween(schedule, since, first) : [];
  const summary = summaryOf(
    engine,
    missed.map(({ planned }) => planned),
    earlier.length > 0,
  );
  store.transaction(() => {
    const runs = [...earlier, ...missed].map(({ slot, planned }) => ({
      slot,
      plannedAt: planned.toISOString(),
      reason: summary.reason,
    }));
    store.recordMissedRoutineRuns(id, anchorKey(id), runs, next, times.now.toISOString());
    store.audit('norv', 'routine.missed', id, { slots: missed.map(({ slot }) => slot) });
    setHint(engine, id, `Verpasst: ${summary.times} — ${summary.reason}`);
  });
  reports.set(chatId, [...(reports.get(chatId) ?? []), { title, ...summary }]);
  return next;
}

export function reportMissed(engine: RoutinesEngine, reports: MissedReports): void {
  for (const [chatId, missed] of reports) {
    attempt('Verpasste Termine melden', () => tellPeople(engine, chatId, reportText(missed)));
  }
}

function reportText(missed: readonly MissedTimes[]): string {
  const [first, ...others] = missed;
  if (first && others.length === 0) return textOf(`Routine „${first.title}“`, first);
  const list = missed.map(({ title, times }) => `„${title}“ (${times})`).join(' · ');
  const isUncertain = missed.some(({ reason }) => reason === UNCERTAIN);
  return `Verpasste Termine — ${isUncertain ? UNCERTAIN : MISSED}: ${list}.`;
}
