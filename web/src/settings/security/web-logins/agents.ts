import { isCeo } from '@norv/shared/people';
import type { Agent } from '@norv/shared/records/agent';
import { useMemo } from 'react';
import { emptyList, useAppStore } from '../../../client/store.ts';

/** The agents that can get a web login: all but the CEO. */
export function useLoginAgents(): readonly Agent[] {
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  return useMemo(() => agents.filter(({ id }) => !isCeo(id)), [agents]);
}
