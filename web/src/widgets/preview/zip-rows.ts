import type { ZipPreview } from '@norv/shared/records/files';

export interface ZipRow {
  name: string;
  path: string;
  /** Number of folders above the entry. */
  depth: number;
  isFolder: boolean;
  size: number;
}

/** Maximum depth of folders that get rows of their own. A hostile archive can nest thousands. */
const MAX_DEPTH = 50;

const collator = new Intl.Collator('de');

/**
 * The entries of an archive in order, with a row for each folder. Archives don't have to list their folders, so
 * missing ones are added.
 */
export function zipRows(entries: ZipPreview['entries']): ZipRow[] {
  const sorted = entries
    .map((entry) => ({ ...entry, pieces: splitPath(entry.path) }))
    .filter(({ pieces }) => pieces.length > 0)
    .sort((a, b) => comparePaths(a.pieces, b.pieces));
  const listed = new Set<string>();
  const rows: ZipRow[] = [];
  for (const { pieces, dir, size } of sorted) {
    const folders = dir ? pieces : pieces.slice(0, -1);
    let path = '';
    folders.forEach((name, depth) => {
      path = path ? `${path}/${name}` : name;
      if (listed.has(path)) return;
      listed.add(path);
      rows.push({ name, path, depth, isFolder: true, size: 0 });
    });
    const name = pieces.at(-1);
    if (!dir && name)
      rows.push({ name, path: pieces.join('/'), depth: folders.length, isFolder: false, size });
  }
  return rows;
}

function splitPath(path: string): string[] {
  const pieces = path.split('/').filter(Boolean);
  if (pieces.length <= MAX_DEPTH) return pieces;
  return [...pieces.slice(0, MAX_DEPTH), pieces.slice(MAX_DEPTH).join('/')];
}

function comparePaths(a: readonly string[], b: readonly string[]): number {
  for (const [index, piece] of a.entries()) {
    const other = b[index];
    if (other === undefined) return 1;
    if (piece === other) continue;
    return collator.compare(piece, other) || (piece < other ? -1 : 1);
  }
  return a.length - b.length;
}
