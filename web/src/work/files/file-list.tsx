/*
 * Draws one folder's entries as a virtualized list, while the entries, the selection and the
 * deletion itself belong to the parent. The list works out which labels occur more than once and
 * gives each drawn row its entry and flags; the row adds icon, link, size and menu. Ticks and
 * delete requests go back up through the callbacks with the whole entry. Protected entries can
 * still be opened, but have a lock in place of the checkbox and a disabled delete item.
 */
import type { FileEntry } from '@norv/shared/records/files';
import { TASK_STATUSES } from '@norv/shared/records/task';
import { counted } from '@norv/shared/text';
import { useVirtualizer } from '@tanstack/react-virtual';
import { memo, type ReactNode, useCallback, useMemo, useRef } from 'react';
import { api } from '../../client/api/index.ts';
import { formatBytes, formatShortDate, formatShortDateTime } from '../../client/format.ts';
import { routeHash } from '../../client/router.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { Checkbox } from '../../ui/controls/checkbox.tsx';
import { cx } from '../../ui/cx.ts';
import {
  DownloadIcon,
  EllipsisIcon,
  ExternalLinkIcon,
  FileCodeIcon,
  FileIcon,
  FileImageIcon,
  FileTextIcon,
  FolderIcon,
  FolderOpenIcon,
  type Icon,
  LockIcon,
  Trash2Icon,
  UsersIcon,
} from '../../ui/icons.ts';
import { DropdownMenu, MenuItem, MenuSeparator } from '../../ui/layers/menu.tsx';
import { rootFontSize } from '../../ui/theme/root-font-size.ts';
import { taskStatusInfo } from '../../widgets/records/status.tsx';
import { folderRoute } from './folder-route.ts';

export interface FileListProps {
  /**
   * Drawn in this order, without sorting or filtering. Paths must be unique, as they are the row
   * keys.
   */
  entries: readonly FileEntry[];
  /**
   * Paths, not entries. Paths that aren't in the list have no effect here.
   */
  selected: ReadonlySet<string>;
  /** Pass stable functions, so that the rows don't render again while the person types or scrolls. */
  onChoose: (entry: FileEntry, isChosen: boolean) => void;
  onDelete: (entry: FileEntry) => void;
  /** Header content with the checkbox for all entries. Without it there is no header row. */
  head: ReactNode;
}

/** Row height in rem; rows with a second line have the same. */
const ROW_HEIGHT = 3.25;

/**
 * Shared by the header and the rows, so that their columns line up. Narrow screens have three
 * tracks and wider ones five, so the size and date cells must be hidden below md, or they would
 * push the menu into a second grid line.
 */
const COLUMNS =
  'grid grid-cols-[1.5rem_minmax(0,1fr)_2.5rem] items-center gap-x-3 md:grid-cols-[1.5rem_minmax(0,1fr)_7rem_6rem_2.5rem]';

/** The entries of a folder. Only rows near the viewport are rendered, because a folder can have thousands. */
export function FileList({ entries, selected, onChoose, onDelete, head }: FileListProps) {
  const scroller = useRef<HTMLDivElement>(null);
  // The virtualizer counts in pixels: at a root font size of 16 px a row takes 3.25 × 16 = 52 px.
  const rowHeight = ROW_HEIGHT * rootFontSize();
  // Looks only at the entries passed in: when a search hides one of two twins, the other no longer
  // shows its real name in the second line.
  const repeated = useMemo(() => repeatedLabels(entries), [entries]);
  const rows = useVirtualizer({
    count: entries.length,
    getScrollElement: () => scroller.current,
    // Rows aren't measured after drawing, so this is their final height and not a first guess.
    // Taller content would run into the next row.
    estimateSize: () => rowHeight,
    // A new function makes the virtualizer compute the places of all rows again.
    getItemKey: useCallback((index: number) => entries[index]?.path ?? index, [entries]),
    overscan: 10,
  });
  return (
    <div className="flex min-h-0 flex-1 flex-col px-2 md:px-4">
      {head && (
        <div className={cx(COLUMNS, 'h-9 flex-none border-b border-line px-2 text-label text-text-3')}>
          {head}
          <span>Name</span>
          <span className="text-right max-md:hidden">Größe</span>
          <span className="text-right max-md:hidden">Geändert</span>
        </div>
      )}
      <div ref={scroller} className="min-h-0 flex-1 overflow-y-auto overscroll-contain">
        <ul aria-label="Dateien und Ordner" className="relative" style={{ height: rows.getTotalSize() }}>
          {rows.getVirtualItems().map(({ index, key, start, size }) => {
            const entry = entries[index];
            return (
              entry && (
                <li
                  key={key}
                  aria-setsize={entries.length}
                  aria-posinset={index + 1}
                  className="absolute inset-x-0 top-0"
                  style={{ height: size, transform: `translateY(${start}px)` }}
                >
                  <FileRow
                    entry={entry}
                    hasTwin={entry.label !== null && repeated.has(entry.label)}
                    isSelected={!entry.protected && selected.has(entry.path)}
                    onChoose={onChoose}
                    onDelete={onDelete}
                  />
                </li>
              )
            );
          })}
        </ul>
      </div>
    </div>
  );
}

