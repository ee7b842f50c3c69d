/*
 * Lists the content of an archive as a flat list that looks like a tree. The record's entries are
 * turned into rows that already have their order, their folders and their depth, so rendering only
 * indents them. The totals in the footer come from the record itself, because the rows also
 * include folders and the list may be cut.
 */
import { thousands } from '@norv/shared/format';
import type { ZipPreview as ZipRecord } from '@norv/shared/records/files';
import { useMemo } from 'react';
import { formatBytes } from '../../client/format.ts';
import { FileIcon, FolderIcon } from '../../ui/icons.ts';
import { PreviewFooter } from './data-table.tsx';
import { PreviewStates, type ServerPreviewProps } from './server-preview.tsx';
import { type ZipRow, zipRows } from './zip-rows.ts';

/**
 * Depth 3 gets 1 + 3 * 1.25 = 4.75rem of padding. From depth 12 on it stays at 16rem, which leaves
 * room for the name.
 */
const MAX_INDENTED_DEPTH = 12;

/** The content of an archive as a tree. */
export function ZipPreview(props: ServerPreviewProps) {
  return (
    <PreviewStates {...props} kind="zip">
      {(preview) => <Archive preview={preview} />}
    </PreviewStates>
  );
}

function Archive({ preview: { entries, count, totalSize, truncated } }: { preview: ZipRecord }) {
  // Sorting and adding folders depends only on the entries, so it is repeated only when they
  // change.
  const rows = useMemo(() => zipRows(entries), [entries]);
  return (
    <div className="flex h-full min-h-0 flex-col">
      <ul className="min-h-0 flex-1 overflow-auto py-2 text-ui">
        {rows.map((row) => (
          <ArchiveRow key={`${row.isFolder}${row.path}`} row={row} />
        ))}
      </ul>
      <PreviewFooter>
        {thousands(count)} {count === 1 ? 'Datei' : 'Dateien'} · entpackt {formatBytes(totalSize)}
        {truncated && ' · Liste gekürzt'}
      </PreviewFooter>
    </div>
  );
}

function ArchiveRow({ row: { name, path, depth, isFolder, size } }: { row: ZipRow }) {
  // Folder rows carry a size of 0 from zipRows, so the size is shown for files only.
  const Glyph = isFolder ? FolderIcon : FileIcon;
  return (
    <li
      title={path}
      style={{ paddingLeft: `${1 + Math.min(depth, MAX_INDENTED_DEPTH) * 1.25}rem` }}
      className="flex min-h-7 items-center gap-2 pr-4 [contain-intrinsic-height:auto_1.75rem] [content-visibility:auto]"
    >
      <Glyph aria-hidden className="flex-none text-text-3" />
      <span className={isFolder ? 'min-w-0 flex-1 truncate font-medium' : 'min-w-0 flex-1 truncate'}>
        {name}
      </span>
      {!isFolder && (
        <span className="flex-none text-label text-text-3 tabular-nums">{formatBytes(size)}</span>
      )}
    </li>
  );
}
