import type { Agent } from '@norv/shared/records/agent';
import type { Project } from '@norv/shared/records/project';
import { byId } from '../../client/lookup.ts';

/** The lead of a project, then its members. */
export function projectAgents({ lead, members }: Project, agents: readonly Agent[]): Agent[] {
  return [...new Set([lead, ...members])].flatMap((id) => byId(agents, id) ?? []);
}

/** All agents, beginning with those of the project. */
export function projectFirst(project: Project, agents: readonly Agent[]): Agent[] {
  const own = projectAgents(project, agents);
  return [...own, ...agents.filter((agent) => !own.includes(agent))];
}

/** What an agent is in a project; empty for one that does not belong to it. */
export function agentRole({ lead, members }: Project, agentId: string): string | undefined {
  if (agentId === lead) return 'Leitung';
  return members.includes(agentId) ? 'Mitglied' : undefined;
}
