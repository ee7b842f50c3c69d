import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { SkillVisibility } from '@norv/shared/records/skills';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import type { Engine } from '#engine/index.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import { asText } from '#services/text.ts';
import { Refusal } from './card.ts';

export type Host = Pick<Engine, 'store' | 'emit' | 'skills' | 'skillsSh'>;

/** The most agent names that one item of a tool call may list. */
const MAX_NAMES = 100;

/** The person of a conversation and the agents that the CEO may name in it. */
export interface Scene {
  person: string;
  isOwner: boolean;
  agents: Agent[];
}

export function sceneOf({ store }: Pick<Engine, 'store'>, chat: Chat): Scene {
  const person = chat.userId ?? OWNER_ID;
  return { person, isOwner: isOwner(person), agents: store.agentsFor(store.principalOf(chat.id)) };
}

/** Finds agents by the names that the CEO gives. Each agent comes once. Refuses a name that several agents have. */
export function matchAgents({ agents }: Scene, names: unknown): { found: Agent[]; unknown: string[] } {
  const found = new Set<Agent>();
  const unknown: string[] = [];
  for (const name of Array.isArray(names) ? names.slice(0, MAX_NAMES).map(asText) : []) {
    const sameName = sameNameRefusal(agents, name);
    if (sameName) throw new Refusal(sameName);
    const agent = namedAgent(agents, name);
    if (agent) found.add(agent);
    else unknown.push(name);
  }
  return { found: [...found], unknown };
}

export function agentNames(agents: readonly Agent[]): string {
  return agents.map(({ name }) => name).join(', ');
}

export function visibilityOf({ userId }: { userId?: string | null }): SkillVisibility {
  return userId ? 'private' : 'team';
}

/** Whether one of the agents would get its first skill, and so a shell, in this person's tasks. */
export function givesShell(
  { skills }: Pick<Engine, 'skills'>,
  scene: Scene,
  agentIds: readonly string[],
): boolean {
  return !scene.isOwner && agentIds.some((id) => skills.pluginCalls(id, scene.person).length === 0);
}

/** The agents that would get their first shell in tasks of another person or of a round, because of a team skill. */
export function teamShell(
  { store, skills }: Pick<Engine, 'store' | 'skills'>,
  agentIds: readonly string[],
): string[] {
  const members = store.users().filter(({ id }) => !isOwner(id));
  return agentIds.filter((agentId) => {
    if (!store.agent(agentId) || store.archived(agentId)) return false;
    // A round loads only team skills, so all rounds of an agent are alike.
    const rounds = store.groupIdsForAgent(agentId).slice(0, 1);
    return [...members.map(({ id }) => id), ...rounds].some(
      (principal) => skills.pluginCalls(agentId, principal).length === 0,
    );
  });
}
