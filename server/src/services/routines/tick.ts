/**
 * The minute tick of the routines. For each active time routine it repairs the state after a restart, records missed
 * slots and serves the slot that is due. Replaced webhook routines end here, once no calls wait any more.
 */

import type { Routine } from '@norv/shared/records/routine';
import { weekdayTimeText } from '#base/time/berlin-time.ts';
import { BACKFILL_MS, type LastOccurrence } from '#base/time/due-times.ts';
import { attempt } from '#db/attempt.ts';
import type { RoutineRunRow } from '#db/store/routines.ts';
import { tellPeople } from '../announce.ts';
import { setHint } from './announce.ts';
import { end } from './change.ts';
import type { Routines } from './index.ts';
import { type MissedReports, mayHaveRun, noteMissed, reportMissed } from './missed.ts';
import { restAtTick } from './resting.ts';
import { isRetired } from './retired.ts';
import {
  anchorKey,
  countFromNow,
  type RoutineSchedule,
  readAnchor,
  routineSchedule,
  TickTimes,
} from './schedules.ts';
import { attemptSlot, closeSlot, postponeSlot } from './slots.ts';
import type { RoutinesEngine } from './types.ts';

const MINUTE = 60_000;
const STUCK_RUN_MS = 30 * MINUTE;
const STUCK_QUEUE_MS = BACKFILL_MS;
const OVERLAP = 'voriger Lauf noch nicht fertig';

export function tick(routines: Routines, now: Date, tickMs: number): void {
  const { engine } = routines;
  const times = new TickTimes(now, tickMs);
  const missed: MissedReports = new Map();
  for (const routine of engine.store.routines({ status: 'active' })) {
    attempt(`Routine „${routine.title}“ (${routine.id})`, () => {
      if (restAtTick(routines, routine, now)) return;
      if (routine.trigger === 'time') tickTime(routines, routine, times, missed);
      else endIfReplaced(engine, routine.id);
    });
  }
  reportMissed(engine, missed);
}

function endIfReplaced(engine: RoutinesEngine, routineId: string): void {
  const { store } = engine;
  if (!isRetired(engine, routineId) || store.waitingTurns({ cause: 'webhook', ref: routineId }).length > 0)
    return;
  end(engine, routineId, 'norv', { reason: 'ersetzt', silent: true });
}

function tickTime(routines: Routines, routine: Routine, times: TickTimes, missed: MissedReports): void {
  const schedule = routineSchedule(routine.schedule);
  if (!schedule) return;
  const { engine } = routines;
  const { store } = engine;
  const { id } = routine;
  const { now } = times;
  const stored = readAnchor(store, id);
  const { open, requeued } = repairAfterRestart(routines, routine, now);
  if (open?.status === 'running') checkStuck(routines, routine, open, now);

  let anchor = stored && withClockSetBack(engine.store, id, schedule, stored, now);
  const isRebased = routines.rebased.delete(id);
  if (anchor && !isRebased) anchor = noteMissed(engine, routine, schedule, anchor, times, missed);

  // An earlier release began to count at a routine's first tick, and may have ended before it.
  if (!anchor) {
    countFromNow(store, routine, now);
    return;
  }
  const due = times.due(routine, schedule, anchor);
  // A second run would be worse than none, which is reported later as a missed time.
  const isOpen = due && !(schedule.kind === 'times' && mayHaveRun(engine, due.planned));
  const slot = isOpen
    ? claim(routines, routine, { slot: due.slot, plannedAt: due.planned.toISOString() }, open, requeued, now)
    : open;
  if (slot?.status !== 'pending') return;
  if (now.getTime() - Date.parse(slot.plannedAt) > BACKFILL_MS) {
    const reason = slot.reason ?? 'nicht rechtzeitig gestartet';
    closeSlot(engine, routine, slot, { status: 'skipped', reason }, now);
    return;
  }
  attemptSlot(routines, routine, slot, now);
}

/**
 * Repairs a slot that is stored as running although this process has no wake-up for it. The run is not repeated if its
 * model had started, because the agent may have acted already. `requeued` means that the slot is waiting again.
 */
