import type { Agent } from '@norv/shared/records/agent';
import type { ComponentType } from 'react';

// No agent has a computer of its own yet, and none can use the person's.

interface AgentProps {
  agent: Agent;
}

/** Above the composer: the person's own computer is paused, locked, or in this agent's hands. */
export function OwnComputerBanner(_: AgentProps): null {
  return null;
}

/** The agent's computer with its state and a small live picture. Null as long as there is none to show. */
export const ComputerStatusTile: ComponentType<AgentProps> | null = null;
