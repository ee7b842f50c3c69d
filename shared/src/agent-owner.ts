import { OWNER_ID } from './people.ts';
import type { Agent } from './records/agent.ts';

/** Who decides about an agent's settings and memory: the person of a private agent, else the owner. */
export function agentOwner(agent: Pick<Agent, 'visibility' | 'ownerUserId'>): string {
  return (agent.visibility === 'private' && agent.ownerUserId) || OWNER_ID;
}
