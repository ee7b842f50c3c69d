/** The agents that the CEO may name in a conversation: those that its person sees, and never any others. */

import type { Agent, Level } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { OWNER_ID } from '@norv/shared/team/people';
import type { Store } from '#db/store/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import { asText } from '#services/text.ts';

/** The person of a conversation. Tools always act for this person and never take one as an argument. */
export function personOf({ userId }: Pick<Chat, 'userId'>): string {
  return userId ?? OWNER_ID;
}

/** The agents that the CEO may name, including the CEO itself but no archived ones. */
export function knownAgents(store: Store, chat: Pick<Chat, 'id'>): Agent[] {
  return store.agentsFor(store.principalOf(chat.id));
}

export function findAgent(agents: readonly Agent[], name: unknown): Agent | null {
  return namedAgent(agents, name) ?? null;
}

export function unknownAgent(name: unknown, agents: readonly Agent[]): string {
  const names = agents.map((agent) => agent.name).join(', ') || 'keine';
  const sameName = sameNameRefusal(agents, name);
  return sameName ?? `Keinen Agenten „${inertLine(asText(name))}“ gefunden. Agenten: ${names}`;
}

/** The agent's current level, which may have changed since the tools of a call were created. */
export function levelNow(store: Store, agent: Agent): Level {
  return store.agent(agent.id)?.level ?? agent.level;
}
