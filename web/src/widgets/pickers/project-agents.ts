import type { Agent } from '@norv/shared/records/agent';
import { perList } from '../../client/lookup.ts';
import { emptyList, useAppStore } from '../../client/store.ts';

/** The agents that can lead a project or belong to it. Everybody sees a project, so private agents cannot. */
export const projectAgentIds = perList((agents: readonly Agent[]) =>
  agents.filter(({ visibility }) => visibility !== 'private').map(({ id }) => id),
);

export function useProjectAgentIds(): readonly string[] {
  return useAppStore(({ app }) => projectAgentIds(app?.agents ?? emptyList));
}
