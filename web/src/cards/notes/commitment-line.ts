import type { CardOf } from '@norv/shared/records/cards';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';
import { formatDateTime } from '../../client/format.ts';
import { differsFromGermanClock } from '../german-clock.ts';

/**
 * The line below an agent's promise: what became of it, why it waits, or when the agent comes back. `anyTask` stands for
 * a task that the page doesn't know.
 */
export function commitmentLine(
  { status, hint, trigger, due }: CardOf<'commitment'>,
  task: Pick<Task, 'title' | 'status'> | undefined,
  anyTask: string,
): string | null {
  if (status !== 'open') return hint || (status === 'fulfilled' ? 'Erledigt.' : null);
  // A person may have resumed the stuck task since the agent could not start. The promise then waits for its end again.
  const isWorking = trigger === 'task' && task && isUnfinished(task) && task.status !== 'blocked';
  if (hint && !isWorking) return `Wartet: ${hint}`;
  const occasion =
    trigger === 'task' ? `sobald „${task?.title ?? anyTask}“ fertig ist` : due && `am ${momentHere(due)}`;
  return `Meldet sich von selbst${occasion ? `, ${occasion}` : ''}.`;
}

/** The agent's words above the card name the German time, so the card says when its own time is another one. */
function momentHere(due: string): string {
  return `${formatDateTime(due)}${differsFromGermanClock(new Date(due)) ? ' (deine Ortszeit)' : ''}`;
}
