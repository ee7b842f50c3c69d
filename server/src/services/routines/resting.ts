/**
 * Routines rest while the project of their chat is archived. That follows from the project and is not stored, so they go on
 * once the project is back, and what a person had paused stays paused.
 */

import type { Routine } from '@norv/shared/records/routine';
import { emitRoutine } from './announce.ts';
import type { Routines } from './index.ts';
import { restingHint } from './reasons.ts';
import { countFromNow } from './schedules.ts';
import { dropWaiting } from './slots.ts';

/** Whether the routine rests at this tick. Its due times count as used then, or its return would report them as missed. */
export function restAtTick({ engine, resting }: Routines, routine: Routine, now: Date): boolean {
  const { id } = routine;
  const isResting = restingHint(engine, routine) !== null;
  if (isResting !== resting.has(id)) {
    if (isResting) resting.add(id);
    else resting.delete(id);
    emitRoutine(engine, id);
  }
  if (isResting && routine.trigger === 'time') {
    dropWaiting(engine, routine, 'Projekt archiviert', now);
    countFromNow(engine.store, routine, now);
  }
  return isResting;
}
