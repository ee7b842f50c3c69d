/*
 * Shows the catalogue with a search field and category chips, and holds the state of both. Each
 * render filters the prepared catalogue by the chip and the deferred search text, then splits the
 * result into apps that can be connected and apps that can't. The same search text also goes to
 * the public registry once it is long enough. All choices leave through the callbacks; nothing is
 * connected here.
 */
import type { AppTemplate, CatalogApp } from '@norv/shared/records/apps';
import { useDeferredValue, useMemo, useState } from 'react';
import { Button } from '../../../ui/controls/button.tsx';
import { SearchInput } from '../../../ui/controls/field.tsx';
import { DashedNote, ToolsSection } from '../../../widgets/records/tools.tsx';
import { AppCatalogGrid } from './app-catalog-grid.tsx';
import { categoriesOf, findApps, RECOMMENDED_FILTER, searchableCatalog } from './filter.ts';
import { RegistrySearch } from './registry-search.tsx';

/**
 * Counted after trimming. Typing "g" filters just the catalogue, while "gi" also mounts the
 * registry search.
 */
const SHORTEST_REGISTRY_SEARCH = 2;

export interface CatalogSectionProps {
  catalog: readonly CatalogApp[];
  /**
   * Used for the cards of both grids and for registry hits that turn out to be apps of the
   * catalogue.
   */
  onConnect: (app: CatalogApp) => void;
  onDetail: (connectionId: string) => void;
  onCustom: (template: AppTemplate) => void;
}

/** The catalogue of all apps, with further results from the public registry. */
export function CatalogSection({ catalog, onConnect, onDetail, onCustom }: CatalogSectionProps) {
  const [search, setSearch] = useState('');
  // An empty string means no filter and is the value of the "Alle" chip. Pressing the active chip
  // again returns to it, so at most one chip is pressed.
  const [filter, setFilter] = useState('');
  // Sorting and building the search texts depend on the catalogue alone. Kept in a memo, they
  // aren't repeated for each typed letter, which then costs only the filtering below.
  const searchable = useMemo(() => searchableCatalog(catalog), [catalog]);
  // The two fixed values come first, then the categories in alphabetical order. Each value serves
  // as the filter and as the React key, so it must be unique.
  const chips = useMemo(
    () => [
      { value: '', label: 'Alle' },
      { value: RECOMMENDED_FILTER, label: 'Empfohlen' },
      ...categoriesOf(catalog).map((category) => ({ value: category, label: category })),
    ],
    [catalog],
  );

  // Deferred, so that typing stays fast while hundreds of cards are filtered.
  const q = useDeferredValue(search).trim();
  // The input shows `search` directly, while the results follow `q` and may lag a moment behind
  // it. The chip and the text both have to match.
  const found = findApps(searchable, filter, q);
  // Split off to be listed last, under its own heading. The note for an empty result checks
  // `found`, so it stays away when only such apps match; the first grid then renders nothing.
  const closed = found.filter(({ available }) => !available);
  return (
    <ToolsSection
      title="Katalog"
      trailing={
        <SearchInput
          label="Katalog durchsuchen"
          placeholder="Suchen…"
          value={search}
          onChange={setSearch}
          className="w-64 max-w-full max-sm:w-full"
        />
      }
    >
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for fields */}
      <div
        role="group"
        aria-label="Kategorie"
        data-scrolls-sideways=""
        className="-mx-1 mb-4 flex gap-1 overflow-x-auto p-1 sm:flex-wrap"
      >
        {chips.map(({ value, label }) => (
          <Button
            key={value}
            variant="ghost"
            size="sm"
            aria-pressed={value === filter}
            onClick={() => setFilter(value === filter ? '' : value)}
            className="flex-none rounded-full aria-pressed:bg-pressed aria-pressed:text-text"
          >
            {label}
          </Button>
        ))}
      </div>
      {found.length === 0 && (
        <DashedNote>
          Nichts gefunden. Eigene Server gehen über „Eigene App“ — URL, Befehl oder die Konfiguration aus der
          README.
        </DashedNote>
      )}
      <AppCatalogGrid apps={found.filter(({ available }) => available)} onChoice={onConnect} />
      {q.length >= SHORTEST_REGISTRY_SEARCH && (
        <RegistrySearch
          q={q}
          catalog={catalog}
          onCatalog={onConnect}
          onDetail={onDetail}
          onCustom={onCustom}
        />
      )}
      {closed.length > 0 && (
        <>
          <h3 className="mt-8 text-ui font-medium">Nicht verbindbar</h3>
          <p className="mt-0.5 mb-3 text-label text-text-3">
            Diese Dienste lassen gerade keine Anmeldung aus Norvd zu.
          </p>
          <AppCatalogGrid apps={closed} onChoice={onConnect} />
        </>
      )}
    </ToolsSection>
  );
}
