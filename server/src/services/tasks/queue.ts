/** The run queues of the tasks. Runs of one task never overlap, and runs of different tasks are independent. */

import { skipDuringOutage } from '#db/outage.ts';
import { endOutsideTurn } from './outside-turn.ts';
import { externalHoldKey, queuePrompt, recoverQueuedPrompts, type WaitingPrompt } from './prompts.ts';
import { work } from './run/index.ts';
import type { TasksEngine } from './state.ts';
import type { StartOptions } from './types.ts';

export function start(
  engine: TasksEngine,
  taskId: string,
  text: string,
  { onlyIfWaiting, from = 'norv' }: StartOptions,
): void {
  const { store, externalBudget } = engine;
  const { state } = engine.tasks;
  const prompt: WaitingPrompt = { from, text };
  const queuedAt = engine.now().getTime();
  skipDuringOutage(() => {
    if (!state.queues.has(taskId)) recoverQueuedPrompts(store, taskId, prompt);
    // Do not store the prompt of a conditional run. It may never start, and a later run must not get its prompt.
    if (onlyIfWaiting === undefined) queuePrompt(store, taskId, prompt);
  });

  void state.queues.run(taskId, async () => {
    try {
      if (onlyIfWaiting !== undefined && !isWaitingFor(engine, taskId, onlyIfWaiting)) return;
      await work(engine, taskId, prompt, queuedAt);
    } catch (error) {
      console.error('[norvd] Arbeitslauf fehlgeschlagen', error);
    } finally {
      // Release the budget share only now, after the run's costs are booked.
      externalBudget.release(externalHoldKey(taskId));
      endOutsideTurn(state, taskId);
    }
  });
}

function isWaitingFor({ store }: TasksEngine, taskId: string, step: string): boolean {
  const task = store.task(taskId);
  return task?.status === 'waiting' && task.step === step;
}
