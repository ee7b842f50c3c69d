/*
 * Completes a stored routine with values that depend on the moment: hint, readable schedule, next
 * run and last result. Webhook routines branch off early, because they have waiting calls in place
 * of a due time. Nothing is written back, so the stored hint survives behind a computed one.
 */
import type { Routine, RoutineRun } from '@norv/shared/records/routine';
import { nextHeartbeat } from '#base/time/due-times.ts';
import type { RoutineRunRow } from '#db/store/routines.ts';
import { EXTERNAL_BUDGET_HELD } from '../budget/texts.ts';
import { restingHint } from './reasons.ts';
import { isRetired } from './retired.ts';
import { readAnchor, readableSchedule, routineSchedule } from './schedules.ts';
import { budgetKey, type RoutinesEngine } from './types.ts';
import { WEBHOOK_SCHEDULE_TEXT } from './values.ts';

const RETIRED_HINT = 'Ersetzt, bearbeitet nur noch die wartenden Aufrufe';

/** Adds the computed fields to a routine. */
export function routineWithInfo(
  engine: Pick<RoutinesEngine, 'store' | 'now' | 'externalBudget'>,
  routine: Routine,
  now = engine.now(),
): Routine {
  const { store } = engine;
  const { id, status, alsoAtNight } = routine;
  const resting = status === 'active' ? restingHint({ store }, routine) : null;
  if (routine.trigger === 'webhook') {
    const { count: waiting, reason } = store.waitingRoutineCalls(id);
    // The reason noted on the waiting calls comes first. A run that is still queued for a budget
    // share may have none, so the budget is asked as well.
    const wait = reason ?? (engine.externalBudget.isWaiting(budgetKey(id)) ? EXTERNAL_BUDGET_HELD : null);
    const hints = [
      ...(status !== 'ended' && isRetired({ store }, id) ? [RETIRED_HINT] : []),
      ...(wait === null ? [] : [`Ereignisse warten: ${wait}`]),
    ];
    // A resting routine hides the other hints. Without any of them the joined text is empty, and
    // `||` falls back to the stored hint.
    const hint = resting ?? (hints.join('. ') || routine.hint);
    return { ...routine, hint, scheduleText: WEBHOOK_SCHEDULE_TEXT, nextRun: null, waiting };
  }
  const hint = resting ?? routine.hint;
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
  // The two fields are taken out above, so later columns of the row would pass through unless they
  // are removed there too.
  return run;
}
