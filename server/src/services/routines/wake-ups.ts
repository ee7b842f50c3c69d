/** The engine's calls during a routine's wake-up: the prompt for the agent, the start of its model and the outcome. */

import { errorText } from '@norv/shared/errors';
import type { Routine, RoutineRun } from '@norv/shared/records/routine';
import { berlinMidnight } from '#base/time/berlin-time.ts';
import { attempt } from '#db/attempt.ts';
import { retryUntilStored } from '#db/outage.ts';
import type { Store } from '#db/store/index.ts';
import { SEE_LAST_MESSAGE } from '#services/tasks/run/outcome.ts';
import type { Routines } from './index.ts';
import { mayHaveRun } from './missed.ts';
import { restingHint } from './reasons.ts';
import { finishWakeUp } from './slots.ts';
import type { RoutinesEngine, RunOutcome } from './types.ts';
import { timeWakeText } from './wake-text.ts';
import { webhookWakeCall } from './webhook.ts';

/** How many of a routine's latest runs are searched for the last one that ended well. */
const RUNS_MAX = 200;

export function wakeCallText(
  engine: RoutinesEngine,
  routineId: string,
  calls: readonly string[] = [],
): string | null {
  const routine = engine.store.routine(routineId);
  if (routine?.status !== 'active' || restingHint(engine, routine)) return null;
  if (routine.trigger === 'webhook') return webhookWakeCall(engine, routine, calls);
  const { store, now } = engine;
  const runs = store.routineRuns(routineId, { limit: RUNS_MAX, closed: true });
  const lastGood = lastGoodRun(store, routine, runs);
  const today = berlinMidnight(now()).toISOString();
  return timeWakeText(routine, now(), {
    plannedAt: store.openRoutineRun(routineId)?.plannedAt,
    lastStart: lastGood?.startedAt,
    lapsed: runs
      .filter(({ status, incidental }) => status === 'missed' || (status === 'skipped' && !incidental))
      .map(({ plannedAt }) => plannedAt)
      .filter(
        (time) => time > (lastGood?.plannedAt ?? '') && time < today && !mayHaveRun(engine, new Date(time)),
      ),
  });
}

/**
 * Returns the last successful run, also one of the routine that this one has replaced: a new time of day does not change
 * since when something counts as new. A run whose work is stuck in a task, for example at the model's limit, has
 * reported nothing. An agent that ended its task without a result has said something instead.
 */
function lastGoodRun(
  store: Store,
  { id, agentId, chatId, messageId }: Routine,
  runs: readonly RoutineRun[] = store.routineRuns(id, { limit: RUNS_MAX, closed: true }),
): RoutineRun | undefined {
  const stuck = store
    .tasksById(store.unfinishedTasks(agentId))
    .filter((task) => task.status === 'blocked' && task.hint !== SEE_LAST_MESSAGE && task.chatId === chatId);
  const found = runs.find(
    ({ status, startedAt, endedAt }) =>
      (status === 'ok' || status === 'silent') &&
      !stuck.some(({ created }) => created >= (startedAt ?? '') && created <= (endedAt ?? '')),
  );
  const card = !found && messageId ? store.message(messageId)?.card : null;
  const replaced = card?.type === 'routine' && card.replaces ? store.routine(card.replaces) : null;
  return found ?? (replaced ? lastGoodRun(store, replaced) : undefined);
}

/** With the run's id, a tick notices if the run hangs. */
export function runStarted({ running }: Routines, routineId: string, runId: string): void {
  const wakeUp = running.get(routineId);
  if (wakeUp) wakeUp.runId = runId;
}

/** The agent may act on the wake-up from now on, so a restart does not repeat it. */
export function runRead({ engine, running }: Routines, routineId: string): void {
  const { store } = engine;
  const wakeUp = running.get(routineId);
  if (!wakeUp) return;
  attempt('Routine: Beginn des Laufs', () =>
    store.transaction(() => {
      const slot = store.openRoutineRun(routineId);
      if (slot?.status === 'running') store.updateRoutineRun(slot.id, { runId: wakeUp.runId });
    }),
  );
}

/**
 * The routine stays in `running` until the outcome is stored, because a tick would otherwise take it for a run that a
 * restart interrupted.
 */
export function runEnd(routines: Routines, routineId: string, outcome: RunOutcome): void {
  const { engine, running } = routines;
  const { store, now } = engine;
  retryUntilStored(() => {
    store.transaction(() => {
      const routine = running.has(routineId) && store.routine(routineId);
      const slot = store.openRoutineRun(routineId);
      if (routine && slot?.status === 'running') finishWakeUp(engine, routine, slot, outcome, now());
    });
    running.delete(routineId);
  }).catch((error: unknown) => {
    running.delete(routineId);
    console.error(`[norvd] Routine ${routineId}: Ende des Laufs`, errorText(error));
  });
}
