/** The run queues of the tasks. Runs of one task never overlap, and runs of different tasks are independent. */

import type { TaskWait } from '@norv/shared/records/task';
import { actingWish } from '#base/acting-person.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { isDelayed } from '../message-age.ts';
import { endOutsideTurn } from './outside-turn.ts';
import { externalHoldKey, isQueued, promptsForRun, queuePrompt, type WaitingPrompt } from './prompts.ts';
import { work } from './run/index.ts';
import type { TasksEngine } from './state.ts';
import { readSupplements } from './supplements/list.ts';
import type { StartOptions } from './types.ts';

export function start(
  engine: TasksEngine,
  taskId: string,
  text: string,
  { onlyIfWaitingFor, from = 'norv', card }: StartOptions,
): void {
  const { store, externalBudget } = engine;
  const { state } = engine.tasks;
  const queuedAt = engine.now();
  const prompt: WaitingPrompt = { from, text, card };
  if (from !== 'norv') {
    const writtenAt = actingWish()?.wanted ?? queuedAt.getTime();
    prompt.written = new Date(writtenAt).toISOString();
    if (isDelayed(queuedAt.getTime() - writtenAt)) prompt.isDelayed = true;
  }
  let isStored = false;
  // Do not store the prompt of a conditional run. It may never start, and a later run must not get its prompt.
  if (onlyIfWaitingFor === undefined && text.trim()) {
    skipDuringOutage(() => {
      queuePrompt(store, taskId, prompt);
      isStored = true;
    });
  }

  void state.queues.run(taskId, async () => {
    try {
      if (onlyIfWaitingFor !== undefined && !isWaitingFor(engine, taskId, onlyIfWaitingFor)) return;
      // An earlier run has read the prompt, or has used the approval of which it tells.
      if (isStored && !isQueued(store, taskId, prompt)) return;
      if (!text.trim() && isFinished(engine, taskId)) return;
      await work(engine, taskId, prompt, queuedAt.getTime());
    } catch (error) {
      console.error('[norvd] Arbeitslauf fehlgeschlagen', error);
    } finally {
      // Release the budget share only now, after the run's costs are booked.
      externalBudget.release(externalHoldKey(taskId));
      endOutsideTurn(state, taskId);
    }
  });
}

function isWaitingFor({ store }: TasksEngine, taskId: string, waitsFor: TaskWait): boolean {
  const task = store.task(taskId);
  return task?.status === 'waiting' && task.waitsFor === waitsFor;
}

/** Whether the task is done and nothing has been written for it since. */
function isFinished({ store }: TasksEngine, taskId: string): boolean {
  if (store.task(taskId)?.status !== 'done') return false;
  const prompts = promptsForRun(store, taskId, { from: 'norv', text: '' });
  return prompts.length === 0 && readSupplements(store, taskId).length === 0;
}
