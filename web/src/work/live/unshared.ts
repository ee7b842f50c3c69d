import { useMemo } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useLiveScope } from './scope.ts';

/** A read-only link whose visitors cannot see all datasets that the page has. */
export interface IncompleteLink {
  id: string;
  /** Null for the only link of a page. */
  name: string | null;
  unshared: readonly string[];
  /** Lets this link show all datasets. Links are for different people, so each is released by itself. */
  share(): Promise<void>;
}

/**
 * Finds out what the page's read-only links do not show, for somebody who can change that. Another `version` asks
 * again.
 */
export function useIncompleteLinks(version: unknown): IncompleteLink[] {
  const { artifact, canManage } = useLiveScope();
  const { id } = artifact;
  // The daemon sends the artifact again when its datasets change or get back entries that were kept for them.
  const asked = useMemo(() => ({ artifact, version }), [artifact, version]);
  const { data, replace } = useLoaded(canManage ? id : null, () => api.artifactLinks(id), asked);
  const links = data?.links ?? [];
  return links
    .filter(({ unshared }) => unshared.length > 0)
    .map((link) => ({
      id: link.id,
      name: links.length > 1 ? link.name : null,
      unshared: link.unshared,
      share: async () => replace(await api.shareArtifactLinkDatasets(id, link.id, link.unshared)),
    }));
}
