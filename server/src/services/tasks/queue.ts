/** The run queues. Runs of one task follow each other, and runs of different tasks proceed side by side. */

import { ifStorable } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { endOutsideTurn } from './outside-turn.ts';
import { externalHoldKey, queuePrompt, recoverQueuedPrompts, type WaitingPrompt } from './prompts.ts';
import { work } from './run/index.ts';
import type { StartOptions } from './types.ts';

export function start(
  engine: Engine,
  taskId: string,
  text: string,
  { onlyIfWaiting, from = 'norv' }: StartOptions,
): void {
  const { store, externalBudget } = engine;
  const { state } = engine.tasks;
  const prompt: WaitingPrompt = { from, text };
  const queuedAt = engine.now().getTime();
  const previous = state.queues.get(taskId);
  ifStorable(() => {
    if (!previous) recoverQueuedPrompts(store, taskId, prompt);
    // A conditional run may never happen, and its prompt must not reach a later one.
    if (onlyIfWaiting === undefined) queuePrompt(store, taskId, prompt);
  });

  const tail: Promise<void> = (previous ?? Promise.resolve())
    .then(async () => {
      if (onlyIfWaiting !== undefined && !isWaitingFor(engine, taskId, onlyIfWaiting)) return;
      await work(engine, taskId, prompt, queuedAt);
    })
    .catch((error) => console.error('[norvd] Arbeitslauf fehlgeschlagen', error))
    .then(() => {
      // The share is given back only now, when the run's costs are booked.
      externalBudget.release(externalHoldKey(taskId));
      endOutsideTurn(state, taskId);
      if (state.queues.get(taskId) === tail) state.queues.delete(taskId);
    });
  state.queues.set(taskId, tail);
}

function isWaitingFor({ store }: Engine, taskId: string, step: string): boolean {
  const task = store.task(taskId);
  return task?.status === 'waiting' && task.step === step;
}
