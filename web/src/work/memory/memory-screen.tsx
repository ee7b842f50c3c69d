/**
 * The screen of the long-term memory.
 *
 * Keep in mind:
 * - Lists of memories take their `version` from `useMemoryVersion`, because a search costs an embedding.
 * - A list of facts stands inside `FactDialogs`, so that a dialog outlives its row.
 */

import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { useDebounced } from '../../client/use-debounced.ts';
import { isTouchScreen } from '../../client/viewport.ts';
import { openMemoryImport } from '../../settings/profile/import/open.ts';
import { openSettings } from '../../shell/settings-page.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { SearchInput } from '../../ui/controls/field.tsx';
import { RefreshCwIcon, SettingsIcon, UploadIcon } from '../../ui/icons.ts';
import { PageHeader } from '../../widgets/page.tsx';
import { FactDialogs } from './fact-dialogs.tsx';
import { FactList } from './fact-list.tsx';
import { MemoryFactRow } from './fact-row.tsx';
import { type MemoryFilter, MemoryFilters, NO_FILTER } from './memory-filters.tsx';
import { MemoryHitList } from './memory-hit-list.tsx';
import { statusText } from './memory-texts.ts';
import { searchedWords } from './search-route.ts';
import { useMemoryVersion } from './use-memory-version.ts';

const SEARCH_DELAY_MS = 250;

/**
 * The memory section, with all facts and a search through memory, chats, tasks and artifacts. `id` is that of a fact, or a
 * search from `memorySearchRoute`.
 */
export function MemoryScreen({ id }: { id?: string | undefined }) {
  const words = searchedWords(id);
  const factId = words === undefined ? id : undefined;
  const isOwner = useIsOwner();
  const [text, setText] = useState(words ?? '');
  const [filter, setFilter] = useState<MemoryFilter>(NO_FILTER);
  const [reloads, setReloads] = useState(0);
  const searched = useDebounced(text.trim(), SEARCH_DELAY_MS);
  // An emptied field ends the search at once.
  const query = text.trim() && searched;
  // All lists on this screen load again when either part changes.
  const version = `${useMemoryVersion()}/${reloads}`;
  // Only for the owner: the figures include everybody's facts.
  const { data: status } = useLoaded(isOwner ? 'status' : null, api.memoryStatus, version);
  const reload = () => setReloads((count) => count + 1);

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <PageHeader
        title="Gedächtnis"
        subtitle={statusText(status)}
        actions={
          <>
            <IconButton label="Aus anderen KI-Tools importieren" onClick={openMemoryImport}>
              <UploadIcon aria-hidden />
            </IconButton>
            <IconButton label="Neu laden" onClick={reload}>
              <RefreshCwIcon aria-hidden />
            </IconButton>
            {isOwner && (
              <IconButton label="Gedächtnis-Einstellungen" onClick={() => openSettings('memory')}>
                <SettingsIcon aria-hidden />
              </IconButton>
            )}
          </>
        }
      />
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto grid w-full max-w-3xl gap-4 px-4 py-5">
          {status?.hint && (
            <button
              type="button"
              onClick={() => openSettings('memory')}
              className="rounded-card border border-dashed border-line-strong px-3.5 py-2.5 text-left text-ui text-pretty text-text-2 hover:bg-quiet"
            >
              {status.hint}
            </button>
          )}
          <SearchInput
            label="Gedächtnis durchsuchen"
            placeholder="Was wissen wir über …? (z. B. „Konkurrenzpreise Juli“)"
            size="lg"
            autoFocus={!isTouchScreen()}
            maxLength={500}
            value={text}
            onChange={setText}
          />
          <MemoryFilters filter={filter} onChange={setFilter} isSearching={query !== ''} />
          <FactDialogs onChanged={reload}>
            {factId && <LinkedFact key={factId} factId={factId} version={version} />}
            {query ? (
              <MemoryHitList query={query} filter={filter} version={version} onChanged={reload} />
            ) : (
              <FactList
                filter={filter}
                version={version}
                highlightedId={factId}
                factsToday={status?.factsToday ?? 0}
                onChanged={reload}
              />
            )}
          </FactDialogs>
        </div>
      </div>
    </div>
  );
}

/** The fact to which a link leads, shown above the list. Renders nothing if it no longer exists. */
function LinkedFact({ factId, version }: { factId: string; version: string }) {
  const { data } = useLoaded(factId, () => api.fact(factId), version);
  if (!data) return null;
  return (
    <section aria-labelledby="linked-fact" className="rounded-card border border-line-strong px-4 py-3">
      <h2 id="linked-fact" className="mb-1.5 text-label font-medium text-text-3">
        Verlinkter Fakt
      </h2>
      <MemoryFactRow fact={data.fact} highlighted />
    </section>
  );
}
