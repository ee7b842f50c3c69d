/**
 * Writes the visible state of a task: its status, current step, timeline, chat lines and live costs. All functions may
 * be called inside a transaction, because they emit their events after the commit.
 */

import { errorText } from '@norv/shared/errors';
import type { Effect } from '@norv/shared/records/approval';
import type { StepDecision, Task, TaskStatus, TaskWait } from '@norv/shared/records/task';
import { truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { showUnused } from '#services/approval/unused.ts';
import { WAITING_FOR_BUDGET } from '#services/budget/texts.ts';
import { bringBack } from '#services/news-place.ts';
import type { PendingStep, RunContext } from './state.ts';

/** The steps of waiting tasks that the daemon continues by itself. Decide by `waitsFor`, never by these texts. */
export const WAIT_STEPS: Readonly<Record<Exclude<TaskWait, 'mission'>, string>> = {
  /** The agent works only on a Mac that is not connected. */
  mac: 'wartet auf deinen Mac',
  /** The project folder was never mirrored from its device. */
  folder: 'wartet auf den Ordner auf deinem Mac',
  /** An external task waits for its share of the budget. */
  budget: WAITING_FOR_BUDGET,
  /** The model could not be reached, also after the harness's own attempts. */
  model: 'wartet, bis das Modell wieder antwortet',
};

/** The tool names of steps that the daemon writes itself, and not the agent. */
export const NORVD_STEP_TOOLS: ReadonlySet<string> = new Set([
  'supplement',
  'instead',
  'takeover',
  'request_app',
  'check',
  'result',
  'pause',
  'computer',
  'skills',
  'harness',
  'artifact',
  'media',
  'note',
  'create_document',
  'create_spreadsheet',
  'create_presentation',
  'create_pdf',
]);

const LIVE_COST_INTERVAL_MS = 1000;
const STEP_INTERVAL_MS = 250;
const FAILURE_TEXT_MAX = 200;

/** A task that has a chat and an agent and can therefore run. */
export type AssignedTask = Task & { chatId: string; agentId: string };

/** A missing field keeps the stored value, and null clears it. */
export interface StatusChange {
  hint?: string | null;
  step?: string | null;
  /** Set if the daemon will continue the task by itself. Each new status or step without this field ends the wait. */
  waitsFor?: TaskWait;
  /** Why the task is blocked, if the hint also says how to continue in its chat. Each new hint replaces it. */
  obstacle?: string;
  /** Marks every step of the plan as done. */
  planDone?: boolean;
}

export function isAssigned(task: Task | null): task is AssignedTask {
  return Boolean(task?.chatId && task.agentId);
}

/** Throws 404 for a task that does not exist, or that has no chat or no agent. */
export function mustTask({ store }: Pick<Engine, 'store'>, taskId: string): AssignedTask {
  const task = store.task(taskId);
  if (!isAssigned(task)) throw new HttpError(404, 'Auftrag nicht gefunden');
  return task;
}

export function setStatus(
  engine: Pick<Engine, 'store' | 'emit' | 'tasks' | 'memory'>,
  taskId: string,
  status: TaskStatus,
  { hint, step, waitsFor, obstacle, planDone }: StatusChange = {},
): Task {
  const { store } = engine;
  const task = store.transaction(() => {
    const before = store.task(taskId);
    if (!before) throw new HttpError(404, 'Auftrag nicht gefunden');
    if (before.status === 'cancelled' && status !== 'cancelled') return before;
    const updated = store.updateTask(taskId, {
      status,
      hint: hint && masked(engine, taskId, hint),
      step: step && masked(engine, taskId, step),
      waitsFor,
      obstacle: obstacle && masked(engine, taskId, obstacle),
      plan: planDone ? before.plan.map((entry) => ({ ...entry, done: true })) : undefined,
    });
    if (before.status !== status)
      store.audit('norv', 'task.status', taskId, { from: before.status, to: status });
    if (status === 'done' || status === 'cancelled') {
      for (const messageId of store.endApprovals(taskId)) showUnused(engine, messageId);
    }
    return updated ?? before;
  });
  store.afterCommit(() => {
    // A message can continue a finished task much later. By then, the person no longer expects these permissions.
    if (task.status === 'done' || task.status === 'cancelled') engine.tasks.state.dropTaskGrants(taskId);
    engine.emit({ type: 'task.updated', task });
  });
  return task;
}

/**
 * Sets the sentence that describes the task's current activity, and what it waits for, if anything. Does nothing during
 * a storage outage.
 */
export function setCurrentStep(
  engine: Pick<Engine, 'store' | 'emit' | 'tasks'>,
  taskId: string,
  step: string | null,
  waitsFor?: TaskWait,
): void {
  skipDuringOutage(() => {
    engine.store.writeTask(taskId, { step: step && masked(engine, taskId, step), waitsFor });
    emitTask(engine, taskId);
  });
}

/** Emits the task with its live costs. */
export function emitTask(engine: Pick<Engine, 'store' | 'emit' | 'tasks'>, taskId: string): void {
  engine.store.afterCommit(() => {
    const task = withLiveCost(engine, engine.store.task(taskId));
    if (task) engine.emit({ type: 'task.updated', task });
  });
}

/** Emits the task of an active run at most four times a second. The last change always follows. */
export function emitStep(engine: Pick<Engine, 'store' | 'emit' | 'tasks'>, taskId: string): void {
  const { sentSteps, active } = engine.tasks.state;
  if (sentSteps.has(taskId)) {
    sentSteps.set(taskId, true);
    return;
  }
  sentSteps.set(taskId, false);
  emitTask(engine, taskId);
  setTimeout(() => {
    const hasChanged = sentSteps.get(taskId);
    sentSteps.delete(taskId);
    // The end of a run emits the task itself.
    if (!hasChanged || !active.has(taskId) || !engine.store.db.open) return;
    attempt('Schritt eines Auftrags melden', () => emitStep(engine, taskId));
  }, STEP_INTERVAL_MS).unref();
}

/** Returns the task with the active run's estimated costs added, for display. */
export function withLiveCost<T extends Task | null>({ tasks }: Pick<Engine, 'tasks'>, task: T): T {
  const eur = task && tasks.state.liveCosts.get(task.id)?.eur;
  return task && eur ? { ...task, costEur: task.costEur + eur } : task;
}

/**
 * Replaces the active run's cost estimate. Clients get at most one update per second; a value in between is sent with
 * the next event of the task.
 */
export function setLiveCost(
  engine: Pick<Engine, 'store' | 'emit' | 'tasks'>,
  taskId: string,
  eur: number,
): void {
  const { liveCosts } = engine.tasks.state;
  const sentAt = liveCosts.get(taskId)?.sentAt ?? 0;
  const now = Date.now();
  const isDue = now - sentAt >= LIVE_COST_INTERVAL_MS;
  liveCosts.set(taskId, { eur, sentAt: isDue ? now : sentAt });
  if (isDue) emitTask(engine, taskId);
}

/** Adds a step to the task's timeline. Skipped during a storage outage. */
export function addStep(
  engine: Pick<Engine, 'store' | 'emit'>,
  { runId, taskId }: Pick<RunContext, 'runId' | 'taskId'>,
  tool: string,
  effect: Effect,
  summary: string,
  decision: StepDecision,
  input?: unknown,
): void {
  const { store } = engine;
  skipDuringOutage(() => {
    const step = store.addStep({ runId, taskId, tool, effect, summary, decision, input });
    store.afterCommit(() => engine.emit({ type: 'step.new', step }));
  });
}

/** Keeps a step until the task's next run, because every stored step belongs to a run. */
export function addPendingStep(
  { store, tasks }: Pick<Engine, 'store' | 'tasks'>,
  taskId: string,
  step: PendingStep,
): void {
  const { pendingSteps } = tasks.state;
  store.afterCommit(() => pendingSteps.set(taskId, [...(pendingSteps.get(taskId) ?? []), step]));
}

/** Stores the steps that were recorded while the task had no active run. */
export function writePendingSteps(
  engine: Pick<Engine, 'tasks' | 'store' | 'emit'>,
  run: Pick<RunContext, 'runId' | 'taskId'>,
): void {
  const { tasks } = engine;
  const { pendingSteps } = tasks.state;
  for (const { tool, text, input } of pendingSteps.get(run.taskId) ?? []) {
    addStep(engine, run, tool, 'internal', text, 'auto', input);
  }
  pendingSteps.delete(run.taskId);
}

/**
 * Returns the name under which an agent's tool call is recorded. A name that the daemon uses for its own steps gets a
 * prefix.
 */
export function agentStepTool(name: string): string {
  return NORVD_STEP_TOOLS.has(name) ? `agent:${name}` : name;
}

/** A line in the task's chat. */
export interface TaskLine {
  author: 'system' | 'agent';
  text: string;
  runId?: string;
}

export function postLine(
  engine: Pick<Engine, 'store' | 'emitMessage' | 'memory'>,
  { taskId, chatId, agentId }: { taskId: string; chatId: string; agentId: string },
  line: TaskLine,
): void {
  const { store } = engine;
  store.transaction(() => {
    const chat = line.author === 'agent' ? store.chat(chatId) : null;
    if (chat) bringBack(store, chat);
    const message = store.addMessage({ chatId, taskId, ...line, ...(chat && { agentId }) });
    store.afterCommit(() => {
      if (chat)
        attempt('Nachricht ins Gedächtnis aufnehmen', () => engine.memory.indexPass(chat, null, message));
      engine.emitMessage(message, true);
    });
  });
}

/** An exception's message in the form that a hint or a chat line may show. */
export function failureText(engine: Pick<Engine, 'store'>, taskId: string, error: unknown): string {
  return truncate(masked(engine, taskId, errorText(error)), FAILURE_TEXT_MAX);
}

/**
 * Masks secrets in a text. Use it for hints and steps, which quote errors and tool inputs and are not masked by the
 * store.
 */
export function masked({ store }: Pick<Engine, 'store'>, taskId: string, text: string): string {
  return store.mask(store.redactSignature(text), store.maskUser({ taskId }));
}
