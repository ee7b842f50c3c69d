/** Pausing, cancelling, resuming and stopping tasks, and resuming them after a restart. */

import type { Task } from '@norv/shared/records/task';
import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { bookInterruptedRuns } from '#services/budget/estimates.ts';
import { signInStep } from './cards/after-sign-in.ts';
import { stopWaiting } from './machine-waits.ts';
import {
  collectPrompts,
  dropPrompts,
  externalHoldKey,
  GO_ON_WHERE_CUT_OFF,
  isMarkedStopped,
  isQueued,
  markStopped,
  queuedPrompts,
  tasksWithPendingRun,
  unmarkPreparing,
} from './prompts.ts';
import { CANCELLED_BY_YOU, PAUSED_DURING_RUN, pausedBy } from './run/outcome.ts';
import type { RunMark, TasksEngine } from './state.ts';
import { mustTask } from './status.ts';
import { writeSupplements } from './supplements/list.ts';
import type { PauseReason } from './types.ts';

const RESTART_PROMPT = `norvd wurde neu gestartet und dein Lauf unterbrochen. ${GO_ON_WHERE_CUT_OFF}`;

/** Pauses a task, either for the daemon's `reason` or for a person. `by` names that person to all who read the task. */
export function pauseTask(engine: TasksEngine, taskId: string, reason?: PauseReason, by = 'dir'): Task {
  const { store, tasks } = engine;
  const { status, agentId, waitsFor } = mustTask(engine, taskId);
  if (tasks.running(taskId)) {
    const shown = reason ?? (by === 'dir' ? undefined : pausedBy(by));
    if (tasks.state.active.has(taskId)) tasks.state.pauseReasons.set(taskId, shown);
    pauseRun(engine, taskId, reason);
  } else if (status !== 'done' && status !== 'cancelled') {
    store.transaction(() => {
      tasks.setStatus(taskId, 'paused', { ...(reason ?? { hint: `Von ${by} angehalten.` }), step: null });
      if (!reason) notePause(engine, taskId);
    });
    engine.updateAgentStatus(agentId);
    if (waitsFor) showFilesSoFar(engine);
  }
  return mustTask(engine, taskId);
}

/**
 * Begins a run that is under way anew. Does nothing if the task has none, or if that run is being stopped or has
 * delivered the result.
 */
export function restartRun(
  { tasks }: TasksEngine,
  taskId: string,
  reason: PauseReason,
  prompt: string,
): void {
  const run = tasks.state.runs.get(taskId);
  const hasResult = tasks.state.active.get(taskId)?.context.result === true;
  if (!run || run.stop.signal.aborted || hasResult) return;
  attempt('Auftrag neu beginnen', () => {
    tasks.pause(taskId, reason);
    tasks.start(taskId, prompt);
  });
}

export function cancelTask(engine: TasksEngine, taskId: string, hint = CANCELLED_BY_YOU): Task {
  const { store, tasks, externalBudget } = engine;
  const before = mustTask(engine, taskId);
  // If a run is under way, it reports the task's end itself after it has booked its costs.
  const reportsEnd = before.status !== 'cancelled' && !tasks.running(taskId);
  const task = store.transaction(() => {
    const cancelled = tasks.setStatus(taskId, 'cancelled', { hint, step: null });
    store.audit('human', 'task.cancelled', taskId);
    store.noteWish(taskId);
    dropPrompts(store, taskId);
    writeSupplements(store, taskId, []);
    return cancelled;
  });
  externalBudget.forget(externalHoldKey(taskId));
  tasks.state.pendingSteps.delete(taskId);
  for (const card of store.openCardsForTask(taskId)) attempt('Karte schließen', () => tasks.expired(card));
  stopRun(engine, taskId);
  // People also search for what was asked and answered in a task that they have cancelled.
  attempt('Auftrag ins Gedächtnis aufnehmen', () => engine.memory.indexTask(taskId));
  engine.updateAgentStatus(before.agentId);
  if (reportsEnd) engine.taskEnded(taskId);
  if (before.waitsFor) showFilesSoFar(engine);
  return task;
}

/** Posts the files of a task that was cut off and no longer goes on by itself. Until then, they were held back. */
function showFilesSoFar({ media }: TasksEngine): void {
  attempt('Ausgabeordner', () => void media.recoverOutputs());
}

export function resumeTask(engine: TasksEngine, taskId: string): Task {
  const { store, tasks } = engine;
  const task = mustTask(engine, taskId);
  store.transaction(() => {
    store.noteWish(taskId);
    // A second run would start after the first has delivered the result, and would leave the finished task blocked.
    if (!isResumed(engine, taskId)) tasks.start(taskId, stopWaiting(engine, taskId) ?? GO_ON_WHERE_CUT_OFF);
  });
  return task;
}

