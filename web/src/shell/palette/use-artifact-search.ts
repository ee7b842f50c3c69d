import type { Artifact } from '@norv/shared/records/artifact';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { listOf } from '../../client/http.ts';
import { emptyList } from '../../client/store.ts';

const ARTIFACT_SEARCH_LIMIT = 8;
const PAUSE_MS = 150;

/** Searches the artifacts on the daemon after a pause in typing. */
export function useArtifactSearch(search: string): readonly Artifact[] {
  const [found, setFound] = useState<readonly Artifact[]>(emptyList);
  const query = search.trim();
  useEffect(() => {
    let current = true;
    const timer = setTimeout(async () => {
      const answer = api.artifacts({ q: query, limit: ARTIFACT_SEARCH_LIMIT }).then(listOf);
      const list = await answer.catch(() => emptyList);
      if (current) setFound(list);
    }, PAUSE_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [query]);
  return found;
}