/** The labels that several entries have, such as the title of two tasks. */
function repeatedLabels(entries: readonly FileEntry[]): ReadonlySet<string> {
  // One pass with two sets: for the labels A, B, A the second A is already in `seen`, so the
  // result holds just A.
  const seen = new Set<string>();
  const repeated = new Set<string>();
  for (const { label } of entries) {
    if (label === null) continue;
    // Must come before the add below, or each label would count as its own repeat.
    if (seen.has(label)) repeated.add(label);
    seen.add(label);
  }
  return repeated;
}

interface FileRowProps extends Pick<FileListProps, 'onChoose' | 'onDelete'> {
  entry: FileEntry;
  /** Another entry has the same label, so that the row also needs the real name. */
  hasTwin: boolean;
  isSelected: boolean;
}

/**
 * Memoized, as scrolling renders the list again and again. While the entry objects and callbacks
 * keep their identity, a tick renders only the row whose flag changes.
 */
const FileRow = memo(function FileRow({ entry, hasTwin, isSelected, onChoose, onDelete }: FileRowProps) {
  const { name, path, kind, label, hint, changed } = entry;
  const title = label ?? name;
  const isFolder = kind === 'folder';
  // Folders open in the same tab through the hash route, files in a new one. The menu gets the
  // same object, so both ways of opening agree.
  const link = isFolder
    ? { href: routeHash(folderRoute(path)) }
    : { href: api.filesUrl(path), target: '_blank', rel: 'noopener' };
  // A protected entry's hint is already the tooltip of the lock, so the row doesn't repeat it.
  const ownHint = !entry.protected && hint && germanHint(hint);
  // The link's `after` layer covers the whole row, so that a click beside the title opens the
  // entry too. Checkbox, lock and menu button need z-1 to lie above it; a new control without it
  // would be covered by the link.
  return (
    <div
      className={cx(
        COLUMNS,
        'relative h-full rounded-control px-2',
        isSelected ? 'bg-pressed' : 'hover:bg-quiet',
      )}
    >
      {entry.protected ? (
        <span
          role="img"
          aria-label={hint ?? 'Geschützt'}
          title={hint ?? 'Geschützt'}
          className="z-1 grid size-5 place-items-center text-text-3"
        >
          <LockIcon aria-hidden className="size-3.5" />
        </span>
      ) : (
        <Checkbox
          label={`${title} auswählen`}
          checked={isSelected}
          onChange={(isChosen) => onChoose(entry, isChosen)}
          className="z-1"
        />
      )}
      <a
        {...link}
        title={label ? `${label} (${name})` : name}
        className="flex min-w-0 items-center gap-3 outline-none after:absolute after:inset-0 after:rounded-control focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-focus"
      >
        <FileEntryIcon entry={entry} />
        <span className="grid min-w-0">
          <span className="truncate text-head">{title}</span>
          {(ownHint || hasTwin) && (
            <span className="truncate text-label text-text-3">
              {ownHint}
              {hasTwin && (
                <>
                  {ownHint && ' · '}
                  {/* Versions of one file often come on the same day. */}
                  {changed && `${formatShortDateTime(changed)} · `}
                  <span className="font-mono">{name}</span>
                </>
              )}
            </span>
          )}
        </span>
      </a>
      <span className="text-right text-label text-text-3 tabular-nums max-md:hidden">{sizeOf(entry)}</span>
      <span className="text-right text-label text-text-3 tabular-nums max-md:hidden">
        {changed && formatShortDate(changed)}
      </span>
      <FileMenu entry={entry} title={title} link={link} onDelete={onDelete} />
    </div>
  );
});

