import type { Agent } from '@norv/shared/records/agent';
import type { Project } from '@norv/shared/records/project';
import { byId } from '../../client/lookup.ts';

/** The lead of a project, then its members. */
export function projectAgents({ lead, members }: Project, agents: readonly Agent[]): Agent[] {
  return [...new Set([lead, ...members])].flatMap((id) => byId(agents, id) ?? []);
}

/** All agents, with those of the project first. */
export function projectFirst(project: Project, agents: readonly Agent[]): Agent[] {
  const own = projectAgents(project, agents);
  return [...own, ...agents.filter((agent) => !own.includes(agent))];
}

/** The role of an agent in a project, or undefined if it doesn't belong to it. */
export function agentRole({ lead, members }: Project, agentId: string): string | undefined {
  if (agentId === lead) return 'Leitung';
  return members.includes(agentId) ? 'Mitglied' : undefined;
}
