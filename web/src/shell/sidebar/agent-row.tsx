/*
 * Renders one agent in the sidebar as a link with avatar, name, project and a status dot. The
 * parent passes only an id and a few plain values, and the row selects the rest from the store
 * itself. Its selectors reduce the state to what is displayed, and the same values feed the
 * visible text, the tooltip and the dot. The project text comes from the agent's active project
 * task, which selectProjectWork looks up.
 */
import type { Agent, AgentStatus } from '@norv/shared/records/agent';
import { departmentPath } from '@norv/shared/team/departments';
import { memo } from 'react';
import { byId } from '../../client/lookup.ts';
import type { Route } from '../../client/router.ts';
import { activeProjectTask } from '../../client/rules/chats.ts';
import { selectAgent, selectAgentStatus, selectDirectChat } from '../../client/selectors.ts';
import { type ClientState, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { StatusDot } from '../../ui/display/badge.tsx';
import { DepartmentIcon, useDepartments } from '../../widgets/departments/departments.tsx';
import { agentStatusLabels, PrivacyMarks } from '../../widgets/records/status.tsx';
import { selectOtherDecider } from '../../widgets/records/task-words.tsx';
import { SidebarLink } from './link.tsx';

/**
 * Keep these props primitive: memo compares them shallowly, and an object or function created in
 * the parent's render would defeat it.
 */
export interface SidebarAgentRowProps {
  agentId: string;
  active: boolean;
  isNew: boolean;
  /** Shows the agent's department, for the flat list. */
  tagged?: boolean;
  /**
   * Passed on to the link; left undefined for rows that are not in a nested group.
   */
  level?: number;
}

/** The row of an agent with its current activity. Each row subscribes only to its own agent. */
export const SidebarAgentRow = memo(function SidebarAgentRow({
  agentId,
  active,
  isNew,
  tagged,
  level,
}: SidebarAgentRowProps) {
  const agent = useAppStore((state) => selectAgent(state, agentId));
  const chat = useAppStore((state) => selectDirectChat(state, agentId));
  // Undefined while the agent is missing, which the check before the return relies on.
  const status = useAppStore((state) => agent && selectAgentStatus(state, agent));
  // Selects the name instead of the whole result, so the selected value stays equal as long as the
  // name does, even if the lookup returns a new object.
  const project = useAppStore((state) => selectProjectWork(state, agentId)?.project.name);
  // Set only while the project task is waiting: the other person who decides, or 'dich' if
  // selectOtherDecider finds nobody.
  const waitsFor = useAppStore((state) => {
    const task = selectProjectWork(state, agentId)?.task;
    return task?.status === 'waiting' ? (selectOtherDecider(state, task) ?? 'dich') : undefined;
  });
  // Has to stay below the hooks, which must run in the same order on each render.
  if (!agent || !status) return null;
  // Without a direct chat there is no chat to open, so the row leads to the agent's page.
  const to: Route = chat ? { section: 'chats', id: chat.id } : { section: 'agents', id: agentId };
  return (
    <SidebarLink
      to={to}
      label={agent.name}
      title={`${agent.name} — ${doing(status, project, waitsFor)}`}
      icon={<AgentAvatar agent={agent} size="sm" status={false} />}
      active={active}
      strong={isNew}
      level={level}
      trailing={
        <>
          {tagged && <DepartmentMark agent={agent} />}
          <StateDot status={status} isNew={isNew} />
        </>
      }
    >
      {agent.name}
      {isNew && <span className="sr-only">, neue Nachricht</span>}
      <PrivacyMarks agent={agent} className="ml-1.5 align-[-1px]" />
      {project && (waitsFor || status !== 'waiting') && (
        <span className="ml-2 font-normal text-text-3">in {project}</span>
      )}
    </SidebarLink>
  );
});

/**
 * Undefined before the app state is loaded, and when the lookup finds no active project task.
 */
function selectProjectWork({ app }: ClientState, agentId: string) {
  return app ? activeProjectTask(agentId, app.tasks, app.projects) : undefined;
}

/**
 * For project 'Garten', waitsFor 'dich' gives "wartet auf dich in Garten", and status 'working'
 * without waitsFor gives "arbeitet in Garten". A waiting agent whose project task is not waiting
 * gets the general label, since it is not the project that waits. The row shows its "in …" text
 * under the same condition.
 */
function doing(status: AgentStatus, project: string | undefined, waitsFor: string | undefined): string {
  if (project && waitsFor) return `wartet auf ${waitsFor} in ${project}`;
  return project && status !== 'waiting' ? `arbeitet in ${project}` : agentStatusLabels[status];
}

interface StateDotProps {
  status: AgentStatus;
  isNew: boolean;
}

/** The agent's most urgent status as a dot. */
function StateDot({ status, isNew }: StateDotProps) {
  // The order of these checks is the priority: a new message gives way to waiting and working, but
  // covers up blocked. An agent that is blocked and has a new message shows the accent dot.
  if (status === 'waiting') return <StatusDot tone="waiting" />;
  if (status === 'working') return <StatusDot tone="working" pulse />;
  if (isNew) return <StatusDot tone="accent" title="Neue Nachricht" />;
  return status === 'blocked' ? <StatusDot tone="blocked" /> : null;
}

/**
 * Renders nothing if the agent's department is not found in the list.
 */
function DepartmentMark({ agent }: { agent: Agent }) {
  const departments = useDepartments();
  const department = byId(departments, agent.departmentId);
  if (!department) return null;
  return (
    <span title={departmentPath(department.id, departments)} className="[&>.lucide]:size-3.5">
      <DepartmentIcon department={department} />
    </span>
  );
}
