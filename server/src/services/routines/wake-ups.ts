/** The engine's calls during a routine's wake-up: the prompt for the agent, the start of its model and the outcome. */

import { errorText } from '@norv/shared/errors';
import { attempt } from '#db/attempt.ts';
import { retryUntilStored } from '#db/outage.ts';
import { markBegun, unmarkBegun } from '../wake-ups.ts';
import type { Routines } from './index.ts';
import { restingHint } from './reasons.ts';
import { finishWakeUp } from './slots.ts';
import type { RunOutcome } from './types.ts';
import { timeWakeText } from './wake-text.ts';
import { agentRun, settleEvents, webhookWakeCall } from './webhook.ts';

export function wakeCallText(routines: Routines, routineId: string): string | null {
  const { store, now } = routines.engine;
  const routine = store.routine(routineId);
  if (routine?.status !== 'active' || restingHint(routines.engine, routine)) return null;
  return routine.trigger === 'webhook' ? webhookWakeCall(routines, routine) : timeWakeText(routine, now());
}

/** With the run's id, a tick notices if the run hangs. */
export function runStarted({ running }: Routines, routineId: string, runId: string): void {
  const wakeUp = running.get(routineId);
  if (wakeUp) wakeUp.runId = runId;
}

/**
 * The agent may act on the wake-up and its webhook events from now on, so a restart does not repeat them. It tells
 * people instead (`tick.ts`).
 */
export function runRead({ engine, running }: Routines, routineId: string): void {
  const { store } = engine;
  const wakeUp = running.get(routineId);
  if (!wakeUp) return;
  wakeUp.isRead = true;
  attempt('Routine: Beginn des Laufs', () =>
    store.transaction(() => {
      const slot = store.openRoutineRun(routineId);
      if (slot?.status === 'running') store.updateRoutineRun(slot.id, { runId: wakeUp.runId });
      if (wakeUp.events.length === 0) return;
      store.markRoutineEvents(wakeUp.events, 'processed');
      markBegun(store, routineId, String(wakeUp.events.length));
      store.audit('norv', 'routine.wake_call', routineId, { events: wakeUp.events.length });
    }),
  );
}

/**
 * The routine stays in `running` until the outcome is stored, because a tick would otherwise take it for a run that a
 * restart interrupted.
 */
export function runEnd(routines: Routines, routineId: string, outcome: RunOutcome): void {
  let mayContinue = false;
  retryUntilStored(() => {
    mayContinue = storeOutcome(routines, routineId, outcome);
    routines.running.delete(routineId);
  })
    .then(() => {
      if (mayContinue) agentRun(routines, routineId, { again: true });
    })
    .catch((error: unknown) => {
      routines.running.delete(routineId);
      console.error(`[norvd] Routine ${routineId}: Ende des Laufs`, errorText(error));
    });
}

/**
 * Stores the outcome. Returns whether a webhook's next events may be processed at once; if the run was blocked, they
 * wait for the next tick.
 */
function storeOutcome(routines: Routines, routineId: string, outcome: RunOutcome): boolean {
  const { engine, running } = routines;
  const { store, now } = engine;
  return store.transaction(() => {
    const routine = store.routine(routineId);
    const wakeUp = running.get(routineId);
    unmarkBegun(store, routineId);
    if (!routine || !wakeUp) return false;
    if (routine.trigger === 'webhook') return settleEvents(routines, routine, wakeUp, outcome, now());
    const slot = store.openRoutineRun(routineId);
    if (slot?.status === 'running') finishWakeUp(engine, routine, slot, outcome, now());
    return false;
  });
}
