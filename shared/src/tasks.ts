import type { Task } from './records/task.ts';

/** Neither done nor cancelled: a task that is blocked or paused can still go on. */
export function isUnfinished({ status }: Pick<Task, 'status'>): boolean {
  return status !== 'done' && status !== 'cancelled';
}
