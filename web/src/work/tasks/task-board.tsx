/*
 * Draws tasks as a board with one column per group of statuses. `TASK_COLUMNS` decides both the
 * order of the columns and which statuses share one, and the board filters the same list of tasks
 * once for each. The cards look up their agent in the store themselves, so the board needs nothing
 * but the tasks.
 */
import type { Task, TaskStatus } from '@norv/shared/records/task';
import { memo } from 'react';
import { formatEuro } from '../../client/format.ts';
import { routeHash } from '../../client/router.ts';
import { selectAgent } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { cx } from '../../ui/cx.ts';
import { CostsOnly, MonoNumber } from '../../widgets/page.tsx';
import { useTaskWords } from '../../widgets/records/task-words.tsx';

export interface TaskColumn {
  /**
   * Also becomes part of the heading's element id, by which the section gets its accessible name,
   * so it has to be unique on the board.
   */
  id: 'new' | 'running' | 'waiting' | 'blocked' | 'done';
  label: string;
  /**
   * A status has to be in exactly one column: in two, the task would appear twice, and in none, it
   * would be missing from the board without an error.
   */
  statuses: readonly TaskStatus[];
}

/** The columns of the board; every status is in one of them. */
export const TASK_COLUMNS: readonly TaskColumn[] = [
  { id: 'new', label: 'Neu', statuses: ['new'] },
  { id: 'running', label: 'Läuft', statuses: ['running'] },
  { id: 'waiting', label: 'Wartet', statuses: ['waiting'] },
  { id: 'blocked', label: 'Blockiert', statuses: ['blocked', 'paused'] },
  { id: 'done', label: 'Fertig', statuses: ['done', 'cancelled'] },
];

/** Shows the tasks in columns by status. */
export function TaskBoard({ tasks }: { tasks: readonly Task[] }) {
  return (
    <div className="flex min-h-0 flex-1 gap-3 overflow-x-auto p-3 md:p-4">
      {TASK_COLUMNS.map(({ id, label, statuses }) => {
        // Filtering keeps the order of `tasks`, so the caller decides how the cards are sorted
        // within a column. An empty column stays, with a count of 0.
        const shown = tasks.filter(({ status }) => statuses.includes(status));
        return (
          <section
            key={id}
            aria-labelledby={`column-${id}`}
            className="flex w-72 flex-none flex-col md:w-auto md:max-w-96 md:min-w-52 md:flex-1"
          >
            <header className="flex flex-none items-center gap-2 px-1 pb-2">
              <h2 id={`column-${id}`} className="text-ui font-medium">
                {label}
              </h2>
              <MonoNumber>{shown.length}</MonoNumber>
            </header>
            <div className="grid min-h-24 flex-1 content-start gap-2 overflow-y-auto rounded-card bg-side p-2">
              {shown.map((task) => (
                <TaskBoardCard key={task.id} task={task} />
              ))}
            </div>
          </section>
        );
      })}
    </div>
  );
}

/** A task on the board, as a link to its detail. */
const TaskBoardCard = memo(function TaskBoardCard({ task }: { task: Task }) {
  // `memo` skips a card whose `task` is the same object as before, so a changed task has to arrive
  // as a new object. The agent comes from the store, and a change to it still reaches the card. It
  // may be undefined, and the name is then left blank.
  const agent = useAppStore((state) => selectAgent(state, task.agentId));
  const { status } = task;
  const { step } = useTaskWords(task);
  // A blocked or paused task shows its hint instead of a step. There is no fallback between the
  // two: a paused task without a hint shows no line, even if it has a step.
  const news = status === 'blocked' || status === 'paused' ? task.hint : step;
  return (
    <a
      href={routeHash({ section: 'tasks', id: task.id })}
      className="grid gap-1.5 rounded-control border border-line bg-raised p-3 [contain-intrinsic-height:auto_5.5rem] [content-visibility:auto] hover:border-line-strong"
    >
      <span className="text-ui font-medium wrap-anywhere">{task.title}</span>
      {news && (
        <span
          className={cx(
            'line-clamp-2 text-label wrap-anywhere',
            status === 'blocked' ? 'text-blocked' : 'text-text-3',
          )}
        >
          {news}
        </span>
      )}
      <span className="mt-1 flex items-center gap-1.5 text-label text-text-3">
        <AgentAvatar agent={agent} status={false} size="xs" />
        <span className="min-w-0 flex-1 truncate">{agent?.name}</span>
        <CostsOnly>
          <MonoNumber>{formatEuro(task.costEur)}</MonoNumber>
        </CostsOnly>
      </span>
    </a>
  );
});
