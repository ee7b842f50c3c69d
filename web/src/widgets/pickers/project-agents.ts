import type { Agent } from '@norv/shared/records/agent';
import { memoizePerList } from '../../client/lookup.ts';
import { emptyList, useAppStore } from '../../client/store.ts';

/**
 * Returns the agents that can lead a project or be its members. Private agents can't, because all people see a project.
 */
export const projectAgentIds = memoizePerList((agents: readonly Agent[]) =>
  agents.filter(({ visibility }) => visibility !== 'private').map(({ id }) => id),
);

export function useProjectAgentIds(): readonly string[] {
  return useAppStore(({ app }) => projectAgentIds(app?.agents ?? emptyList));
}
