/**
 * Which department something belongs to, and what follows from it. Daemon and interface share these rules, so
 * that sidebar, filters, snapshot and prompts always agree. Every list keeps its order.
 */

import { isCeo } from './people.ts';

/** What the rules need of a department. They return the records they were given. */
export interface DepartmentRef {
  id: string;
  name: string;
  /** Null for a root department, else a root department: there are two levels. */
  parentId: string | null;
  leadId?: string | null;
}

export interface AgentRef {
  id: string;
  departmentId?: string | null;
  visibility?: string;
}

export interface ProjectRef {
  id: string;
  parentId: string | null;
  /** The id of the agent that leads the project. */
  lead: string | null;
  /** The project's own department; without one it inherits. */
  departmentId?: string | null;
}

export interface ChatRef {
  type: string;
  agentId: string | null;
  projectId?: string | null;
  group?: { leadId: string | null } | null;
}

export interface TaskRef {
  projectId?: string | null;
  agentId: string | null;
}

/** The two filters beside a department's id: everything, and what lies in no known department. */
export const ALL_DEPARTMENTS = 'all';
export const NO_DEPARTMENT = 'none';

/** The symbols that can be chosen for a department, in the order in which they are offered. */
export const DEPARTMENT_SYMBOLS = [
  'folder',
  'briefcase',
  'building-2',
  'rocket',
  'house',
  'heart',
  'user',
  'users',
  'code',
  'book-open',
  'wallet',
  'graduation-cap',
  'plane',
  'dumbbell',
  'music',
  'star',
] as const;
export type DepartmentSymbol = (typeof DEPARTMENT_SYMBOLS)[number];

/** Who can be made the lead: the department's agents without the CEO and without private ones. */
export function departmentLeadCandidates<A extends AgentRef>(
  departmentId: string,
  agents: readonly A[],
): A[] {
  return agents.filter(
    (agent) => agent.departmentId === departmentId && !isCeo(agent.id) && agent.visibility !== 'private',
  );
}

/** The department's lead; an agent that moved to another department no longer counts. */
export function departmentLead<A extends AgentRef>(
  department: DepartmentRef | null | undefined,
  agents: readonly A[],
): A | null {
  if (!department?.leadId) return null;
  const lead = agents.find((agent) => agent.id === department.leadId);
  return lead?.departmentId === department.id ? lead : null;
}

/** The project's own department, else its parent's; a root project without one takes its lead's. */
export function projectDepartmentId(
  projectId: string,
  projects: readonly ProjectRef[],
  agents: readonly AgentRef[],
): string | null {
  const visited = new Set<string>();
  let id = projectId;
  while (!visited.has(id)) {
    visited.add(id);
    const project = projects.find((candidate) => candidate.id === id);
    if (!project) return null;
    if (project.departmentId) return project.departmentId;
    if (!project.parentId) return agentDepartmentId(project.lead, agents);
    id = project.parentId;
  }
  return null;
}

export function chatDepartmentId(
  chat: ChatRef,
  agents: readonly AgentRef[],
  projects: readonly ProjectRef[],
): string | null {
  if (chat.type === 'norv') return null;
  if (chat.projectId) return projectDepartmentId(chat.projectId, projects, agents);
  if (chat.type === 'direct') return agentDepartmentId(chat.agentId, agents);
  if (chat.type === 'group') return agentDepartmentId(chat.group?.leadId, agents);
  return null;
}

export function taskDepartmentId(
  task: TaskRef,
  agents: readonly AgentRef[],
  projects: readonly ProjectRef[],
): string | null {
  if (task.projectId) return projectDepartmentId(task.projectId, projects, agents);
  return agentDepartmentId(task.agentId, agents);
}

/** The department of something that waits for the person: its task's, else that of the chat it lies in. */
export function needsYouDepartmentId(
  entry: { chatId: string; taskId?: string | null },
  context: {
    chats: readonly (ChatRef & { id: string })[];
    tasks: readonly (TaskRef & { id: string })[];
    agents: readonly AgentRef[];
    projects: readonly ProjectRef[];
  },
): string | null {
  const { chats, tasks, agents, projects } = context;
  const task = entry.taskId ? tasks.find((candidate) => candidate.id === entry.taskId) : undefined;
  if (task) return taskDepartmentId(task, agents, projects);
  const chat = chats.find((candidate) => candidate.id === entry.chatId);
  return chat ? chatDepartmentId(chat, agents, projects) : null;
}