interface FileMenuProps {
  entry: FileEntry;
  title: string;
  link: { href: string; target?: string };
  onDelete: (entry: FileEntry) => void;
}

/**
 * Offers the row's link again, plus download and deletion. For a protected entry the delete item
 * is disabled and shows the hint as its reason.
 */
function FileMenu({ entry, title, link, onDelete }: FileMenuProps) {
  const isFolder = entry.kind === 'folder';
  return (
    <DropdownMenu
      align="end"
      trigger={
        <IconButton
          label={`Aktionen für ${title}`}
          tooltip="Aktionen"
          size="sm"
          className="z-1 justify-self-end"
        >
          <EllipsisIcon aria-hidden />
        </IconButton>
      }
    >
      <MenuItem
        icon={isFolder ? <FolderOpenIcon aria-hidden /> : <ExternalLinkIcon aria-hidden />}
        onSelect={() => window.open(link.href, link.target ?? '_self', 'noopener')}
      >
        {isFolder ? 'Öffnen' : 'In neuem Tab öffnen'}
      </MenuItem>
      {!isFolder && (
        <MenuItem
          icon={<DownloadIcon aria-hidden />}
          onSelect={() => window.open(api.filesUrl(entry.path, true), '_self')}
        >
          Herunterladen
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem
        destructive
        icon={<Trash2Icon aria-hidden />}
        disabled={entry.protected}
        onSelect={() => onDelete(entry)}
      >
        {entry.protected ? (entry.hint ?? 'Geschützt') : 'Löschen…'}
      </MenuItem>
    </DropdownMenu>
  );
}

/** Translates the status in the daemon's hint, such as "Auftrag · done". */
function germanHint(hint: string): string {
  // `exec` returns null for a hint of another form; the empty array then leaves `status`
  // undefined, and the hint comes back unchanged.
  const [, status] = /^Auftrag · (\w+)$/.exec(hint) ?? [];
  // Looking the word up in the list, instead of casting it, makes sure that only a known status
  // indexes `taskStatusInfo`.
  const known = TASK_STATUSES.find((one) => one === status);
  return known ? `Auftrag · ${taskStatusInfo[known].label}` : hint;
}

function sizeOf({ kind, size, count }: FileEntry): string {
  if (kind === 'file') return formatBytes(size ?? 0);
  // An unknown count leaves the cell empty, while a count of 0 is still shown.
  if (count === null) return '';
  return counted(count, 'Eintrag', 'Einträge');
}

/** Checked in order; the first pattern that matches gives the icon. */
const FILE_ICONS: readonly [RegExp, Icon][] = [
  [/\.(png|jpe?g|gif|webp|svg|avif)$/i, FileImageIcon],
  [/\.(md|txt|csv|pdf|docx?)$/i, FileTextIcon],
  [/\.(html?|json|jsx?|tsx?|py|sh|css|ya?ml)$/i, FileCodeIcon],
];

/** Folders that belong to several agents or people. */
const SHARED_FOLDER = /^(work|rounds|members\/[^/]+)$/;

function FileEntryIcon({ entry: { name, path, kind } }: { entry: FileEntry }) {
  // Folders are judged by their whole path, files by the end of their name and not by their label.
  // So `members/a` gets the shared icon and `members/a/b` the plain one; a file without a listed
  // extension gets `FileIcon`.
  const Glyph =
    kind === 'folder'
      ? SHARED_FOLDER.test(path)
        ? UsersIcon
        : FolderIcon
      : (FILE_ICONS.find(([names]) => names.test(name))?.[1] ?? FileIcon);
  return <Glyph aria-hidden className="flex-none text-text-3" />;
}
