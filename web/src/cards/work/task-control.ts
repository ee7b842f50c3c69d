import type { Task } from '@norv/shared/records/task';
import { api } from '../../client/api/index.ts';
import { taskKey, useWish } from '../../client/wishes/index.ts';

export interface TaskControl {
  /** Whether a request is on its way, so that nobody can change their mind at the moment. */
  busy: boolean;
  canPause: boolean;
  canResume: boolean;
  pause: () => void;
  resume: () => void;
  cancel: () => void;
}

/**
 * The requests of a task's buttons. While a pause or a continuation waits for the connection, its opposite is offered,
 * which takes its place. Put a `WishNote` about the task beside the buttons: it also shows failures.
 */
export function useTaskControl({ id, status }: Pick<Task, 'id' | 'status'>): TaskControl {
  const wish = useWish(taskKey(id));
  const waiting = wish?.state === 'waiting' ? wish.name : null;
  const isStopped = status === 'paused' || status === 'blocked';
  const send = (call: (id: string) => Promise<Task>) => () => void call(id).catch(() => {});
  return {
    busy: wish?.state === 'sending',
    canPause: waiting === 'Fortsetzen' || (status === 'running' && waiting !== 'Anhalten'),
    canResume: waiting === 'Anhalten' || (isStopped && waiting !== 'Fortsetzen'),
    pause: send(api.pause),
    resume: send(() => api.resume(id, status === 'done')),
    cancel: send(api.cancel),
  };
}
