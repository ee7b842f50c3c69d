/*
 * Turns the address into a folder path, loads that folder and lets the person search, select and
 * delete its entries. The listing is narrowed by the search first, then by protection and
 * selection, so that the count, the delete button and the header checkbox concern only what the
 * search leaves. Deletions from a row and from the selection share one state: filling it opens the
 * confirmation dialog, and the end of the request clears the selection and loads the listing
 * again.
 */
import type { FileEntry, FileListing } from '@norv/shared/records/files';
import { Fragment, useCallback, useDeferredValue, useMemo, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { navigate, routeHash } from '../../client/router.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { Checkbox } from '../../ui/controls/checkbox.tsx';
import { SearchInput } from '../../ui/controls/field.tsx';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { ChevronRightIcon, FolderOpenIcon, HouseIcon, RefreshCwIcon, Trash2Icon } from '../../ui/icons.ts';
import { EmptyState, PageHeader } from '../../widgets/page.tsx';
import { useMachineName } from '../../widgets/records/machine-name.ts';
import { memorySearchRoute } from '../memory/search-route.ts';
import { DeleteFilesDialog } from './delete-files.tsx';
import { FileList } from './file-list.tsx';
import { folderRoute } from './folder-route.ts';

/** The file browser for what agents have produced, one folder at a time. `pathId` is the URL-encoded path. */
export function FilesScreen({ pathId }: { pathId?: string | undefined }) {
  const path = decodePath(pathId);
  // The key gives each folder a fresh component, so that search, ticks and an open deletion don't
  // carry over to the next one.
  return <Folder key={path} path={path} />;
}

/** Returns the top folder if the address has a broken escape sequence. */
function decodePath(pathId = ''): string {
  // `decodeURIComponent` throws on input such as a lone %, which a hand-edited address can
  // contain.
  try {
    return decodeURIComponent(pathId);
  } catch {
    return '';
  }
}

function Folder({ path }: { path: string }) {
  const isOwner = useIsOwner();
  const machine = useMachineName();
  const { data: listing, error, isLoading, reload } = useLoaded(path, () => api.listFiles(path));
  const [search, setSearch] = useState('');
  // Deferred, so that typing stays fast in a folder with thousands of files.
  const query = useDeferredValue(search).trim();
  // Paths rather than objects, so that ticks still match after a reload. Entries hidden by the
  // search stay in the set, but the header checkbox replaces it as a whole and so drops them.
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  // What the dialog asks about; empty means closed. Kept apart from the ticks, because a row's
  // menu deletes its entry regardless of them.
  const [deleting, setDeleting] = useState<readonly FileEntry[]>([]);

  // The memo keeps the array's identity while listing and query stay the same; `FileList` bases
  // its own memo and item keys on it.
  const shown = useMemo(() => matching(listing?.entries ?? [], query), [listing, query]);
  const deletable = shown.filter((entry) => !entry.protected);
  // With five entries ticked and a search that leaves two of them, the bar shows 2 and the button
  // deletes just these. The other three count again if the search is cleared.
  const chosen = deletable.filter((entry) => selected.has(entry.path));
  // The last breadcrumb is the folder itself, so the one before it is the parent. With a single
  // breadcrumb, or none before the listing is loaded, back leads to the top folder.
  const parent = listing?.breadcrumbs.at(-2)?.path ?? '';

  const choose = useCallback((entry: FileEntry, isChosen: boolean) => {
    // The updater form gets the latest set, so the callback needs no dependencies and stays the
    // same function for the memoized rows.
    setSelected((before) => {
      // A copy, as React can skip the render if it gets the same set back.
      const next = new Set(before);
      if (isChosen) next.add(entry.path);
      else next.delete(entry.path);
      return next;
    });
  }, []);
  const deleteOne = useCallback((entry: FileEntry) => setDeleting([entry]), []);

  // An error takes the place of the list only while there is no listing; otherwise the entries
  // stay in view. An empty result has two meanings, told apart by the query: nothing matches, or
  // the folder is empty.
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <PageHeader
        title="Dateien"
        subtitle={
          isOwner
            ? 'Was deine Agenten erzeugt haben — Aufträge, Artefakte, Anhänge, Projekte'
            : 'Deine Aufträge, Artefakte und Anhänge — dazu die Projektordner, die allen gehören'
        }
        {...(path && { onBack: () => navigate(folderRoute(parent)), backOnNarrowOnly: true })}
        actions={
          <IconButton label="Neu laden" busy={isLoading && listing !== undefined} onClick={reload}>
            <RefreshCwIcon aria-hidden />
          </IconButton>
        }
      />
      <div className="flex flex-none flex-wrap items-center gap-x-4 gap-y-2 px-4 py-3 md:px-6">
        <Breadcrumbs listing={listing} path={path} />
        <div className="ml-auto flex flex-none items-center gap-2 max-md:ml-0 max-md:w-full">
          {chosen.length > 0 && (
            <>
              <span className="text-ui whitespace-nowrap text-text-2 tabular-nums">
                {chosen.length} ausgewählt
              </span>
              <Button variant="danger-ghost" size="sm" onClick={() => setDeleting(chosen)}>
                <Trash2Icon aria-hidden />
                Löschen
              </Button>
            </>
          )}
          <SearchInput
            label="In diesem Ordner suchen"
            size="sm"
            value={search}
            onChange={setSearch}
            className="w-56 max-md:w-auto max-md:flex-1"
          />
        </div>
      </div>
      {error && !listing ? (
        <EmptyState
          icon={<FolderOpenIcon aria-hidden />}
          title="Ordner nicht verfügbar"
          text={error}
          action={<Button onClick={reload}>Noch einmal</Button>}
        />
      ) : !listing ? (
        <div role="status" aria-label="Ordner wird geladen" className="grid gap-3 px-4 md:px-6">
          {[0, 1, 2, 3].map((row) => (
            <Skeleton key={row} className="h-9" />
          ))}
        </div>
      ) : shown.length === 0 ? (
        <EmptyState
          icon={<FolderOpenIcon aria-hidden />}
          title={query ? 'Nichts gefunden' : 'Leerer Ordner'}
          text={
            query
              ? 'Keine Datei in diesem Ordner passt zur Suche. Was Agenten geliefert haben, findest du auch im Gedächtnis.'
              : 'Hier liegt noch nichts.'
          }
          action={
            query && <Button onClick={() => navigate(memorySearchRoute(query))}>Im Gedächtnis suchen</Button>
          }
        />
      ) : (
        <FileList
          entries={shown}
          selected={selected}
          onChoose={choose}
          onDelete={deleteOne}
          head={
            deletable.length > 0 && (
              <Checkbox
                label="Alle auswählen"
                checked={chosen.length === deletable.length || (chosen.length > 0 && 'indeterminate')}
                onChange={(all) => setSelected(new Set(all ? deletable.map((entry) => entry.path) : []))}
              />
            )
          }
        />
      )}
      {listing && !path && (
        <p className="mx-auto max-w-3xl flex-none px-4 py-4 text-center text-label text-pretty text-text-3">
          Agenten: Arbeitsordner je Agent (Aufträge ohne Projekt, Artefakte, Anhänge). Projekte:
          Norvd-Projekte mit Dateien und Ergebnissen —{' '}
          {machine === 'Mac' ? 'Ordner vom Mac gehören dir und' : 'eigene Ordner'} stehen hier nicht.
        </p>
      )}
      <DeleteFilesDialog
        entries={deleting}
        onClose={() => setDeleting([])}
        onDone={() => {
          // Also runs after a failed or partial deletion, so refused entries lose their ticks too.
          // The reload then shows what is left.
          setSelected(new Set());
          reload();
        }}
      />
    </div>
  );
}

