/**
 * The schedules of routines. Berlin times are slow to compute, and a tick needs them for every routine, so schedules are
 * parsed once per text, and each tick computes due and missed times once per schedule and anchor.
 */

import type { Routine } from '@norv/shared/records/routine';
import {
  type DueRun,
  dueRun,
  type LastOccurrence,
  missedIntervals,
  plannedBetween,
} from '#base/time/due-times.ts';
import { ScheduleCache } from '#base/time/schedule-cache.ts';
import { MIN_INTERVAL_ROUTINE, type Schedule, scheduleText } from '#base/time/schedule-language.ts';
import type { Store } from '#db/store/index.ts';

const SCHEDULE_MAX_CHARS = 300;
const WEEK_MS = 7 * 24 * 60 * 60_000;

/** The highest number of missed intervals that is counted. Beyond it, the text says "über 1000". */
export const GAP_COUNT_MAX = 1000;

export type RoutineSchedule = Exclude<Schedule, { kind: 'off' }>;

const schedules = new ScheduleCache({ minMs: MIN_INTERVAL_ROUTINE });

/** Parses a schedule. Returns null if the text is invalid or describes a schedule that never runs. */
export function routineSchedule(raw: string): RoutineSchedule | null {
  if (raw.length > SCHEDULE_MAX_CHARS) return null;
  const schedule = schedules.parse(raw);
  return schedule?.kind === 'off' ? null : schedule;
}

/** The schedule in its normal form, or as it was entered if it can't be parsed. */
export function readableSchedule({ schedule }: Pick<Routine, 'schedule'>): string {
  const known = routineSchedule(schedule);
  return known ? scheduleText(known) : schedule;
}

/** The fixed times of a schedule in the next seven days. */
export function timesOfWeek({ schedule }: Pick<Routine, 'schedule'>, now: Date): Date[] {
  const parsed = routineSchedule(schedule);
  const week = new Date(now.getTime() + WEEK_MS);
  return parsed ? plannedBetween(parsed, now, week).map(({ planned }) => planned) : [];
}

/** The key-value entry with a routine's anchor. */
export function anchorKey(routineId: string): string {
  return `routine:${routineId}`;
}

/** Returns the routine's anchor: the last slot that was served, or the time from which the schedule counts. */
export function readAnchor(store: Store, routineId: string): LastOccurrence | null {
  const entry = store.readSetting(anchorKey(routineId));
  return entry && { slot: entry.value, time: entry.time };
}

/**
 * Starts counting the schedule from now. Earlier due times are not caught up, and a fixed time of the last two hours
 * counts as served.
 */
export function countFromNow(store: Store, { id, schedule, alsoAtNight }: Routine, now: Date): void {
  const parsed = routineSchedule(schedule);
  const current = parsed && dueRun(parsed, now, null, { quietHours: !alsoAtNight });
  store.writeSetting(anchorKey(id), current?.slot ?? null, now.toISOString());
}

/** The due and missed times of one tick, cached so that routines with the same schedule and anchor share them. */
export class TickTimes {
  readonly now: Date;
  readonly #tickMs: number;
  readonly #known = new Map<string, unknown>();

  constructor(now: Date, tickMs: number) {
    this.now = now;
    this.#tickMs = tickMs;
  }

  due(routine: Routine, schedule: Schedule, anchor: LastOccurrence | null): DueRun | null {
    return this.#once('due', routine, anchor, () =>
      dueRun(schedule, this.now, anchor, { quietHours: !routine.alsoAtNight }),
    );
  }

  missedIntervals(
    routine: Routine,
    schedule: Schedule,
    anchor: LastOccurrence,
  ): { count: number; first: Date | null } {
    return this.#once('gap', routine, anchor, () =>
      missedIntervals(schedule, anchor.time, this.now, {
        quietHours: !routine.alsoAtNight,
        max: GAP_COUNT_MAX,
        tickMs: this.#tickMs,
      }),
    );
  }

  /** Returns the fixed times since the anchor, except the one that is due now. */
  missedTimes(routine: Routine, schedule: Schedule, anchor: LastOccurrence): readonly DueRun[] {
    return this.#once('times', routine, anchor, () => {
      const due = this.due(routine, schedule, anchor);
      return plannedBetween(schedule, new Date(anchor.time), this.now).filter(
        ({ slot }) => slot !== due?.slot && slot !== anchor.slot,
      );
    });
  }

  #once<T>(what: string, routine: Routine, anchor: LastOccurrence | null, compute: () => T): T {
    const key = `${what}|${routine.alsoAtNight}|${anchor?.time}|${anchor?.slot}|${routine.schedule}`;
    if (this.#known.has(key)) return this.#known.get(key) as T;
    const value = compute();
    this.#known.set(key, value);
    return value;
  }
}
