/**
 * Gives an outside computer to one external task at a time, so that the run folders of two senders are never mounted
 * into the same container.
 */

import { nullOnAbort } from '#base/async/null-on-abort.ts';
import type { OutsideMounts, TaskState } from './state.ts';

export const OUTSIDE_WAIT = 'wartet auf laufenden Auftrag von außen';

/**
 * Waits until the task may use the computer with this key, or until `stop` is aborted. Tasks are served in the order of
 * their arrival. Calls `onWait` once if the task has to wait.
 */
export async function takeOutsideTurn(
  { outsideTurn }: TaskState,
  key: string,
  taskId: string,
  stop: AbortSignal,
  onWait: () => void,
): Promise<void> {
  let hasWaited = false;
  while (!stop.aborted) {
    const holder = outsideTurn.get(key);
    if (holder?.taskId === taskId) return;
    if (!holder) {
      let release = () => {};
      const done = new Promise<void>((resolve) => {
        release = resolve;
      });
      outsideTurn.set(key, { taskId, done, release });
      return;
    }
    if (!hasWaited) onWait();
    hasWaited = true;
    await nullOnAbort(holder.done, stop);
  }
}

/** Removes the task's mounts and lets the next task use the computer. Can be called repeatedly. */
export function endOutsideTurn({ outsideTurn, outsideMounts }: TaskState, taskId: string): void {
  outsideMounts.delete(taskId);
  for (const [key, turn] of outsideTurn) {
    if (turn.taskId !== taskId) continue;
    outsideTurn.delete(key);
    turn.release();
  }
}

export function mountsOf({ outsideMounts }: TaskState, key: string): OutsideMounts[] {
  return [...outsideMounts.values()].filter((mounts) => mounts.key === key);
}
