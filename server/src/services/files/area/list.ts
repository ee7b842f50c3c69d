/** Lists a folder of the files area. Names are filtered by visibility before any title is looked up. */

import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { FileEntry, FileListing } from '@norv/shared/records/files';
import { isOwner } from '@norv/shared/team/people';
import { Slices } from '#base/async/slices.ts';
import { HttpError } from '#base/http-error.ts';
import { statInside } from '#base/safe-fs/index.ts';
import { label, taskHint } from './labels.ts';
import { isStable, notFound, readNames, trimSlashes } from './path.ts';
import { Protection } from './protect.ts';
import type { Viewer } from './viewer.ts';

/** These roots are listed only when the person sees something in them. */
const OPTIONAL_ROOTS = ['rounds', 'outside'];

interface Listing {
  viewer: Viewer;
  protection: Protection;
  slices: Slices;
}

export function list(viewer: Viewer, path: string): Promise<FileListing> {
  const listing = { viewer, protection: new Protection(viewer), slices: new Slices() };
  return trimSlashes(path) === '' ? listRoots(listing) : listFolder(listing, path);
}

async function listRoots(listing: Listing): Promise<FileListing> {
  const { dataDir, person } = listing.viewer;
  const entries: FileEntry[] = [];
  for (const rel of ['projects', isOwner(person) ? 'work' : `members/${person}`, ...OPTIONAL_ROOTS]) {
    if (!existsSync(join(dataDir, rel))) continue;
    const entry = await buildEntry(listing, rel);
    if (!entry) throw new HttpError(500, 'Nicht ohne Link erreichbar');
    if (entry.count || !OPTIONAL_ROOTS.includes(rel)) entries.push(entry);
  }
  return { path: '', breadcrumbs: [], entries };
}

async function listFolder(listing: Listing, path: string): Promise<FileListing> {
  const { viewer, protection, slices } = listing;
  const { dataDir } = viewer;
  const { abs, rel } = viewer.locate(path);
  if (!isStable(dataDir, rel)) throw notFound();
  if (!statInside(abs, dataDir, dataDir)?.isDirectory()) throw new HttpError(400, 'Kein Ordner');
  const names = await visibleNames(listing, rel);
  if (!names) throw notFound();
  await protection.prepare(slices);

  const entries: FileEntry[] = [];
  for (const name of names) {
    const entry = await buildEntry(listing, `${rel}/${name}`);
    const isStrayFolder = rel === 'projects' && entry?.kind === 'folder' && !viewer.projectToPath(entry.path);
    if (entry && !isStrayFolder) entries.push(entry);
    await slices.pause();
  }
  entries.sort(byKindAndTime);
  if (!isStable(dataDir, rel)) throw notFound();
  return { path: rel, breadcrumbs: breadcrumbs(viewer, rel), entries };
}

/** Returns the names that the person may see. Null if the folder cannot be read or was moved meanwhile. */
async function visibleNames({ viewer, slices }: Listing, rel: string): Promise<string[] | null> {
  const names = readNames(viewer.dataDir, rel);
  if (!names || viewer.ownerOf(rel)) return names;
  const visible: string[] = [];
  for (const name of names) {
    await slices.pause();
    if (viewer.sees(`${rel}/${name}`)) visible.push(name);
  }
  return visible;
}

/** Returns null if the entry is missing or behind a link. */
async function buildEntry(listing: Listing, rel: string): Promise<FileEntry | null> {
  const { viewer, protection } = listing;
  const abs = join(viewer.dataDir, rel);
  // Use the parent as root. If the parent is replaced by a link during the listing, the link is not followed.
  const status = statInside(abs, dirname(abs), viewer.dataDir);
  if (!status) return null;
  const isFolder = status.isDirectory();
  const reason = protection.reason(rel);
  return {
    name: basename(rel),
    path: rel,
    kind: isFolder ? 'folder' : 'file',
    size: isFolder ? null : status.size,
    count: isFolder ? ((await visibleNames(listing, rel))?.length ?? null) : null,
    // `toJSON` returns null for an invalid time, which a container may have set, while `toISOString` would throw.
    changed: status.mtime.toJSON(),
    label: label(viewer, rel),
    protected: reason !== null,
    hint: reason ?? taskHint(viewer, rel),
  };
}

function byKindAndTime(a: FileEntry, b: FileEntry): number {
  if (a.kind !== b.kind) return a.kind === 'folder' ? -1 : 1;
  const [first, second] = [a.changed ?? '', b.changed ?? ''];
  return Number(first < second) - Number(first > second);
}

function breadcrumbs(viewer: Viewer, rel: string): FileListing['breadcrumbs'] {
  const names = rel.split('/');
  const crumbs = names.map((name, index) => {
    const path = names.slice(0, index + 1).join('/');
    return { name: label(viewer, path) ?? name, path };
  });
  // A member's path starts at their own area instead of `members`.
  return rel.startsWith('members/') ? crumbs.slice(1) : crumbs;
}
