/*
 * Shows the tasks from the store as a list or a board, after narrowing them by agent and
 * department. Both views receive the same filtered array, so switching between them keeps the two
 * filters. The list then narrows once more by tab, and that choice is its own state. The chosen
 * view is also written to storage, from which the next mount reads it.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Project } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';
import { ALL_DEPARTMENTS, departmentMatches, taskDepartmentId } from '@norv/shared/team/departments';
import { useMemo, useState } from 'react';
import { readStorage, writeStorage } from '../../client/storage.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Select } from '../../ui/controls/select.tsx';
import { LayoutListIcon, ListChecksIcon, SquareKanbanIcon } from '../../ui/icons.ts';
import { DepartmentFilter } from '../../widgets/departments/department-filter.tsx';
import { useDepartmentFilter, useDepartments } from '../../widgets/departments/departments.tsx';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { EmptyState, MonoNumber, PageHeader } from '../../widgets/page.tsx';
import { TASK_COLUMNS, TaskBoard, type TaskColumn } from './task-board.tsx';
import { TaskRow } from './task-row.tsx';

/**
 * Wider than the tabs: it also admits the id of the first board column, for which TABS has no
 * entry.
 */
type Section = 'open' | 'all' | TaskColumn['id'];

/** The tabs of the list and their tasks. New tasks have no tab of their own. */
const TABS: readonly { id: Section; label: string; includes: (task: Task) => boolean }[] = [
  { id: 'open', label: 'Offen', includes: isUnfinished },
  ...TASK_COLUMNS.slice(1).map(({ id, label, statuses }) => ({
    id,
    label,
    // A column can cover several statuses, so a tab holds the tasks of each status that its column
    // lists.
    includes: ({ status }: Task) => statuses.includes(status),
  })),
  { id: 'all', label: 'Alle', includes: () => true },
];

/**
 * Shares the value space of the agent ids in the select, so no agent may have this id.
 */
const ALL_AGENTS = '__all__';
const VIEW_KEY = 'norv.tasks.view';
type View = 'list' | 'board';

/** All background work that the person may see, as a list or a board. */
export function TasksOverview() {
  // The shared emptyList keeps its identity between renders. A new array here would count as a
  // changed dependency of the useMemo in useFiltered and make it filter again.
  const tasks = useAppStore<readonly Task[]>(({ app }) => app?.tasks ?? emptyList);
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  // Only the exact stored value 'board' opens the board; a missing or unknown value gives the
  // list. The function form reads storage at mount, not on each render.
  const [view, setView] = useState<View>(() => (readStorage(VIEW_KEY) === 'board' ? 'board' : 'list'));
  const [agentId, setAgentId] = useState(ALL_AGENTS);
  const [department, setDepartment] = useDepartmentFilter('tasks');
  const matches = useFiltered(tasks, agentId, department);

  function changeView(next: View): void {
    setView(next);
    writeStorage(VIEW_KEY, next);
  }

  // The empty state depends on the unfiltered tasks. If tasks exist but the filters match none,
  // the chosen view is still rendered, and the list shows its own short text.
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <PageHeader
        title="Aufträge"
        subtitle="Echte Arbeit mit Plan, Kosten und Ergebnis"
        wrapActions
        actions={
          <>
            <DepartmentFilter
              value={department}
              onChange={setDepartment}
              compact
              className="w-44 max-md:w-32"
            />
            {agents.length > 1 && (
              <Select
                label="Nach Agent filtern"
                size="sm"
                value={agentId}
                onChange={setAgentId}
                options={[
                  { value: ALL_AGENTS, label: 'Alle Agenten' },
                  ...agents.map(({ id, name }) => ({ value: id, label: name })),
                ]}
                className="w-40 max-md:w-32"
              />
            )}
            <SegmentedChoice<View>
              label="Ansicht"
              size="sm"
              value={view}
              onChange={changeView}
              options={[
                { value: 'list', title: 'Liste', label: <LayoutListIcon aria-label="Liste" /> },
                { value: 'board', title: 'Board', label: <SquareKanbanIcon aria-label="Board" /> },
              ]}
            />
          </>
        }
      />
      {tasks.length === 0 ? (
        <EmptyState
          icon={<ListChecksIcon aria-hidden />}
          title="Noch keine Aufträge"
          text="Gib einem Agenten im Chat eine Aufgabe, die echte Arbeit braucht („Such mir …“, „Schreib …“) — daraus wird automatisch ein Auftrag mit Plan, Kosten und Ergebnis."
        />
      ) : view === 'board' ? (
        <TaskBoard tasks={matches} />
      ) : (
        <TaskList tasks={matches} />
      )}
    </div>
  );
}

/** The tasks that match both filters. The department of each agent and project is determined only once. */
function useFiltered(tasks: readonly Task[], agentId: string, department: string): readonly Task[] {
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  const departments = useDepartments();
  return useMemo(() => {
    // Lives for one run of the memo. A change of department, agents or projects starts with an
    // empty map, so no old answer can be reused.
    const known = new Map<string, boolean>();
    const isInDepartment = (task: Task) => {
      if (department === ALL_DEPARTMENTS) return true;
      // Tasks with the same agent and project share one answer: 50 tasks of agent a1 in project p1
      // need one lookup under "a1 p1". A task whose projectId is null gets the key "a1 null". This
      // holds only as long as a task's department follows from these two fields; if another one
      // begins to matter, it must join the key.
      const key = `${task.agentId} ${task.projectId}`;
      // With ?? a stored false counts as an answer. With || each task outside the department would
      // be worked out again.
      const answer =
        known.get(key) ??
        departmentMatches(taskDepartmentId(task, agents, projects), department, departments);
      known.set(key, answer);
      return answer;
    };
    // The agent is compared first, so no department is determined for tasks that this filter
    // already drops.
    return tasks.filter(
      (task) => (agentId === ALL_AGENTS || task.agentId === agentId) && isInDepartment(task),
    );
  }, [tasks, agentId, department, agents, projects, departments]);
}

function TaskList({ tasks }: { tasks: readonly Task[] }) {
  // Belongs to the list, so it returns to 'open' whenever the list is mounted again, for example
  // after a visit to the board.
  const [section, setSection] = useState<Section>('open');
  // A section without a tab would match nothing, because the optional call then gives undefined.
  // The numbers in the tabs are counted from tasks, not from shown, so they stay the same
  // whichever tab is chosen.
  const shown = tasks.filter((task) => TABS.find(({ id }) => id === section)?.includes(task));
  return (
    <>
      <div className="flex-none px-3 pt-3 md:px-4">
        <SegmentedChoice<Section>
          label="Aufträge nach Stand"
          size="sm"
          value={section}
          onChange={setSection}
          options={TABS.map(({ id, label, includes }) => ({
            value: id,
            label: (
              <>
                {label}
                {id !== 'all' && <MonoNumber className="ml-1.5">{tasks.filter(includes).length}</MonoNumber>}
              </>
            ),
          }))}
        />
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-2 py-2 md:px-3">
        {shown.map((task) => (
          <TaskRow key={task.id} task={task} />
        ))}
        {shown.length === 0 && (
          <p className="p-8 text-center text-ui text-text-3">Nichts in dieser Auswahl.</p>
        )}
      </div>
    </>
  );
}
