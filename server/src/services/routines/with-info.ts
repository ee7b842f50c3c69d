import type { Routine, RoutineRun } from '@norv/shared/records/routine';
import { nextHeartbeat } from '#base/time/due-times.ts';
import type { RoutineRunRow } from '#db/store/routines.ts';
import { restingHint } from './reasons.ts';
import { isRetired } from './retired.ts';
import { readAnchor, readableSchedule, routineSchedule } from './schedules.ts';
import type { RoutinesEngine } from './types.ts';
import { WEBHOOK_SCHEDULE_TEXT } from './values.ts';

const RETIRED_HINT = 'Ersetzt, bearbeitet nur noch die wartenden Aufrufe';

/** Adds the computed fields to a routine. */
export function routineWithInfo(
  engine: Pick<RoutinesEngine, 'store' | 'now'>,
  routine: Routine,
  now = engine.now(),
): Routine {
  const { store } = engine;
  const { id, status, alsoAtNight } = routine;
  const resting = status === 'active' ? restingHint({ store }, routine) : null;
  const hint = resting ?? routine.hint;
  if (routine.trigger === 'webhook') {
    const waiting = store.countRoutineEvents(id, { status: 'new' });
    const retired = status !== 'ended' && isRetired({ store }, id) ? RETIRED_HINT : null;
    return { ...routine, hint: hint ?? retired, scheduleText: WEBHOOK_SCHEDULE_TEXT, nextRun: null, waiting };
  }
  const schedule = routineSchedule(routine.schedule);
  const [last] = store.routineRuns(id, { limit: 1 });
  return {
    ...routine,
    hint,
    scheduleText: readableSchedule(routine),
    nextRun:
      schedule && status === 'active' && !resting
        ? nextHeartbeat(schedule, now, readAnchor(store, id)?.time ?? null, { quietHours: !alsoAtNight })
        : null,
    quietHours: schedule?.kind === 'interval' && !alsoAtNight,
    lastResult: last ? publicRun(last) : null,
  };
}

/** Removes the fields that clients do not get from a slot. */
export function publicRun({
  attempts: _attempts,
  incidental: _incidental,
  ...run
}: RoutineRunRow): RoutineRun {
  return run;
}
