/*
 * Lists an agent's first eight tasks with title, cost and status, each linking to the task's own
 * page. The tasks come from the store, grouped by agent, and are shown in the order tasksByAgent
 * gives them. Nothing is loaded or changed here.
 */
import type { Agent } from '@norv/shared/records/agent';
import { formatEuro } from '../../../client/format.ts';
import { routeHash } from '../../../client/router.ts';
import { tasksByAgent } from '../../../client/rules/chats.ts';
import { useTasksView } from '../../../client/selectors.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { ArrowRightIcon } from '../../../ui/icons.ts';
import { CostsOnly, MonoNumber, SectionCard } from '../../../widgets/page.tsx';
import { TaskStatusBadge } from '../../../widgets/records/task-words.tsx';

/**
 * Upper limit of rows. An agent with 12 tasks shows 8, and one with 3 shows 3, because slice stops
 * at the end of the list.
 */
const SHOWN = 8;

/** The agent's latest tasks. Renders nothing before the first one. */
export function RecentTasksCard({ agent }: { agent: Agent }) {
  // Undefined for an agent without tasks, and also while the app state isn't loaded, as the empty
  // list then has no group for it.
  const tasks = useAppStore(({ app }) => tasksByAgent(app?.tasks ?? emptyList).get(agent.id));
  // Decides only about the link to the full list; the rows are links either way.
  const hasTasksView = useTasksView();
  // Covers both undefined and an empty list, so no card with just a heading appears.
  if (!tasks?.length) return null;

  return (
    <SectionCard
      title="Letzte Aufträge"
      action={
        hasTasksView && (
          <Button asChild size="sm" variant="ghost">
            <a href={routeHash({ section: 'tasks' })}>
              Alle
              <ArrowRightIcon aria-hidden />
            </a>
          </Button>
        )
      }
    >
      <ul className="-mx-2 -mb-2">
        {tasks.slice(0, SHOWN).map((task) => (
          <li key={task.id}>
            <a
              href={routeHash({ section: 'tasks', id: task.id })}
              className="ui-row min-h-9 items-center gap-x-3 rounded-control px-2 py-1 hover:bg-quiet pointer-coarse:min-h-11"
            >
              <span className="ui-row-text truncate">{task.title}</span>
              <CostsOnly>
                <MonoNumber className="flex-none">{formatEuro(task.costEur)}</MonoNumber>
              </CostsOnly>
              <TaskStatusBadge task={task} className="flex-none" />
            </a>
          </li>
        ))}
      </ul>
    </SectionCard>
  );
}
