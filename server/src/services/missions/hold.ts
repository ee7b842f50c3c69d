/**
 * Holds a mission while the cost limit of the whole workforce is reached. Running tasks are paused, and the prompt of
 * every run that would start is stored with its step. A `budget` card asks the person. After "Weiter", the tasks
 * continue with those prompts.
 */

import { fmtEur } from '@norv/shared/format';
import type { Mission } from '@norv/shared/records/mission';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import { attempt } from '#db/attempt.ts';
import { sections } from '#prompts/text.ts';
import { canSpendMore } from '#services/budget/settings.ts';
import { answerHeading } from '#services/tasks/cards/texts.ts';
import { queuePrompt } from '#services/tasks/prompts.ts';
import type { PauseReason } from '#services/tasks/types.ts';
import { postCheck } from './cards.ts';
import {
  answersInLastRun,
  heldPrompts,
  openChecks,
  readActive,
  runningStepOfTask,
  setStep,
  taskCosts,
} from './rows.ts';
import type { MissionsEngine } from './state.ts';

/** Why the hold has paused a task or not started it. */
export const HELD: PauseReason = {
  hint: 'Kostengrenze erreicht — geht weiter, sobald wieder Rest da ist und auf der Karte „Weiter“ getippt wird.',
  waitsFor: 'mission',
};

/** The statuses of tasks that a hold pauses. A blocked task may have hit the cost limit itself. */
const TO_PAUSE: readonly TaskStatus[] = ['running', 'new', 'waiting', 'blocked'];

export function holdStart(engine: MissionsEngine, taskId: string, prompt: string): PauseReason | null {
  const { store } = engine;
  const running = runningStepOfTask(store, taskId);
  const mission = running && readActive(store, running.missionId);
  if (!mission || !isHeld(engine, mission)) return null;
  const prompts = heldPrompts(store, running.stepId);
  if (prompt.trim() && !prompts.includes(prompt)) {
    setStep(store, running.stepId, { held_prompts: JSON.stringify([...prompts, prompt]) });
  }
  if (!hasBudgetCard(engine, mission)) budgetStop(engine, mission);
  return HELD;
}

/** Whether the mission waits for the person's "Weiter", or the cost limit is reached and the person has to be asked. */
export function isHeld(engine: MissionsEngine, mission: Mission): boolean {
  return hasBudgetCard(engine, mission) || engine.norvRemaining() <= 0;
}

/**
 * Whether too little is left this month for a stopped step to go on. With the last cents, its run would end at once, and
 * the person would be asked the same again.
 */
export function isUsedUp(engine: MissionsEngine): boolean {
  return engine.norvRemaining() <= 0 || !canSpendMore(engine.store);
}

/**
 * Pauses the mission's tasks and asks the person. Also pauses tasks that a person continued during a hold. `runningEur`
 * are costs that the card must include although they are booked only when the run has ended.
 */
export function budgetStop(engine: MissionsEngine, mission: Mission, runningEur = 0): void {
  const { store, tasks } = engine;
  for (const { taskId, status } of mission.steps) {
    const task = taskId && status === 'running' ? store.taskHead(taskId) : null;
    if (task && TO_PAUSE.includes(task.status)) {
      attempt('Auftrag anhalten', () => tasks.pause(task.id, HELD));
    }
  }
  const current = readActive(store, mission.id);
  if (!current) return;
  const costEur = current.costEur + runningEur;
  postCheck(engine, current, {
    kind: 'budget',
    stepId: null,
    title: 'Kostengrenze erreicht',
    text: `${engine.norvLimitNote(current.chatId, runningEur)} Laufende Schritte sind angehalten; „Weiter“ geht, sobald wieder Rest da ist. Das Vorhaben hat bisher ${fmtEur(costEur)} gekostet.`,
    costEur: Math.round(costEur * 100) / 100,
  });
}

/**
 * Continues the blocked steps and those that the hold has paused. Steps that a person has paused stay so. Call after
 * the person answered the `budget` card with "Weiter".
 */
export function releaseHold(engine: MissionsEngine, missionId: string): void {
  continueTasks(engine, missionId, (task) => task.status === 'blocked' || isPausedByHold(task));
}

/**
 * Continues tasks that are still paused although the hold is over. This happens if the daemon stopped right after
 * "Weiter", or if a harness took longer than the hold to pause.
 */
export function continueHeld(engine: MissionsEngine, missionId: string): void {
  const mission = readActive(engine.store, missionId);
  if (!mission || isHeld(engine, mission)) return;
  continueTasks(engine, missionId, isPausedByHold);
}

function isPausedByHold({ status, waitsFor }: Task): boolean {
  return status === 'paused' && waitsFor === HELD.waitsFor;
}

/** Checks the cost limit when a step's task has changed or reported new costs. */
export function checkCosts(engine: MissionsEngine, { id: taskId, status, costEur }: Task): void {
  const { store, tasks, missions } = engine;
  const running = runningStepOfTask(store, taskId);
  const mission = running && readActive(store, running.missionId);
  if (!mission) return;
  const estimateEur = Math.max(0, costEur - (taskCosts(store, [taskId]).get(taskId) ?? 0));
  if (status === 'paused') {
    continueHeld(engine, mission.id);
  } else if (engine.norvRemaining() - estimateEur <= 0) {
    budgetStop(engine, mission, estimateEur);
  } else if (status === 'blocked' && !tasks.running(taskId)) {
    // A task can become blocked without a run. No run then reports its end, so report it here.
    missions.taskEnded(taskId);
  }
}

function hasBudgetCard({ store }: MissionsEngine, mission: Mission): boolean {
  return openChecks(store, mission).some(({ card }) => card.kind === 'budget');
}

function continueTasks(engine: MissionsEngine, missionId: string, isWaiting: (task: Task) => boolean): void {
  const { store, tasks } = engine;
  for (const { id: stepId, taskId, status } of readActive(store, missionId)?.steps ?? []) {
    const task = taskId && status === 'running' ? store.task(taskId) : null;
    if (!task || !isWaiting(task)) continue;
    attempt('Auftrag fortsetzen', () => {
      // The hold may have stopped a run right after an answer had ended its wait. Repeat the answer, so that it is not
      // lost.
      const answers = answersInLastRun(store, task.id).map((card) => `${answerHeading(card)} ${card.answer}`);
      const prompt = sections(...new Set([...answers, ...heldPrompts(store, stepId)]));
      if (!prompt) {
        tasks.resume(task.id);
        return;
      }
      store.transaction(() => {
        setStep(store, stepId, { held_prompts: null });
        queuePrompt(store, task.id, { from: 'norv', text: prompt });
      });
      tasks.start(task.id, prompt);
    });
  }
}
