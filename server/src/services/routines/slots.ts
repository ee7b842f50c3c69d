/**
 * The slots of time routines: one record per due time, which ends with exactly one outcome. Each function changes the
 * slot, the routine and the chat in one transaction, so a crash neither repeats nor loses anything.
 */

import type { Routine } from '@norv/shared/records/routine';
import { ofAgent, trimTrailing } from '@norv/shared/text';
import { retryPauseMs } from '#base/retry-pauses.ts';
import type { RoutineRunRow } from '#db/store/routines.ts';
import { stoppedText } from '#services/people/profile.ts';
import { tellPeople } from '../announce.ts';
import { countRun, postAsAgent, setHint } from './announce.ts';
import type { Routines } from './index.ts';
import { reasonText, wakeObstacle } from './reasons.ts';
import type { RoutinesEngine, RunOutcome } from './types.ts';

/**
 * The longest pause between two attempts. A slot waits for two hours at most, so after a longer pause it could be
 * skipped although its agent can run again.
 */
const MAX_PAUSE_MS = 15 * 60_000;
/** How many closed slots are searched for the last relevant outcome before a failure. */
const SERIES_MAX = 30;
/**
 * Failures further apart are reported each time. A week later, people would take the silence of a weekly report for good
 * news. A routine for working days has no run at the weekend.
 */
const SERIES_PAUSE_MS = 4 * 24 * 60 * 60_000;

/** Serves a slot that is due: posts the message, or wakes the agent unless something keeps it from starting. */
export function attemptSlot(routines: Routines, routine: Routine, slot: RoutineRunRow, now: Date): void {
  const { engine } = routines;
  const { store } = engine;
  const { id, agentId } = routine;
  const agent = store.agent(agentId);
  if (!agent) {
    closeSlot(engine, routine, slot, { status: 'error', reason: 'Agent nicht gefunden' }, now);
    return;
  }
  if (routine.kind === 'message') {
    store.transaction(() => {
      postAsAgent(engine, routine, routine.text);
      store.audit('norv', 'routine.message', id, { slot: slot.slot });
      closeSlot(engine, routine, slot, { status: 'ok' }, now);
    });
    return;
  }
  const obstacle = wakeObstacle(engine, routine, agent);
  if (obstacle) {
    postponeSlot(engine, routine, slot, obstacle, { isNews: true });
    return;
  }
  const { attempts, startedAt } = slot;
  const pauseMs = Math.min(retryPauseMs(attempts), MAX_PAUSE_MS);
  if (attempts > 0 && startedAt && now.getTime() - Date.parse(startedAt) < pauseMs) return;
  store.transaction(() => {
    store.updateRoutineRun(slot.id, {
      status: 'running',
      startedAt: now.toISOString(),
      attempts: attempts + 1,
      reason: null,
    });
    store.audit('norv', 'routine.wake_call', id, { slot: slot.slot });
  });
  // The wake-up may end before `wake` returns, so do not write to the slot after this call.
  const report = routines.begin(id);
  engine.wake(agentId, { kind: 'routine', routineId: id }, report);
}

/**
 * Leaves the slot for the next tick. Each reason is recorded only once, not at every tick. With `isNews`, people read
 * that the slot waits, unless they know of this wait or of a series of failures.
 */
export function postponeSlot(
  engine: RoutinesEngine,
  { id, title, chatId }: Routine,
  slot: RoutineRunRow,
  reason: string,
  { isNews = false } = {},
): void {
  if (slot.status === 'pending' && slot.reason === reason) return;
  const { store } = engine;
  store.transaction(() => {
    store.updateRoutineRun(slot.id, { status: 'pending', reason });
    store.audit('norv', 'routine.suspended', id, { reason, slot: slot.slot });
    setHint(engine, id, `Wartet: ${reason}`, 'agent');
    if (!isNews || slot.reason !== null || slot.attempts > 1 || isInSeries(store, slot)) return;
    tellPeople(engine, chatId, `Routine „${title}“ verspätet sich — ${reason}`);
  });
}

