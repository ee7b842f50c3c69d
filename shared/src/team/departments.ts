/**
 * Determines the department of projects, chats and tasks, and filters by it. Daemon and interface share these rules, so
 * that sidebar, filters, snapshot and prompts always agree. All functions keep the order of the lists that they get.
 */

import { isCeo } from './people.ts';

/**
 * The fields of a department that the rules need. Functions that return departments return the objects that they were
 * given.
 */
export interface DepartmentRef {
  id: string;
  name: string;
  /**
   * The id of the parent, or null for a root department. A parent is always a root department, because there are only
   * two levels.
   */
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
  /** The project's own department. Without one, it inherits the department of its parent or lead. */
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

/** The two filter values that are no department's id: everything, and everything without an existing department. */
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

/** Returns the agents that can lead a department: its members except the CEO and private agents. */
export function departmentLeadCandidates<A extends AgentRef>(
  departmentId: string,
  agents: readonly A[],
): A[] {
  return agents.filter(
    (agent) => agent.departmentId === departmentId && !isCeo(agent.id) && agent.visibility !== 'private',
  );
}

/** Returns the department's lead, or null if that agent now belongs to another department. */
export function departmentLead<A extends AgentRef>(
  department: DepartmentRef | null | undefined,
  agents: readonly A[],
): A | null {
  if (!department?.leadId) return null;
  const lead = agents.find((agent) => agent.id === department.leadId);
  return lead?.departmentId === department.id ? lead : null;
}

/**
 * Returns a project's own department, or else that of its parent. A root project without one has the department of its
 * lead.
 */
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

/** Returns the department of an inbox item: that of its task, or else of its chat. */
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

/** Returns the department that a project without its own one inherits. The project doesn't have to exist yet. */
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

/** Returns the full name of a department: "Arbeit › Bücher", "Arbeit" or "Ohne Abteilung". */
export function departmentPath(
  departmentId: string | null | undefined,
  departments: readonly DepartmentRef[],
): string {
  const department = find(departmentId, departments);
  if (!department) return 'Ohne Abteilung';
  const parent = find(department.parentId, departments);
  return parent ? `${parent.name} › ${department.name}` : department.name;
}

/**
 * Whether an item of this department matches the filter. The filter for a root department includes its sub-departments.
 */
export function departmentMatches(
  departmentId: string | null | undefined,
  filter: string,
  departments: readonly DepartmentRef[],
): boolean {
  if (filter === ALL_DEPARTMENTS) return true;
  if (filter === NO_DEPARTMENT) return !find(departmentId, departments);
  return departmentId === filter || rootDepartmentId(departmentId, departments) === filter;
}

/** Returns the root departments, each with its sub-departments. */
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

/** Returns all departments in the order of a picker, with sub-departments after their root. */
export function departmentOptions<D extends DepartmentRef>(departments: readonly D[]): D[] {
  const placed = departmentTree(departments).flatMap(({ root, children }) => [root, ...children]);
  return [...placed, ...departments.filter((department) => !placed.includes(department))];
}

/** Returns the valid filter of the chat list, which supports only root departments. */
export function activeFilter(remembered: string, departments: readonly DepartmentRef[]): string {
  if (remembered === ALL_DEPARTMENTS || remembered === NO_DEPARTMENT) return remembered;
  return validParentId(remembered, departments) ?? ALL_DEPARTMENTS;
}

/** Returns the valid filter of the lists of tasks and open decisions for any stored value. */
export function validDepartmentFilter(remembered: unknown, departments: readonly DepartmentRef[]): string {
  if (typeof remembered !== 'string' || remembered === ALL_DEPARTMENTS) return ALL_DEPARTMENTS;
  const known = remembered === NO_DEPARTMENT ? departments.length > 0 : find(remembered, departments);
  return known ? remembered : ALL_DEPARTMENTS;
}

/** A filter, converted for a database query. */
export interface DepartmentScope {
  /** Items with a project match if their project is in this list. */
  projectIds: string[];
  /** Items without a project match if their agent is in this list. */
  agentIds: string[];
  /** Whether the query selects all items that do not match. */
  negate: boolean;
}

/** Converts a filter for a query. Returns null if the filter includes everything. */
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

/** Returns the proposed parent if it is a root department. Null means the top level. */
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
