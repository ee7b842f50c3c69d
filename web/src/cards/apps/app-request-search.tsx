/*
 * Looks up a search term in the registry and offers at most three connectable hits, handing the
 * person's pick to the parent through callbacks. Registry hits and the app catalogue are requested
 * in parallel, and the output is an error, a skeleton, a hint or the hit list, depending on what
 * has arrived.
 */
import type { AppTemplate, CatalogApp } from '@norv/shared/records/apps';
import { api } from '../../client/api/index.ts';
import { listOf } from '../../client/http.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { AppSearchHits } from '../../tools/apps/catalog/app-search-hits.tsx';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { CardError } from '../parts.tsx';

export interface AppRequestSearchProps {
  search: string;
  onCatalog: (app: CatalogApp) => void;
  onConnected: (connectionId: string) => void;
  onCustom: (template: AppTemplate) => void;
}

const MOST_HITS = 3;

/** Results of the public registry for an app that is not in the catalogue. */
export function AppRequestSearch({ search, onCatalog, onConnected, onCustom }: AppRequestSearchProps) {
  const { data, error } = useLoaded(search, async () => {
    const [hits, { catalog }] = await Promise.all([api.registry(search).then(listOf), api.apps()]);
    // Filter before cutting: if the first two of five hits are not connectable, the other three
    // are shown, whereas cutting first would leave one.
    return { hits: hits.filter(({ connectable }) => connectable).slice(0, MOST_HITS), catalog };
  });

  // The error replaces the card only while there is no data; existing hits win over it.
  if (!data && error) return <CardError text={error} />;
  if (!data) {
    return (
      <div className="grid gap-2">
        <Skeleton className="h-12" />
        <Skeleton className="h-12" />
      </div>
    );
  }
  if (data.hits.length === 0) {
    return (
      <p className="text-pretty text-text-3">
        Nichts Verbindbares zu „{search}“ gefunden. Hast du eine MCP-Konfiguration aus einer README, füg sie
        unter „Eigene App“ ein.
      </p>
    );
  }
  return (
    <AppSearchHits
      compact
      hits={data.hits}
      catalog={data.catalog}
      onCatalog={onCatalog}
      onDetail={onConnected}
      onCustom={onCustom}
    />
  );
}
