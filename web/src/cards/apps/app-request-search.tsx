import { errorText } from '@norv/shared/errors';
import type { AppTemplate, CatalogApp, RegistryHit } from '@norv/shared/records/apps';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { listOf } from '../../client/http.ts';
import { AppSearchHits } from '../../tools/apps/catalog/app-search-hits.tsx';
import { Skeleton } from '../../ui/skeleton.tsx';
import { CardError } from '../parts.tsx';

export interface AppRequestSearchProps {
  search: string;
  onCatalog: (app: CatalogApp) => void;
  onConnected: (connectionId: string) => void;
  onCustom: (template: AppTemplate) => void;
}

const MOST_HITS = 3;

interface Found {
  search: string;
  hits: RegistryHit[];
  catalog: CatalogApp[];
  error?: string;
}

/** Results of the public registry for an app that is not in the catalogue. */
export function AppRequestSearch({ search, onCatalog, onConnected, onCustom }: AppRequestSearchProps) {
  const [found, setFound] = useState<Found>();

  useEffect(() => {
    let current = true;
    const take = (result: Omit<Found, 'search'>) => {
      if (current) setFound({ search, ...result });
    };
    Promise.all([api.registry(search).then(listOf), api.apps()]).then(
      ([hits, { catalog }]) =>
        take({ hits: hits.filter(({ connectable }) => connectable).slice(0, MOST_HITS), catalog }),
      (error: unknown) => take({ hits: [], catalog: [], error: errorText(error) }),
    );
    return () => {
      current = false;
    };
  }, [search]);

  if (found?.search !== search) {
    return (
      <div className="grid gap-2">
        <Skeleton className="h-12" />
        <Skeleton className="h-12" />
      </div>
    );
  }
  if (found.error) return <CardError text={found.error} />;
  if (found.hits.length === 0) {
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
      hits={found.hits}
      catalog={found.catalog}
      onCatalog={onCatalog}
      onDetail={onConnected}
      onCustom={onCustom}
    />
  );
}
