import type { Agent } from '../records/agent.ts';
import { OWNER_ID } from './people.ts';

/**
 * Returns the id of the person who decides about an agent's settings and memory: the person of a private agent, and the
 * owner for all others.
 */
export function agentOwner(agent: Pick<Agent, 'visibility' | 'ownerUserId'>): string {
  return (agent.visibility === 'private' && agent.ownerUserId) || OWNER_ID;
}