function matching(entries: readonly FileEntry[], query: string): readonly FileEntry[] {
  const text = query.toLowerCase();
  if (!text) return entries;
  // A match in either the real name or the label is enough; a null label matches nothing.
  return entries.filter(({ name, label }) =>
    [name, label].some((words) => words?.toLowerCase().includes(text)),
  );
}

function Breadcrumbs({ listing, path }: { listing: FileListing | undefined; path: string }) {
  // Empty until the listing is there, so only the home entry shows while a folder loads.
  const places = listing?.breadcrumbs ?? [];
  const home = (
    <>
      <HouseIcon aria-hidden className="flex-none" />
      Dateien
    </>
  );
  // The last place is the open folder and thus plain text, marked as the current page. In the top
  // folder home takes that role.
  return (
    <nav aria-label="Ordner" className="flex min-w-0 flex-wrap items-center gap-1 text-ui">
      {path ? (
        <a
          href={routeHash(folderRoute(''))}
          className="inline-flex items-center gap-1.5 text-text-2 hover:text-text hover:underline"
        >
          {home}
        </a>
      ) : (
        <span aria-current="page" className="inline-flex items-center gap-1.5 font-medium">
          {home}
        </span>
      )}
      {places.map((place, index) => (
        <Fragment key={place.path}>
          <ChevronRightIcon aria-hidden className="size-3.5 flex-none text-text-3" />
          {index === places.length - 1 ? (
            <span aria-current="page" title={place.name} className="max-w-64 truncate font-medium">
              {place.name}
            </span>
          ) : (
            <a
              href={routeHash(folderRoute(place.path))}
              title={place.name}
              className="max-w-48 truncate text-text-2 hover:text-text hover:underline"
            >
              {place.name}
            </a>
          )}
        </Fragment>
      ))}
    </nav>
  );
}
