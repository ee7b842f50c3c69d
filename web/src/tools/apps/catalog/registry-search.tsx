/*
 * Looks up the search text in the public MCP registry and shows the hits below a notice that they
 * aren't checked. The text is debounced first, and the debounced value drives both the request and
 * the display. `RegistrySearch` handles loading and errors, `Hits` decides how many entries to
 * show, and the callbacks pass through both unchanged to the list of hits.
 */
import {
  type AppTemplate,
  type CatalogApp,
  MCP_REGISTRY_URL,
  type RegistryHit,
} from '@norv/shared/records/apps';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { listOf } from '../../../client/http.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { useDebounced } from '../../../client/use-debounced.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Spinner } from '../../../ui/display/spinner.tsx';
import { GlobeIcon } from '../../../ui/icons.ts';
import { ErrorNote, LoadingSkeleton } from '../../../widgets/page.tsx';
import { DashedNote } from '../../../widgets/records/tools.tsx';
import { AppSearchHits } from './app-search-hits.tsx';

/**
 * In milliseconds. It keeps a request from being sent for each letter.
 */
const TYPING_PAUSE_MS = 450;
/**
 * Applies to connectable hits only, and only until the person asks for all of them.
 */
const FIRST_HITS = 6;

export interface RegistrySearchProps {
  q: string;
  catalog: readonly CatalogApp[];
  onCatalog: (app: CatalogApp) => void;
  onDetail: (connectionId: string) => void;
  onCustom: (template: AppTemplate) => void;
}

/** Searches the public registry after a pause in typing. */
export function RegistrySearch({ q, ...actions }: RegistrySearchProps) {
  // Null means that there is no text to search for yet. Hits are rendered only when this isn't
  // null.
  const searched = useDebounced<string | null>(q, TYPING_PAUSE_MS, null);
  // The debounced text is the key of the load, so a request belongs to a finished search text and
  // not to the current content of the input.
  const { data: hits, error } = useLoaded(searched, () => api.registry(searched ?? '').then(listOf));

  // The spinner shows while there are neither hits nor an error. Hits are checked before the
  // error, so hits that are present stay visible.
  return (
    <section className="mt-8" aria-label="MCP-Registry">
      <h3 className="flex items-center gap-2 text-ui font-medium">
        <GlobeIcon aria-hidden />
        Im offiziellen MCP-Registry
        {!hits && !error && <Spinner className="text-text-3" />}
      </h3>
      <p className="mt-0.5 mb-3 text-label text-text-3">
        Remote-Server und lokale Pakete von{' '}
        <a href={MCP_REGISTRY_URL} target="_blank" rel="noreferrer" className="underline wrap-anywhere">
          {MCP_REGISTRY_URL}
        </a>{' '}
        — nicht von Norvd geprüft.
      </p>
      {hits && searched !== null ? (
        <Hits key={searched} q={searched} hits={hits} {...actions} />
      ) : error ? (
        <ErrorNote text={error} />
      ) : (
        <LoadingSkeleton />
      )}
    </section>
  );
}

type HitsProps = RegistrySearchProps & { hits: readonly RegistryHit[] };

/**
 * `q` is the debounced text here, not the one being typed, so the note about an empty result names
 * the search that was really made.
 */
function Hits({ q, hits, ...actions }: HitsProps) {
  // Starts at false again for each new search, because the parent uses the searched text as the
  // key and so mounts this component anew.
  const [showsAll, setShowsAll] = useState(false);
  if (hits.length === 0) return <DashedNote>Nichts im Registry zu „{q}“.</DashedNote>;
  const connectable = hits.filter((hit) => hit.connectable);
  // With 10 hits, 8 of them connectable, the list starts with 6 and the button offers all 10,
  // "auch 2 nicht verbindbare". After the click `shown` is as long as `hits`, and the button
  // disappears. If no hit is connectable, the list starts empty with a note, and the button still
  // reveals the entries and their reasons.
  const shown = showsAll ? hits : connectable.slice(0, FIRST_HITS);
  const closed = hits.length - connectable.length;
  return (
    <div className="grid justify-items-start gap-2 *:w-full">
      {shown.length > 0 ? (
        <AppSearchHits hits={shown} {...actions} />
      ) : (
        <DashedNote>Nur Einträge, die Norvd nicht starten kann.</DashedNote>
      )}
      {hits.length > shown.length && (
        <div>
          <Button variant="link" onClick={() => setShowsAll(true)}>
            Alle {hits.length} Treffer zeigen{closed > 0 && ` (auch ${closed} nicht verbindbare)`}
          </Button>
        </div>
      )}
    </div>
  );
}