/** Records the outcome of a slot's wake-up. */
export function finishWakeUp(
  engine: RoutinesEngine,
  routine: Routine,
  slot: RoutineRunRow,
  outcome: RunOutcome,
  now: Date,
): void {
  switch (outcome.kind) {
    case 'none':
      engine.store.deleteRoutineRun(slot.id);
      return;
    case 'ok':
    case 'silent':
      closeSlot(engine, routine, slot, { status: outcome.kind, runId: outcome.runId }, now);
      return;
    case 'error': {
      const { runId, stopped } = outcome;
      const end: SlotEnd = stopped
        ? { status: 'skipped', reason: stoppedText(engine.store, routine.chatId), incidental: true, runId }
        : { status: 'error', reason: reasonText(engine, outcome.reason), runId };
      closeSlot(engine, routine, slot, end, now);
      return;
    }
    case 'blocked': {
      const reason = reasonText(engine, outcome.reason);
      if (routine.status !== 'active') {
        closeSlot(engine, routine, slot, { status: 'error', reason }, now);
        return;
      }
      // A turn that was dropped because its round had gone on doesn't count as a failed start.
      if (outcome.again) engine.store.updateRoutineRun(slot.id, { attempts: slot.attempts - 1 });
      postponeSlot(engine, routine, slot, reason, { isNews: !outcome.again });
    }
  }
}

export type SlotEnd = { runId?: string } & (
  | { status: 'ok' | 'silent' }
  | {
      status: 'error' | 'skipped';
      reason: string;
      /** This outcome needs no action by a person, so it isn't reported and doesn't count for a series of failures. */
      incidental?: boolean;
    }
);

export function closeSlot(
  engine: RoutinesEngine,
  { id }: Routine,
  slot: RoutineRunRow,
  end: SlotEnd,
  now: Date,
): void {
  const { store } = engine;
  const { status, runId } = end;
  store.transaction(() => {
    const routine = store.routine(id);
    if (!routine) return;
    const failure = end.status === 'error' || end.status === 'skipped' ? end : null;
    // Failures of a paused or ended routine aren't reported. They must not start a series, or the first failure after it
    // continues would go unreported, too.
    const incidental = failure !== null && (failure.incidental === true || routine.status !== 'active');
    store.updateRoutineRun(slot.id, {
      status,
      reason: failure?.reason ?? null,
      endedAt: now.toISOString(),
      incidental,
      ...(runId && { runId, costEur: store.costsForRuns([runId]) }),
    });
    store.cleanUpRoutineRuns(id);
    if (failure) recordFailure(engine, routine, slot, { ...failure, incidental });
    else countRun(engine, id, now);
  });
}

/**
 * Records a failure. Only the first failure of a series is reported in the chat; the agent's profile shows the later
 * ones.
 */
function recordFailure(
  engine: RoutinesEngine,
  { id, title, chatId, agentId, status: routineStatus }: Routine,
  slot: RoutineRunRow,
  { status, reason, incidental }: Extract<SlotEnd, { reason: string }>,
): void {
  const { store } = engine;
  const isError = status === 'error';
  store.audit('norv', 'routine.failed', id, { slot: slot.slot, status, reason });
  setHint(engine, id, `${isError ? 'Letzter Lauf fehlgeschlagen' : 'Ausgefallen'}: ${reason}`);
  if (incidental || routineStatus !== 'active') return;

  if (isInSeries(store, slot)) return;
  const agent = store.agent(agentId);
  tellPeople(
    engine,
    chatId,
    `Routine „${title}“ ist ${isError ? 'fehlgeschlagen' : 'ausgefallen'}: ${trimTrailing(reason, '.')}. Bleibt das in den nächsten Tagen so, melde ich es nicht bei jedem Termin neu — der Stand steht im Profil${agent ? ` ${ofAgent(agent.name)}` : ''} unter Routinen.`,
  );
}

/** Whether the routine has also failed shortly before this slot, which people have read. */
function isInSeries(store: RoutinesEngine['store'], { id, routineId, plannedAt }: RoutineRunRow): boolean {
  const before = store
    .routineRuns(routineId, { limit: SERIES_MAX, closed: true })
    .find((run) => run.id !== id && !run.incidental);
  if (!before || before.status === 'ok' || before.status === 'silent') return false;
  return Date.parse(plannedAt) - Date.parse(before.plannedAt) < SERIES_PAUSE_MS;
}

/** Closes a waiting slot because its routine was changed, paused or ended. The caller emits the routine. */
export function dropWaiting(
  engine: RoutinesEngine,
  { id, waitsFor }: Routine,
  reason: string,
  now: Date,
): void {
  const { store } = engine;
  const slot = store.openRoutineRun(id);
  if (slot?.status !== 'pending') return;
  const endedAt = now.toISOString();
  store.updateRoutineRun(slot.id, { status: 'skipped', reason, endedAt, incidental: true });
  if (waitsFor === 'agent') store.updateRoutine(id, { hint: null });
}
