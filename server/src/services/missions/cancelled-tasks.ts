/** Cancels the tasks of stopped missions and of replaced attempts, so that nobody resumes them beside the new ones. */

import { textsOf } from '@norv/shared/json';
import { isUnfinished } from '@norv/shared/tasks';
import { attempt } from '#db/attempt.ts';
import type { Store } from '#db/store/index.ts';
import { readActive, stepOfTask } from './rows.ts';
import type { MissionsEngine } from './state.ts';

/** The key-value entry that lists the tasks which still have to be cancelled. */
const CANCEL_KEY = 'mission:cancel';
const REPLACED = 'Das Vorhaben macht das mit einem neuen Auftrag.';

/** Call in the transaction that stops the mission or replaces the attempts. `cancelOldTasks` then cancels the tasks. */
export function cancelLater(store: Store, taskIds: readonly string[]): void {
  if (taskIds.length > 0) store.writeSetting(CANCEL_KEY, JSON.stringify([...oldTasks(store), ...taskIds]));
}

/** Cancels the listed tasks. Also called at start-up, because the daemon may have stopped in between. */
export function cancelOldTasks(engine: MissionsEngine): void {
  const { store, tasks } = engine;
  const taskIds = oldTasks(store);
  if (taskIds.length === 0) return;
  const unfinished = () =>
    taskIds.filter((taskId) => {
      const task = store.taskHead(taskId);
      return task !== null && isUnfinished(task);
    });
  for (const taskId of unfinished()) {
    const isReplaced = readActive(store, stepOfTask(store, taskId)?.missionId ?? '') !== null;
    attempt('Auftrag abbrechen', () => tasks.cancel(taskId, isReplaced ? REPLACED : undefined));
  }
  const left = unfinished();
  if (left.length === 0) store.deleteSetting(CANCEL_KEY);
  else store.writeSetting(CANCEL_KEY, JSON.stringify(left));
}

function oldTasks(store: Store): string[] {
  const value: unknown = JSON.parse(store.readSetting(CANCEL_KEY)?.value ?? '[]');
  return textsOf(value);
}
