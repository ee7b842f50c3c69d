import type { AgentProposal, Harness } from '@norv/shared/records/agent';
import type { Engine } from '../index.ts';

/** The harness for new agents for which nobody has chosen one. */
export function newAgentHarness({ harnessOrder }: Pick<Engine, 'harnessOrder'>): Harness {
  return harnessOrder.first() ?? 'claude';
}

/** Adds the harness that the new agent would get, for display on the card. Claude is the default and not shown. */
export function withNewHarness(engine: Pick<Engine, 'harnessOrder'>, proposal: AgentProposal): AgentProposal {
  if (proposal.harness) return proposal;
  const harness = newAgentHarness(engine);
  return harness === 'claude' ? proposal : { ...proposal, harness };
}
