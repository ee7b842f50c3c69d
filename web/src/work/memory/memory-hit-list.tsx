/*
 * Runs a memory search and draws the hits in two groups: first those with at least one match
 * reason, then those without, under a heading of their own. A hit that carries a `memoryEntry`
 * becomes a `MemoryFactRow`; the others go to `HitRow`, which can open the source and remove the
 * hit. After a removal `HitRow` calls `onChanged`, which in `MemoryScreen` raises a counter, so
 * `version` changes and the same search runs again. Nothing is taken out of the list locally.
 */
import type { MemoryHit, MemorySearchReason } from '@norv/shared/records/memory';
import { api } from '../../client/api/index.ts';
import { listOf } from '../../client/http.ts';
import { openViewer } from '../../client/loading/loaders.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { selectChat } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import { EllipsisIcon, SearchIcon, Trash2Icon } from '../../ui/icons.ts';
import { DropdownMenu, MenuItem } from '../../ui/layers/menu.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { isSafeLink } from '../../widgets/links.ts';
import { LoadFailure } from '../../widgets/load-failure.tsx';
import { EmptyState } from '../../widgets/page.tsx';
import { MemorySourceIcon } from '../../widgets/records/memory.tsx';
import { showMessage } from '../../widgets/show-message.ts';
import { toastError } from '../../widgets/toast-error.ts';
import { formatDay, MemoryFactRow } from './fact-row.tsx';
import { ListSkeleton } from './list-skeleton.tsx';
import { factFilter, type MemoryFilter } from './memory-filters.tsx';
import { hitText, noHitsText } from './memory-texts.ts';

/**
 * `satisfies` demands a label for each `MemorySearchReason` at compile time, while the wider
 * declared type makes a lookup possibly undefined. `HitRow` therefore falls back to the raw reason
 * if the server sends one that has no label here.
 */
const MEMORY_HIT_REASON_LABELS: Partial<Record<string, string>> = {
  vector: 'Bedeutung',
  keyword: 'Stichwort',
  substring: 'Teilwort',
} satisfies Record<MemorySearchReason, string>;

export interface MemoryHitListProps {
  query: string;
  filter: MemoryFilter;
  /**
   * Changes when the same search should be asked again, for example from "5/0" to "5/1" after a
   * removal.
   */
  version: string;
  onChanged: () => void;
}

/** The search results. Previous results stay visible while they are loaded again. */
export function MemoryHitList({ query, filter, version, onChanged }: MemoryHitListProps) {
  // `from` is added only when it is set, so without a time filter the request has no such key.
  const asked = {
    q: query,
    ...factFilter(filter),
    area: filter.area,
    ...(filter.from && { from: filter.from }),
  };
  // The object is new on each render, so its JSON serves as the key: equal searches give equal
  // strings. Whatever `useLoaded` returns besides the data goes on to `LoadFailure`.
  const { data: hits, ...load } = useLoaded(
    JSON.stringify(asked),
    async () => listOf(await api.searchMemory(asked)),
    version,
  );
  // Stays undefined until hits have arrived, so the empty state below can't flash up during the
  // first load. With reasons `['vector']`, `[]` and `[]`, one hit is found and two are unrelated.
  // If no hit has a reason, the empty state appears and the unrelated ones still follow it.
  const found = hits?.filter(({ reasons }) => reasons.length > 0);
  const unrelated = hits?.filter(({ reasons }) => reasons.length === 0) ?? [];
  const rows = (some: readonly MemoryHit[] = []) => (
    <div className="divide-y divide-line">
      {some.map((hit) =>
        hit.memoryEntry ? (
          <MemoryFactRow key={hit.chunkId} fact={hit.memoryEntry} />
        ) : (
          <HitRow key={hit.chunkId} hit={hit} onChanged={onChanged} />
        ),
      )}
    </div>
  );
  return (
    <>
      <LoadFailure {...load} />
      {!hits && !load.error && <ListSkeleton />}
      {found?.length === 0 && <EmptyState icon={<SearchIcon aria-hidden />} {...noHitsText(filter)} />}
      {hits && hits.length > 0 && (
        <>
          {rows(found)}
          {unrelated.length > 0 && <h2 className="text-ui font-medium text-text-3">Entfernt ähnlich</h2>}
          {rows(unrelated)}
          <p className="text-label text-pretty text-text-3">Stand {formatDay(Date.now())}.</p>
        </>
      )}
    </>
  );
}

function HitRow({ hit, onChanged }: { hit: MemoryHit; onChanged: () => void }) {
  const { chunkId, sourceType, sourceId, chatId, heading, reasons, link } = hit;
  // The chats of deleted agents stay in the search, and no page shows them.
  const isGone = useAppStore((state) => sourceType === 'message' && !selectChat(state, chatId));

  // The row stays until the server has confirmed the removal and the list has loaded again. On
  // failure `onChanged` isn't called, and only the error is shown.
  async function forget(): Promise<void> {
    try {
      const { note } = await api.forgetChunk(chunkId);
      toast.success(note ?? 'Aus dem Gedächtnis entfernt');
      onChanged();
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <article className="flex items-start gap-3 py-3">
      <div className="grid min-w-0 flex-1 gap-1">
        <header className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <MemorySourceIcon type={sourceType} />
          <h2 className="max-w-full truncate text-ui font-medium">{heading}</h2>
          {reasons.map((reason) => (
            <Badge key={reason}>{MEMORY_HIT_REASON_LABELS[reason] ?? reason}</Badge>
          ))}
        </header>
        <p className="line-clamp-6 text-ui wrap-anywhere text-text-2">{hitText(hit)}</p>
        {isSafeLink(link) && !isGone && (
          <a
            href={link}
            onClick={() => {
              // These calls come on top of the link's own navigation, as the handler doesn't
              // prevent it. Other source types just follow the `href`.
              if (sourceType === 'message' && chatId) showMessage({ id: sourceId, chatId });
              if (sourceType === 'artifact') openViewer({ type: 'artifact', id: sourceId });
            }}
            className="w-fit text-label font-medium text-text-2 underline underline-offset-4 hover:text-text"
          >
            Öffnen
          </a>
        )}
      </div>
      <DropdownMenu
        align="end"
        trigger={
          <IconButton label="Aktionen" of={heading} size="sm">
            <EllipsisIcon aria-hidden />
          </IconButton>
        }
      >
        <MenuItem destructive icon={<Trash2Icon aria-hidden />} onSelect={() => void forget()}>
          Aus dem Gedächtnis entfernen
        </MenuItem>
      </DropdownMenu>
    </article>
  );
}
