import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Department, Project } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { departmentLead } from '@norv/shared/team/departments';
import { isCeo } from '@norv/shared/team/people';
import { byId } from '../lookup.ts';

/** A department with its lead and its other agents. */
export interface TeamUnit {
  dept: Department;
  lead: Agent | undefined;
  agents: Agent[];
}

export interface Team extends TeamUnit {
  subs: TeamUnit[];
}

export interface TeamTree {
  ceo: Agent | undefined;
  teams: Team[];
  /** Agents without a department, or whose department was deleted. */
  loose: Agent[];
}

/** Builds the organisation chart without empty departments. */
export function teamTree(agents: readonly Agent[], departments: readonly Department[]): TeamTree {
  const members = agents.filter(({ id }) => !isCeo(id));
  const unit = (dept: Department): TeamUnit => {
    const lead = departmentLead(dept, members) ?? undefined;
    return {
      dept,
      lead,
      agents: members.filter((agent) => agent.departmentId === dept.id && agent !== lead),
    };
  };
  const hasSomebody = ({ lead, agents }: TeamUnit) => lead !== undefined || agents.length > 0;
  return {
    ceo: agents.find(({ id }) => isCeo(id)),
    teams: departments
      .filter(({ parentId }) => !parentId)
      .map((dept) => ({
        ...unit(dept),
        subs: departments
          .filter(({ parentId }) => parentId === dept.id)
          .map(unit)
          .filter(hasSomebody),
      }))
      .filter((team) => hasSomebody(team) || team.subs.length > 0),
    loose: members.filter(({ departmentId }) => !byId(departments, departmentId)),
  };
}

/**
 * Returns the id of an agent's superior: the lead of its department, or else the lead of the parent department, or else
 * the CEO.
 */
function superiorOf(
  agent: Agent,
  agents: readonly Agent[],
  departments: readonly Department[],
): string | undefined {
  if (isCeo(agent.id)) return undefined;
  const department = byId(departments, agent.departmentId);
  const lead = departmentLead(department, agents);
  if (lead && lead.id !== agent.id) return lead.id;
  const above = department && departmentLead(byId(departments, department.parentId), agents);
  return above?.id ?? agents.find(({ id }) => isCeo(id))?.id;
}

/** Returns the id of the top-level department that contains a department. */
export function rootDepartmentOf(
  departmentId: string | null | undefined,
  departments: readonly Department[],
): string | undefined {
  const visited = new Set<Department>();
  let reached: Department | undefined;
  for (
    let next = byId(departments, departmentId);
    next && !visited.has(next);
    next = byId(departments, next.parentId)
  ) {
    visited.add(next);
    reached = next;
  }
  return reached?.id;
}

/** The names of the projects that an agent leads. */
export function ledProjectNames(agentId: string, projects: readonly Project[]): string[] {
  return projects
    .filter(({ lead, status }) => lead === agentId && status !== 'archived')
    .map(({ name }) => name);
}

export interface NetworkNode {
  id: string;
  ceo: boolean;
  /** The top-level department. */
  dept: string | undefined;
  /** Whether the agent leads a department. */
  lead: boolean;
  /** The number of superiors above the agent. */
  depth: number;
}

export interface NetworkLink {
  source: string;
  target: string;
  /** `reports` links a superior to an agent, and `work` links two agents who work together. */
  kind: 'reports' | 'work';
  weight: number;
  /** The numbers of rounds, tasks and projects that both agents share. */
  rounds: number;
  tasks: number;
  projects: number;
}

export interface TeamNetwork {
  nodes: NetworkNode[];
  links: NetworkLink[];
}

/** Builds the graph of agents, with links for reporting lines and for common work. */
export function teamNetwork(input: {
  agents: readonly Agent[];
  departments: readonly Department[];
  projects?: readonly Project[];
  chats?: readonly Chat[];
  tasks?: readonly Task[];
}): TeamNetwork {
  const { agents, departments, projects = [], chats = [], tasks = [] } = input;
  const leads = new Set(departments.map((department) => departmentLead(department, agents)?.id));
  const superiors = new Map(agents.map((agent) => [agent.id, superiorOf(agent, agents, departments)]));

  const nodes = agents.map((agent): NetworkNode => {
    const ceo = isCeo(agent.id);
    return {
      id: agent.id,
      ceo,
      dept: ceo ? undefined : rootDepartmentOf(agent.departmentId, departments),
      lead: leads.has(agent.id),
      depth: depthOf(agent.id, superiors),
    };
  });
  const reports = agents.flatMap(({ id }): NetworkLink[] => {
    const source = superiors.get(id);
    if (!source) return [];
    return [{ source, target: id, kind: 'reports', weight: 1, rounds: 0, tasks: 0, projects: 0 }];
  });

  const work = new Map<string, NetworkLink>();
  const count = (kind: 'rounds' | 'tasks' | 'projects', ids: readonly (string | null | undefined)[]) => {
    const together = [...new Set(ids)].flatMap((id) => (id && superiors.has(id) ? id : [])).sort();
    together.forEach((source, index) => {
      for (const target of together.slice(index + 1)) {
        const key = `${source} ${target}`;
        const link = work.get(key) ?? {
          source,
          target,
          kind: 'work',
          weight: 0,
          rounds: 0,
          tasks: 0,
          projects: 0,
        };
        link[kind] += 1;
        link.weight += 1;
        work.set(key, link);
      }
    });
  };
  for (const { type, group } of chats) {
    if (type === 'group') count('rounds', group?.members.map(({ agentId }) => agentId) ?? []);
  }
  for (const { delegatedBy, agentId } of tasks) count('tasks', [delegatedBy, agentId]);
  for (const { status, lead, members } of projects) {
    if (status !== 'archived') count('projects', [lead, ...members]);
  }
  return { nodes, links: [...reports, ...work.values()] };
}

function depthOf(agentId: string, superiors: ReadonlyMap<string, string | undefined>): number {
  const visited = new Set([agentId]);
  let next = superiors.get(agentId);
  while (next && !visited.has(next)) {
    visited.add(next);
    next = superiors.get(next);
  }
  return visited.size - 1;
}
