/** Changing and ending a routine. */

import type { Routine } from '@norv/shared/records/routine';
import { isUserId } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';
import type { RoutinePatch } from '#db/store/routines.ts';
import { agentLabel, byPerson } from '#services/people/profile.ts';
import { emitMessage, tellPeople } from '../announce.ts';
import { emitRoutine, tellSilentTimes } from './announce.ts';
import type { Routines } from './index.ts';
import { countFromNow, readableSchedule, routineSchedule } from './schedules.ts';
import { dropWaiting } from './slots.ts';
import type { RoutinesEngine } from './types.ts';
import { checkedText, cleanTitle, readMaxPerDay, SCHEDULE_REFUSAL } from './values.ts';

export function requireRoutine({ store }: RoutinesEngine, routineId: string): Routine {
  const routine = store.routine(routineId);
  if (!routine) throw new HttpError(404, 'Routine nicht gefunden');
  return routine;
}

function requireOpen(engine: RoutinesEngine, routineId: string): Routine {
  const routine = requireRoutine(engine, routineId);
  if (routine.status === 'ended') throw new HttpError(404, 'Routine nicht gefunden');
  return routine;
}

/**
 * Applies a person's changes. The values are as the client sent them, so each is checked here. With `by`, the people of
 * a round read who has changed when the routine runs.
 */
export function change(
  { engine, rebased }: Routines,
  routineId: string,
  patch: Readonly<Record<string, unknown>>,
  by: string | null,
  now: Date,
): Routine {
  const { store } = engine;
  const before = requireOpen(engine, routineId);
  const changes = readChanges(before, patch);
  const changed = store.transaction(() => {
    const after = store.updateRoutine(routineId, changes) ?? before;
    if (after.trigger === 'time') {
      const isNewSchedule = changes.schedule !== undefined;
      const isResumed = after.status === 'active' && before.status !== 'active';
      if (isNewSchedule || isResumed) countFromNow(store, after, now);
      if (isNewSchedule) tellSilentTimes(engine, after);
      if (isNewSchedule || after.status === 'paused') {
        dropWaiting(engine, after, isNewSchedule ? 'Takt geändert' : 'pausiert', now);
      }
    }
    store.audit('human', 'routine.changed', routineId, changes);
    emitRoutine(engine, routineId);
    const news = newTimes(before, after);
    if (by && news && store.sharedRound(after.chatId)) {
      const text = `Routine „${after.title}“ ${news} (von ${byPerson(store, after.chatId, by)}).`;
      tellPeople(engine, after.chatId, text);
    }
    return store.routine(routineId) ?? after;
  });
  if (changed.alsoAtNight !== before.alsoAtNight) rebased.add(routineId);
  return changed;
}

/** How a change affects the times at which people expect the routine; empty if it doesn't. */
function newTimes(before: Routine, after: Routine): string {
  if (after.status !== before.status) return after.status === 'paused' ? 'pausiert' : 'fortgesetzt';
  return after.schedule === before.schedule ? '' : `läuft jetzt ${readableSchedule(after)}`;
}

function readChanges(routine: Routine, patch: Readonly<Record<string, unknown>>): RoutinePatch {
  const { status, title, text, schedule, alsoAtNight, maxPerDay } = patch;
  const changes: RoutinePatch = {};
  if (status === 'active' || status === 'paused') changes.status = status;
  const newTitle = typeof title === 'string' && cleanTitle(title);
  if (newTitle) changes.title = newTitle;
  if (typeof text === 'string') changes.text = checkedText(text);
  if (routine.trigger === 'webhook') {
    if (maxPerDay !== undefined) changes.maxPerDay = readMaxPerDay(maxPerDay, routine.kind);
    return changes;
  }
  if (typeof schedule === 'string') {
    const wanted = routineSchedule(schedule.trim());
    if (!wanted) throw new HttpError(400, SCHEDULE_REFUSAL);
    // The agent's profile sends the schedule with every change. Other wording for the same schedule is not a change.
    const isSame = JSON.stringify(wanted) === JSON.stringify(routineSchedule(routine.schedule));
    if (!isSame) changes.schedule = schedule.trim();
  }
  if (typeof alsoAtNight === 'boolean') changes.alsoAtNight = alsoAtNight;
  return changes;
}

/** Ends a routine for good. A run that is under way continues. `silent` posts no line in the chat. */
export function end(
  engine: RoutinesEngine,
  routineId: string,
  actor: string,
  { reason = null, silent = false }: { reason?: string | null; silent?: boolean } = {},
): Routine {
  const { store } = engine;
  const routine = requireOpen(engine, routineId);
  return store.transaction(() => {
    dropWaiting(engine, routine, 'beendet', engine.now());
    const ended = store.updateRoutine(routineId, { status: 'ended', hint: reason }) ?? routine;
    store.audit(actor, 'routine.ended', routineId, { reason });
    emitRoutine(engine, routineId);
    if (!silent) {
      // People read which calls of its webhook the agent does not work on any more.
      store.afterCommit(() => engine.waiting.offer());
      const by = nameOfActor(store, routine.chatId, actor);
      const text = `Routine „${routine.title}“ beendet (von ${by}${reason ? `: ${reason}` : ''}).`;
      const isShared = store.sharedRound(routine.chatId);
      const isByPerson = actor === 'human' || isUserId(actor);
      // People expect the routine's next run until they read that somebody else has ended it: another person of a round,
      // or the agent, which may have done so in a wake-up.
      if (isShared || !isByPerson) tellPeople(engine, routine.chatId, text, { isAnswer: !isShared });
      else {
        const message = store.addMessage({ chatId: routine.chatId, author: 'system', text });
        store.afterCommit(() => emitMessage(engine, message, false));
      }
    }
    return ended;
  });
}

/** The person or agent who ended a routine, for texts with "von". */
function nameOfActor(store: Store, chatId: string, actor: string): string {
  if (isUserId(actor)) return byPerson(store, chatId, actor);
  return actor === 'human' ? 'dir' : agentLabel(store, actor);
}
