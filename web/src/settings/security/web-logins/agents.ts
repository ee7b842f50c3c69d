import type { Agent } from '@norv/shared/records/agent';
import { isCeo } from '@norv/shared/team/people';
import { useMemo } from 'react';
import { emptyList, useAppStore } from '../../../client/store.ts';

/** The agents that can use a web login, which are all except the CEO. */
export function useLoginAgents(): readonly Agent[] {
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  return useMemo(() => agents.filter(({ id }) => !isCeo(id)), [agents]);
}
