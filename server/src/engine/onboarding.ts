/** How a proposal becomes an agent. */

import type { AgentProposal, Harness } from '@norv/shared/records/agent';
import type { Engine } from './index.ts';

/** The harness of an agent for which nobody chose one. */
export function newAgentHarness({ harnessOrder }: Pick<Engine, 'harnessOrder'>): Harness {
  return harnessOrder.first() ?? 'claude';
}

/** The proposal as its card shows it. Claude is what everybody expects, and not worth a word. */
export function withNewHarness(
  engine: Pick<Engine, 'newAgentHarness'>,
  proposal: AgentProposal,
): AgentProposal {
  if (proposal.harness) return proposal;
  const harness = engine.newAgentHarness();
  return harness === 'claude' ? proposal : { ...proposal, harness };
}