function repairAfterRestart(
  routines: Routines,
  routine: Routine,
  now: Date,
): { open: RoutineRunRow | null; requeued: boolean } {
  const { engine, running } = routines;
  const { id } = routine;
  const open = engine.store.openRoutineRun(id);
  if (open?.status !== 'running' || running.has(id)) return { open, requeued: false };
  if (open.runId) {
    const reason = 'norvd wurde während des Laufs neu gestartet';
    closeSlot(engine, routine, open, { status: 'error', reason, runId: open.runId }, now);
  } else {
    postponeSlot(engine, routine, open, 'norvd wurde neu gestartet, bevor der Lauf begann');
  }
  return { open: engine.store.openRoutineRun(id), requeued: !open.runId };
}

/**
 * Handles a clock that was set back. An interval whose anchor lies far in the future would otherwise pause until the
 * clock reaches it again, so it counts from now.
 */
function withClockSetBack(
  store: Routines['engine']['store'],
  routineId: string,
  schedule: RoutineSchedule,
  anchor: LastOccurrence,
  now: Date,
): LastOccurrence {
  if (schedule.kind !== 'interval' || Date.parse(anchor.time) <= now.getTime() + schedule.ms) return anchor;
  const time = now.toISOString();
  store.writeSetting(anchorKey(routineId), anchor.slot, time);
  return { slot: anchor.slot, time };
}

/**
 * Claims the due slot and returns the one to serve. At most one slot waits: a slot that falls due during a run is
 * skipped, and a waiting slot is replaced by the new one.
 */
function claim(
  { engine }: Routines,
  routine: Routine,
  due: Pick<RoutineRunRow, 'slot' | 'plannedAt'>,
  open: RoutineRunRow | null,
  requeued: boolean,
  now: Date,
): RoutineRunRow | null {
  const { store } = engine;
  const { id } = routine;
  const isRunning = open?.status === 'running';
  return store.transaction(() => {
    const status = isRunning ? 'skipped' : 'pending';
    const slot = store.claimRoutineSlot(id, anchorKey(id), { ...due, status });
    if (isRunning) {
      // If the clock was set back, this slot may already have its outcome.
      const isNew = slot.status === 'skipped' && slot.endedAt === null;
      const end = { status: 'skipped', reason: OVERLAP, incidental: true } as const;
      if (isNew) closeSlot(engine, routine, slot, end, now);
      return null;
    }
    if (open && open.id !== slot.id) {
      const reason = open.reason ?? 'vom nächsten Termin überholt';
      closeSlot(engine, routine, open, { status: 'skipped', reason, incidental: requeued }, now);
    }
    return slot;
  });
}

/** Reports once that a run or its wait for the chat takes too long. The run continues. */
function checkStuck(
  routines: Routines,
  { id, title, chatId, waitsFor }: Routine,
  slot: RoutineRunRow,
  now: Date,
): void {
  const { engine, running } = routines;
  const wakeUp = running.get(id);
  if (!wakeUp || !slot.startedAt) return;
  if (wakeUp.runId && wakeUp.modelSince === null) {
    // Measure the run from the start of its model, without the time that it waited for the chat.
    wakeUp.modelSince = now.getTime();
    wakeUp.reported = false;
    if (waitsFor === 'chat') setHint(engine, id, null);
  }
  const since = wakeUp.modelSince ?? Date.parse(slot.startedAt);
  const waitedMs = now.getTime() - since;
  const isQueued = wakeUp.modelSince === null;
  if (wakeUp.reported || waitedMs < (isQueued ? STUCK_QUEUE_MS : STUCK_RUN_MS)) return;

  const { store } = engine;
  const time = weekdayTimeText(since);
  const minutes = Math.round(waitedMs / MINUTE);
  store.transaction(() => {
    const data = { slot: slot.slot, since: new Date(since).toISOString(), queued: isQueued };
    store.audit('norv', 'routine.stuck', id, data);
    if (isQueued) setHint(engine, id, `Wartet seit ${time} auf den Chat`, 'chat');
    else setHint(engine, id, `Lauf hängt seit ${time}`);
    tellPeople(
      engine,
      chatId,
      isQueued
        ? `Routine „${title}“ wartet seit ${time} darauf, dass der Chat frei wird — dort läuft noch etwas. Solange fallen die folgenden Termine aus.`
        : `Routine „${title}“ hängt: Der Lauf von ${time} ist nach ${minutes} Minuten noch nicht fertig. Solange er läuft, fallen die folgenden Termine aus.`,
    );
  });
  wakeUp.reported = true;
}
