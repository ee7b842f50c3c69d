/**
 * One run of a task, from its turn in the queue to the report of its end.
 *
 * An attempt checks the obstacles (`obstacles.ts`), gets its folders and its computer (`place.ts`), starts the harness
 * (`start.ts`) and reads its events (`events.ts`). However it ends, everything that it holds is released first, and then
 * costs, run record and status are stored in one transaction (`end.ts`). A run whose harness has no quota left is
 * attempted again on the next harness.
 *
 * Keep in mind:
 * - A phase returns its early end as a value, so that one place releases what the run holds, stores costs, run record
 *   and status in one transaction, and calls `taskEnded`.
 * - A pause, a cancellation or a stop aborts the run's `stop` signal: check it after every `await` that comes before
 *   the harness starts.
 * - A run that ends without reported costs books its last estimate, which is subtracted from the session's next total;
 *   if the daemon stopped during the run, its next start books it.
 * - `taskScene()` in `testing.ts` lets a test drive the harnesses by hand.
 */

import type { Task } from '@norv/shared/records/task';
import { attempt as tryStep } from '#db/attempt.ts';
import { retryUntilStored, skipDuringOutage } from '#db/outage.ts';
import { endOutsideTurn } from '../outside-turn.ts';
import {
  composePrompt,
  promptsForRun,
  promptsToKeep,
  unqueuePrompts,
  type WaitingPrompt,
} from '../prompts.ts';
import type { TasksEngine } from '../state.ts';
import { type AssignedTask, failureText, isAssigned } from '../status.ts';
import { readSupplements } from '../supplements/list.ts';
import {
  endBeforeHarness,
  endRun,
  keepPromptsForNextRun,
  keepsResult,
  retriesOnNextHarness,
  runFollowUps,
} from './end.ts';
import { readEvents } from './events.ts';
import { checkObstacles, limitReached, WAIT_FOR_SHARE } from './obstacles.ts';
import { errorOutcome, STOPPED } from './outcome.ts';
import { takePlace } from './place.ts';
import type { Attempt, EarlyEnd, FinishedRun, Holdings } from './record.ts';
import { startHarness } from './start.ts';

export async function work(
  engine: TasksEngine,
  taskId: string,
  prompt: WaitingPrompt,
  queuedAt: number,
): Promise<void> {
  const { store } = engine;
  const { runs } = engine.tasks.state;
  const task = store.task(taskId);
  if (!canRun(engine, task)) {
    skipDuringOutage(() => unqueuePrompts(store, taskId, [prompt]));
    return;
  }

  const { agentId, chatId } = task;
  const prompts = promptsForRun(store, taskId, prompt);
  const supplements = readSupplements(store, taskId);
  const stop = new AbortController();
  const first: Attempt = {
    taskId,
    chatId,
    agentId,
    prompts,
    prompt: composePrompt(engine, taskId, prompts, supplements),
    supplements,
    retries: 0,
    queuedAt,
    stop: stop.signal,
  };

  let finished: FinishedRun | null;
  runs.set(taskId, { agentId, chatId, stop });
  try {
    finished = await runAttempt(engine, first);
  } finally {
    runs.delete(taskId);
    tryStep('Agentenstatus', () => engine.updateAgentStatus(agentId));
  }

  // Until here, a cancellation left the report of the task's end to this run. From now on, `cancelTask` reports it.
  const { status } = store.task(taskId) ?? task;
  if (finished) await runFollowUps(engine, finished, status);
  const wasCancelledSince = status !== 'cancelled' && store.task(taskId)?.status === 'cancelled';
  const hasEnded = status === 'done' || status === 'blocked' || status === 'cancelled';
  const isNews = status !== 'done' || !finished || !keepsResult(finished);
  if (!hasEnded || wasCancelledSince) return;
  if (isNews) engine.taskEnded(taskId);
  // A person has asked about the finished work, and its step in a mission was running again meanwhile.
  else engine.missions.taskEnded(taskId, false);
}

function canRun({ store }: TasksEngine, task: Task | null): task is AssignedTask {
  if (!isAssigned(task) || task.status === 'cancelled') return false;
  return store.agent(task.agentId) !== null && !store.archived(task.agentId);
}

/**
 * Runs the attempt, and further attempts on other harnesses if needed, and stores the end. Returns null if the last
 * attempt did not start a harness.
 */
async function runAttempt(engine: TasksEngine, attempt: Attempt): Promise<FinishedRun | null> {
  const holdings: Holdings = { runId: null, location: null, onRelease: [] };
  let result: EarlyEnd | FinishedRun;
  try {
    result = await runPhases(engine, attempt, holdings);
  } catch (error) {
    result = await failedStart(engine, attempt, error);
  } finally {
    release(engine, attempt.taskId, holdings);
  }

  if (result.kind === 'early') {
    await endBeforeHarness(engine, attempt, holdings.runId, result);
    return null;
  }
  if (await retriesOnNextHarness(engine, result)) {
    return runAttempt(engine, {
      ...attempt,
      prompts: promptsToKeep(attempt),
      supplements: [],
      retries: attempt.retries + 1,
      queuedAt: engine.now().getTime(),
    });
  }
  await endRun(engine, result);
  return result;
}

async function runPhases(
  engine: TasksEngine,
  attempt: Attempt,
  holdings: Holdings,
): Promise<EarlyEnd | FinishedRun> {
  const cleared = await checkObstacles(engine, attempt);
  if ('kind' in cleared) return cleared;
  const run = await takePlace(engine, cleared, holdings);
  if ('kind' in run) return run;
  if (attempt.stop.aborted) return STOPPED;

  const harness = await startHarness(engine, run);
  switch (harness.kind) {
    case 'stopped':
      return STOPPED;
    case 'no-share':
      return WAIT_FOR_SHARE;
    case 'limit-reached':
      return limitReached(engine, run);
    case 'started': {
      const reading = await readEvents(engine, run, harness);
      const pauseReason = engine.tasks.state.pauseReasons.get(attempt.taskId);
      return { kind: 'finished', run, pauseReason, ...reading };
    }
  }
}

async function failedStart(engine: TasksEngine, attempt: Attempt, error: unknown): Promise<EarlyEnd> {
  const { taskId } = attempt;
  console.error('[norvd] Arbeitslauf fehlgeschlagen', error);
  const active = engine.tasks.state.active.get(taskId);
  if (active) {
    tryStep('Harness abbrechen', () => active.cancel());
    await retryUntilStored(() => keepPromptsForNextRun(engine, attempt));
  }
  const message = failureText(engine, taskId, error);
  const title = engine.store.task(taskId)?.title ?? '';
  return {
    kind: 'early',
    outcome: { ...errorOutcome(title, message), step: null },
    runEnd: { type: 'error', message },
  };
}

function release(engine: TasksEngine, taskId: string, { onRelease, location }: Holdings): void {
  const { state } = engine.tasks;
  state.active.delete(taskId);
  state.pauseReasons.delete(taskId);
  state.liveCosts.delete(taskId);
  for (const callback of onRelease.splice(0)) tryStep('Lauf freigeben', callback);
  tryStep('Computer freigeben', () => location?.free());
  endOutsideTurn(state, taskId);
}
