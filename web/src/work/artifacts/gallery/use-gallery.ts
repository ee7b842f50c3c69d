import type { ArtifactFilter } from '@norv/shared/api/artifacts';
import { buildPath } from '@norv/shared/api/path';
import { errorText } from '@norv/shared/errors';
import type { Artifact } from '@norv/shared/records/artifact';
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { onServerEvent } from '../../../client/events/dispatch.ts';
import { listOf } from '../../../client/http.ts';
import { useAppStore } from '../../../client/store.ts';

const ARTIFACTS_PAGE_SIZE = 24;
/**
 * Maximum number of artifacts that one reload can show. The daemon returns at most 200, and one more than shown is
 * requested.
 */
const MAX_RELOADED = 199;

export interface Gallery {
  /** Null before the first answer. */
  artifacts: readonly Artifact[] | null;
  /** Whether the list was loaded with a filter. */
  isFiltered: boolean;
  hasMore: boolean;
  isLoadingMore: boolean;
  error: string | null;
  reload: () => void;
  loadMore: () => void;
}

interface State {
  artifacts: readonly Artifact[] | null;
  /** The filter of the loaded list. */
  query: string | null;
  hasMore: boolean;
  isLoadingMore: boolean;
  error: string | null;
}

/**
 * Loads the artifacts that match a filter, page by page. All shown pages are loaded again after a new artifact and
 * after a lost connection. A late answer never replaces that of a newer request.
 */
export function useGallery(filter: ArtifactFilter): Gallery {
  const query = buildPath('', filter);
  const reconnects = useAppStore((state) => state.reconnects);
  const deleted = useAppStore((state) => state.deletedArtifacts);
  const [reloads, setReloads] = useState(0);
  const [state, setState] = useState<State>({
    artifacts: null,
    query: null,
    hasMore: false,
    isLoadingMore: false,
    error: null,
  });
  const newestRequest = useRef(0);
  const artifacts = useMemo(
    () => state.artifacts?.filter(({ id }) => !(id in deleted)) ?? null,
    [state.artifacts, deleted],
  );
  const shown = artifacts?.length ?? 0;

  /** Requests one artifact more than is shown, to find out whether there are more. */
  async function request(count: number, offset: number, apply: (page: Artifact[], hasMore: boolean) => void) {
    const number = ++newestRequest.current;
    try {
      const page = listOf(await api.artifacts({ ...filter, limit: count + 1, offset }));
      if (number === newestRequest.current) apply(page.slice(0, count), page.length > count);
    } catch (error) {
      if (number === newestRequest.current) {
        setState((old) => ({ ...old, isLoadingMore: false, error: errorText(error) }));
      }
    }
  }

  const load = useEffectEvent(() => {
    const kept = query === state.query ? Math.min(shown, MAX_RELOADED) : 0;
    setState((old) => ({ ...old, isLoadingMore: false, error: null }));
    void request(Math.max(ARTIFACTS_PAGE_SIZE, kept), 0, (page, hasMore) =>
      setState({ artifacts: page, query, hasMore, isLoadingMore: false, error: null }),
    );
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another filter, reload or reconnect asks again
  useEffect(() => load(), [query, reloads, reconnects]);

  const reload = () => setReloads((number) => number + 1);
  const reloadForNew = useEffectEvent((artifact: Artifact) => {
    if (artifacts?.some(({ id }) => id === artifact.id)) return;
    const first = artifacts?.[0];
    if (!first || artifact.updated > first.updated) reload();
  });
  useEffect(
    () =>
      onServerEvent((event) => {
        if (event.type === 'artifact.updated') reloadForNew(event.artifact);
      }),
    [],
  );

  return {
    artifacts,
    isFiltered: Boolean(state.query),
    hasMore: state.hasMore,
    isLoadingMore: state.isLoadingMore,
    error: state.error,
    reload,
    loadMore() {
      if (!state.hasMore || state.isLoadingMore) return;
      setState((old) => ({ ...old, isLoadingMore: true, error: null }));
      // The offset excludes artifacts that were deleted since, because the daemon no longer counts them.
      void request(ARTIFACTS_PAGE_SIZE, shown, (page, hasMore) => {
        const known = new Set(state.artifacts?.map(({ id }) => id));
        const added = page.filter(({ id }) => !known.has(id));
        setState((old) => ({
          ...old,
          artifacts: [...(old.artifacts ?? []), ...added],
          hasMore,
          isLoadingMore: false,
        }));
        // Duplicates mean that artifacts have moved to the front since the last page, and some may be missing here.
        // Reload everything.
        if (added.length < page.length && shown + added.length <= MAX_RELOADED) reload();
      });
    },
  };
}
