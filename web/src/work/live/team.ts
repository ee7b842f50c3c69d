import type { Agent } from '@norv/shared/records/agent';
import type { Artifact, ArtifactMember } from '@norv/shared/records/artifact';
import { useMemo } from 'react';
import { byId } from '../../client/lookup.ts';
import { emptyList, useAppStore } from '../../client/store.ts';

export type TeamMember = ArtifactMember & { agent: Agent };

export interface ArtifactTeam {
  maintainer: Agent | undefined;
  /** All members, including the maintainer. */
  members: readonly TeamMember[];
}

/** The agents that work on an artifact. Members that the store doesn't know, such as archived ones, are left out. */
export function useArtifactTeam(artifact: Artifact, members: readonly ArtifactMember[]): ArtifactTeam {
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const { agentId, maintainerId } = artifact;
  return useMemo(() => {
    const known = members.flatMap((member): TeamMember[] => {
      const agent = byId(agents, member.agentId);
      return agent ? [{ ...member, agent }] : [];
    });
    const maintainer =
      known.find(({ role }) => role === 'maintainer')?.agent ??
      byId(agents, maintainerId) ??
      byId(agents, agentId);
    return { maintainer, members: known };
  }, [agents, members, agentId, maintainerId]);
}