/**
 * Whether the task is already continuing: its harness is running, a run is preparing, or an earlier `resumeTask` is queued.
 */
function isResumed({ store, tasks }: TasksEngine, taskId: string): boolean {
  const { active, runs, queues } = tasks.state;
  if (active.has(taskId) || runs.get(taskId)?.stop.signal.aborted === false) return true;
  return queues.has(taskId) && isQueued(store, taskId, { text: GO_ON_WHERE_CUT_OFF });
}

/** Pauses the runs under way that match. Returns the ids of their tasks. */
export function stopRuns(engine: TasksEngine, matches: (run: RunMark, taskId: string) => boolean): string[] {
  const taskIds = [...engine.tasks.state.runs].flatMap(([taskId, run]) =>
    matches(run, taskId) ? [taskId] : [],
  );
  for (const taskId of taskIds) attempt('Auftrag anhalten', () => pauseRun(engine, taskId));
  return taskIds;
}

export function stopChat(engine: TasksEngine, chatId: string): Task[] {
  const { store, tasks } = engine;
  const isMeant = ({ id, created }: Task) => !store.isOvertaken(id, created);
  const runs = stopRuns(engine, (run, id) => run.chatId === chatId && isMeant(mustTask(engine, id)));
  // Tasks that wait for a laptop or the sign-in to an app, for example, would go on as soon as they have it.
  const waiting = store
    .tasksForChat(chatId)
    .filter((task) => task.status === 'waiting' && !tasks.running(task.id) && isMeant(task));
  for (const { id } of waiting) attempt('Auftrag anhalten', () => pauseTask(engine, id));
  return [...runs.map((id) => mustTask(engine, id)), ...waiting];
}

/** Call once, when the server listens. Starts the tasks that a stop of the daemon interrupted. */
export function resumeInterruptedTasks(engine: TasksEngine): void {
  const { store, tasks } = engine;
  bookInterruptedRuns(engine);
  const forgotten = store
    .newOrWaitingTasks()
    .filter((task) => task.status === 'new' || isStranded(engine, task));
  for (const { id } of [...store.interruptedTasks(), ...forgotten]) {
    if (tasks.busy(id)) continue;
    if (isMarkedStopped(store, id)) tasks.setStatus(id, 'paused', { ...PAUSED_DURING_RUN, step: null });
    else tasks.start(id, RESTART_PROMPT);
  }
  for (const { id } of store.waitingTasks('budget')) tasks.start(id, '', { onlyIfWaitingFor: 'budget' });
  // A person's message to a finished, paused or blocked task changes the status only when the run has its record.
  for (const id of tasksWithPendingRun(store)) {
    if (!tasks.busy(id)) tasks.start(id, '');
  }
}

/** Whether the task is waiting although no open card and no event of the daemon will continue it. */
export function isStranded(
  engine: Pick<Engine, 'tasks' | 'store' | 'apps'>,
  { id, status, waitsFor }: Task,
): boolean {
  if (status !== 'waiting' || waitsFor) return false;
  return !engine.tasks.hasOpenCards(id) && !signInStep(engine, id);
}

/**
 * Stops a run. If its harness is running, the status is stored when the harness has stopped; otherwise it is stored
 * here.
 */
function pauseRun(engine: TasksEngine, taskId: string, reason?: PauseReason): void {
  const { store, tasks } = engine;
  const isPreparing = !tasks.state.active.has(taskId);
  if (!isPreparing && !reason) {
    skipDuringOutage(() =>
      store.transaction(() => {
        markStopped(store, taskId);
        notePause(engine, taskId);
      }),
    );
  }
  stopRun(engine, taskId);
  if (!isPreparing) return;
  store.transaction(() => {
    tasks.setStatus(taskId, 'paused', { ...(reason ?? PAUSED_DURING_RUN), step: null });
    unmarkPreparing(store, taskId);
    if (!reason) notePause(engine, taskId);
  });
}

/**
 * Stores that a person has paused the task. Further runs may be queued behind the one that ends, for a message or a
 * decision on a card, for example: their prompts then wait for the next run. A message that a person writes after the
 * pause starts it.
 */
function notePause({ store }: TasksEngine, taskId: string): void {
  store.noteWish(taskId);
  collectPrompts(store, taskId, queuedPrompts(store, taskId));
}

function stopRun({ tasks }: TasksEngine, taskId: string): void {
  tasks.state.runs.get(taskId)?.stop.abort();
  tasks.state.active.get(taskId)?.cancel();
}