/** What a project without a department of its own inherits; it need not exist yet. */
export function inheritedDepartmentId(
  project: Pick<ProjectRef, 'parentId' | 'lead'>,
  projects: readonly ProjectRef[],
  agents: readonly AgentRef[],
): string | null {
  if (project.parentId) return projectDepartmentId(project.parentId, projects, agents);
  return agentDepartmentId(project.lead, agents);
}

export function rootDepartmentId(
  departmentId: string | null | undefined,
  departments: readonly DepartmentRef[],
): string | null {
  const department = find(departmentId, departments);
  return department ? (department.parentId ?? department.id) : null;
}

/** How a department is written: "Arbeit › Bücher", "Arbeit", or "Ohne Abteilung". */
export function departmentPath(
  departmentId: string | null | undefined,
  departments: readonly DepartmentRef[],
): string {
  const department = find(departmentId, departments);
  if (!department) return 'Ohne Abteilung';
  const parent = find(department.parentId, departments);
  return parent ? `${parent.name} › ${department.name}` : department.name;
}

/** Whether something in this department passes the filter. A root department takes in its sub-departments. */
export function departmentMatches(
  departmentId: string | null | undefined,
  filter: string,
  departments: readonly DepartmentRef[],
): boolean {
  if (filter === ALL_DEPARTMENTS) return true;
  if (filter === NO_DEPARTMENT) return !find(departmentId, departments);
  return departmentId === filter || rootDepartmentId(departmentId, departments) === filter;
}

/** The root departments, each with its sub-departments. */
export function departmentTree<D extends DepartmentRef>(
  departments: readonly D[],
): { root: D; children: D[] }[] {
  return departments
    .filter((department) => !department.parentId)
    .map((root) => ({
      root,
      children: departments.filter((department) => department.parentId === root.id),
    }));
}

/** Every department once, in the order of a picker: sub-departments follow their root. */
export function departmentOptions<D extends DepartmentRef>(departments: readonly D[]): D[] {
  const placed = departmentTree(departments).flatMap(({ root, children }) => [root, ...children]);
  return [...placed, ...departments.filter((department) => !placed.includes(department))];
}

/** The filter of the chat list, which knows root departments only. */
export function activeFilter(remembered: string, departments: readonly DepartmentRef[]): string {
  if (remembered === ALL_DEPARTMENTS || remembered === NO_DEPARTMENT) return remembered;
  return validParentId(remembered, departments) ?? ALL_DEPARTMENTS;
}

/** The filter of the lists of tasks and open decisions, from a remembered value of any kind. */
export function validDepartmentFilter(remembered: unknown, departments: readonly DepartmentRef[]): string {
  if (typeof remembered !== 'string' || remembered === ALL_DEPARTMENTS) return ALL_DEPARTMENTS;
  const known = remembered === NO_DEPARTMENT ? departments.length > 0 : find(remembered, departments);
  return known ? remembered : ALL_DEPARTMENTS;
}

/** A filter resolved for a query. */
export interface DepartmentScope {
  /** What has a project counts when its project is in here. */
  projectIds: string[];
  /** What has none counts when its agent is in here. */
  agentIds: string[];
  /** The query wants everything else. */
  negate: boolean;
}

/** Null where the filter restricts nothing. */
export function departmentScope(
  filter: string,
  departments: readonly DepartmentRef[],
  agents: readonly AgentRef[],
  projects: readonly ProjectRef[],
): DepartmentScope | null {
  if (filter === ALL_DEPARTMENTS) return null;
  const negate = filter === NO_DEPARTMENT;
  const hit = (id: string | null | undefined) => departmentMatches(id, filter, departments) !== negate;
  return {
    projectIds: projects
      .map((project) => project.id)
      .filter((id) => hit(projectDepartmentId(id, projects, agents))),
    agentIds: agents.filter((agent) => hit(agent.departmentId)).map((agent) => agent.id),
    negate,
  };
}

/** The proposed parent where it is a root department; null means the top level. */
export function validParentId(
  parentId: string | null | undefined,
  departments: readonly DepartmentRef[],
): string | null {
  const parent = find(parentId, departments);
  return parent && !parent.parentId ? parent.id : null;
}

function find<D extends DepartmentRef>(
  id: string | null | undefined,
  departments: readonly D[],
): D | undefined {
  return id ? departments.find((department) => department.id === id) : undefined;
}

function agentDepartmentId(agentId: string | null | undefined, agents: readonly AgentRef[]): string | null {
  if (!agentId) return null;
  return agents.find((agent) => agent.id === agentId)?.departmentId ?? null;
}
