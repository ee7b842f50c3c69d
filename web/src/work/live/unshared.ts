import { useMemo } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useLiveScope } from './scope.ts';

export interface UnsharedData {
  /** The datasets that visitors of a read-only link cannot see, although the page has them. */
  names: readonly string[];
  /** Lets all links show them. */
  share(): Promise<void>;
}

/**
 * Finds out what the page's read-only links do not show, for somebody who can change that. Another `version` asks
 * again.
 */
export function useUnsharedData(version: unknown): UnsharedData {
  const { artifact, canManage } = useLiveScope();
  const { id } = artifact;
  // The daemon sends the artifact again when its datasets change or get back entries that were kept for them.
  const asked = useMemo(() => ({ artifact, version }), [artifact, version]);
  const { data, replace } = useLoaded(canManage ? id : null, () => api.artifactLinks(id), asked);
  const links = (data?.links ?? []).filter(({ unshared }) => unshared.length > 0);
  return {
    names: [...new Set(links.flatMap(({ unshared }) => unshared))],
    async share() {
      for (const link of links) replace(await api.shareArtifactLinkDatasets(id, link.id, link.unshared));
    },
  };
}
