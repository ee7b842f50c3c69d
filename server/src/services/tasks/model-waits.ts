/** Tasks that were cut off because the model could not be reached. They wait (`waitsFor: 'model'`), and try again. */

import { retryPauseMs } from '#base/retry-pauses.ts';
import { tellPeople } from '#services/announce.ts';
import { startObstacle } from '#services/routines/reasons.ts';
import { GO_ON_WHERE_CUT_OFF } from './prompts.ts';
import type { TasksEngine } from './state.ts';
import { isAssigned } from './status.ts';

const GO_ON = `Das Modell war eine Weile nicht erreichbar. ${GO_ON_WHERE_CUT_OFF}`;
/** People are told of a wait when this attempt has failed, too. */
const TOLD_AFTER = 2;
/** A run with this many tool calls has worked again, so its next pause is as short as after a first failure. */
const STEPS_OF_WORK = 10;

/** Starts the tasks whose pause is over. Call it each minute. A task starts only if it is still waiting. */
export function resumeWaitingForModel(engine: TasksEngine): void {
  const { now, store, tasks } = engine;
  const { modelAttempts, active } = tasks.state;
  const waiting = store.waitingTasks('model');
  for (const id of modelAttempts.keys()) {
    const isOver = tasks.busy(id)
      ? (active.get(id)?.context.toolSteps ?? 0) >= STEPS_OF_WORK
      : !waiting.some((task) => task.id === id);
    if (isOver) modelAttempts.delete(id);
  }
  for (const task of waiting) {
    const agent = task.agentId && store.agent(task.agentId);
    if (!agent || !isAssigned(task) || tasks.busy(task.id)) continue;
    const attempts = modelAttempts.get(task.id) ?? 0;
    if (now().getTime() - Date.parse(task.updated) < retryPauseMs(attempts + 1)) continue;
    // Without quota or budget the run would end blocked, although there may be both in the morning.
    if (startObstacle(engine, task, agent) !== null) continue;
    if (attempts === TOLD_AFTER) {
      const text = `„${task.title}“ wartet, weil das Modell nicht antwortet, und geht von selbst weiter.`;
      tellPeople(engine, task.chatId, text, { taskId: task.id });
    }
    modelAttempts.set(task.id, attempts + 1);
    tasks.start(task.id, GO_ON, { onlyIfWaitingFor: 'model' });
  }
}
