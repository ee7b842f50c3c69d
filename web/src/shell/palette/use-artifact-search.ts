import type { Artifact } from '@norv/shared/records/artifact';
import { api } from '../../client/api/index.ts';
import { listOf } from '../../client/http.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { emptyList } from '../../client/store.ts';
import { useDebounced } from '../../client/use-debounced.ts';

const ARTIFACT_SEARCH_LIMIT = 8;
const PAUSE_MS = 150;

/** Searches the artifacts on the daemon after a pause in typing. The last results stay until the next ones arrive. */
export function useArtifactSearch(search: string): readonly Artifact[] {
  const query = useDebounced<string | null>(search.trim(), PAUSE_MS, null);
  const { data, error } = useLoaded(
    query === null ? null : 'artifacts',
    () => api.artifacts({ q: query ?? '', limit: ARTIFACT_SEARCH_LIMIT }).then(listOf),
    query,
  );
  return data && !error ? data : emptyList;
}
