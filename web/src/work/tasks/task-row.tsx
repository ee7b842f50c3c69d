import type { Task } from '@norv/shared/records/task';
import { memo, type ReactNode } from 'react';
import { formatEuro, formatShortDate } from '../../client/format.ts';
import { routeHash } from '../../client/router.ts';
import { selectAgent, selectProject } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { FolderIcon } from '../../ui/icons.ts';
import { CostsOnly, MonoNumber } from '../../widgets/page.tsx';
import { TaskStatusBadge, useTaskWords } from '../../widgets/records/task-words.tsx';

export interface TaskRowProps {
  task: Task;
  /** Omits the project's name, for lists of a single project. */
  withoutProject?: boolean;
}

/** A task in a list, as a link to its detail. */
export const TaskRow = memo(function TaskRow({ task, withoutProject }: TaskRowProps) {
  const agent = useAppStore((state) => selectAgent(state, task.agentId));
  const project = useAppStore((state) =>
    withoutProject ? undefined : selectProject(state, task.projectId ?? null),
  );
  const { plan } = task;
  const parts: ReactNode[] = [
    agent?.name,
    project && (
      <>
        <FolderIcon aria-hidden className="mr-1 inline size-3 align-[-0.1em]" />
        {project.name}
      </>
    ),
    latestNews({ ...task, step: useTaskWords(task).step }),
  ].filter(Boolean);

  return (
    <a
      href={routeHash({ section: 'tasks', id: task.id })}
      className="ui-row min-h-14 items-center gap-x-3 gap-y-1 rounded-control px-2 py-2 [contain-intrinsic-height:auto_3.5rem] [content-visibility:auto] hover:bg-quiet"
    >
      <AgentAvatar agent={agent} status={false} size="lg" className="max-xs:hidden" />
      <span className="ui-row-text grid">
        <span className="truncate text-head font-medium">{task.title}</span>
        <span className="truncate text-label text-text-3">
          {parts.map((part, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the parts of one line have a fixed order
            <span key={index}>
              {index > 0 && ' · '}
              {part}
            </span>
          ))}
        </span>
      </span>
      <span className="flex flex-none items-center gap-3 max-lg:hidden">
        {plan.length > 0 && (
          <MonoNumber title="Erledigte Schritte des Plans">
            {plan.filter(({ done }) => done).length}/{plan.length}
          </MonoNumber>
        )}
        <CostsOnly>
          <MonoNumber className="w-16 text-right">{formatEuro(task.costEur)}</MonoNumber>
        </CostsOnly>
      </span>
      {/* A fixed width, so that the columns after the status are aligned. */}
      <span className="flex flex-none lg:w-32">
        <TaskStatusBadge task={task} />
      </span>
    </a>
  );
});

/** The reason why a task has stopped, its current step, or the time of its last change. */
function latestNews({ status, hint, step, finished, updated }: Task): string | null {
  if (status === 'blocked' || status === 'paused') return hint;
  if (step) return step;
  return status === 'done' ? `fertig ${formatShortDate(finished ?? updated)}` : formatShortDate(updated);
}
