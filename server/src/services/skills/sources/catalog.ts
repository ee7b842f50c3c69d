/**
 * The catalogue of skills that ships with the daemon. Start-up installs the folder `bundled` for the team and keeps it
 * current, unless a person changed or deleted a skill; people install the folder `optional` themselves.
 */

import { type Dirent, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CatalogSkill, Skill, SkillTrust } from '@norv/shared/records/skills';
import { HttpError } from '#base/http-error.ts';
import { now } from '#db/store/core.ts';
import { tx } from '#db/tx.ts';
import {
  displayName,
  hashOf,
  SKILL_MD,
  type SkillFrontmatter,
  skillFrontmatter,
  trustOf,
} from '../format.ts';
import { addRevision, CATALOG, HUMAN, insert, installedFor, readSkill, type SkillStore } from '../library.ts';
import { readFolder, scanFolder } from './read-folder.ts';

/** Built-in skills of earlier releases, which start-up removes where nobody changed or uses them. */
const RETIRED_BUNDLED = ['ergebnis-schreiben', 'recherche-mit-quellen'];

/**
 * The slice of the store that the catalogue functions need besides `SkillStore`. `catalogDir` is
 * the parent of the folders `bundled` and `optional`.
 */
interface Catalog {
  catalogDir: string;
}

/**
 * One skill as found on disk. The slug is the folder's name, not the name in the header, and
 * library rows are matched by it.
 */
interface CatalogEntry {
  slug: string;
  folder: string;
  bundled: boolean;
  header: SkillFrontmatter;
}

/**
 * Goes through the bundled skills once and counts those it inserts and those it gives a new
 * version. A second run over the same files adds no version, because the stored hash then equals
 * the folder's. An error from `readFolder` is not caught here, so the skills after that folder are
 * not reached.
 */
export function initCatalog(store: SkillStore & Catalog): { added: number; updated: number } {
  const { rows, catalogDir } = store;
  rows.renameCatalogAuthor();
  for (const slug of RETIRED_BUNDLED) retire(store, slug);

  const counts = { added: 0, updated: 0 };
  for (const { slug, folder } of entriesIn(catalogDir, 'bundled')) {
    const files = readFolder(folder);
    const catalogHash = hashOf(files);
    const [existing] = rows.from('catalog', slug);
    if (!existing) {
      // Without a catalogue row, a taken slug belongs to another skill, which keeps it. Nothing is
      // stored, so the next start tries again.
      if (rows.slugTaken(slug)) continue;
      insertFromCatalog(store, { slug, folder }, null);
      counts.added++;
      continue;
    }
    // Whoever wrote the current version decides: after an edit by a person, the author is no
    // longer `CATALOG`, and updates stop. A version that cannot be found counts as changed too.
    const isUnchanged = rows.version(existing.currentVersionId)?.author === CATALOG;
    // A deleted skill still has its row, so it ends here and is not inserted again as new.
    if (existing.deleted || !isUnchanged || existing.catalogHash === catalogHash) continue;
    // Files and hash must change together. With only the hash stored, the next start would take
    // the old files for current; with only the files, it would add the same version again.
    tx(rows.db, () => {
      addRevision(store, existing.id, { files, author: CATALOG, note: 'Katalog-Update' });
      rows.update(existing.id, { catalogHash });
    });
    counts.updated++;
  }
  return counts;
}

/**
 * Reads the headers from disk on every call. `installed` depends on the person, so the result must
 * not be shared between users.
 */
export function skillCatalog({ rows, catalogDir }: SkillStore & Catalog, userId: string): CatalogSkill[] {
  return entries(catalogDir).map(({ slug, bundled, header }) => ({
    slug,
    name: displayName(header),
    description: header.description,
    category: header.category ?? null,
    bundled,
    installed: installedFor(rows, slug, userId) !== undefined,
  }));
}

/** Installs a private copy, or returns the skill that the person already has. */
export function installSkill(store: SkillStore & Catalog, slug: string, userId: string): Skill {
  // The slug is compared with the folders found and never joined into a path, so a value such as
  // `../x` ends in the 404.
  const entry = entries(store.catalogDir).find((known) => known.slug === slug);
  if (!entry) throw new HttpError(404, 'Skill nicht im Katalog');
  const existing = installedFor(store.rows, slug, userId);
  if (existing) return readSkill(store, existing.id);
  const installed = insertFromCatalog(store, entry, userId);
  store.audit(HUMAN, 'skill.installed', installed.id, { catalog: slug });
  return installed;
}

export interface CatalogInfo {
  name: string;
  description: string;
  trust: SkillTrust;
}

/** Describes a catalogue skill, or returns null if there is none of that name. */
export function catalogInfo({ catalogDir }: Catalog, slug: string): CatalogInfo | null {
  const entry = entries(catalogDir).find((known) => known.slug === slug);
  if (!entry) return null;
  const { header, folder } = entry;
  // Trust is judged from the list of files, without reading their contents. `scanFolder` can
  // throw, for example for too many files, so null means only that the slug is unknown.
  return {
    name: displayName(header),
    description: header.description,
    trust: trustOf(scanFolder(folder)),
  };
}

/**
 * Stores the folder as a new skill, for a person or (null) for the team. The hash comes from the
 * same files that are stored, so the next start sees no difference until the folder changes.
 */
function insertFromCatalog(
  store: SkillStore,
  { slug, folder }: Pick<CatalogEntry, 'slug' | 'folder'>,
  userId: string | null,
): Skill {
  const files = readFolder(folder);
  return insert(store, {
    files,
    slug,
    sourceType: 'catalog',
    sourceLocation: slug,
    catalogHash: hashOf(files),
    author: CATALOG,
    note: 'Aus dem Katalog',
    userId,
  });
}

/**
 * Marks a skill as deleted only if its current version is still the catalogue's and no agent has
 * it. Otherwise it stays, and the next start checks again. Once marked, it no longer matches, so
 * the audit entry is not repeated.
 */
function retire({ rows, audit }: SkillStore, slug: string): void {
  const retired = rows.from('catalog', slug).find(({ id, deleted, currentVersionId }) => {
    const isUnchanged = rows.version(currentVersionId)?.author === CATALOG;
    return !deleted && isUnchanged && rows.agentsOf(id).length === 0;
  });
  if (!retired) return;
  const time = now();
  rows.update(retired.id, { deleted: time, updated: time });
  audit('system', 'skill.retired', retired.id, { slug });
}

function entries(catalogDir: string): CatalogEntry[] {
  const all = [...entriesIn(catalogDir, 'bundled'), ...entriesIn(catalogDir, 'optional')];
  return all.sort((a, b) => (a.slug < b.slug ? -1 : 1));
}

/** The valid skills of one catalogue folder, by slug. */
function entriesIn(catalogDir: string, kind: 'bundled' | 'optional'): CatalogEntry[] {
  const parent = join(catalogDir, kind);
  return foldersIn(parent).flatMap((slug) => {
    const folder = join(parent, slug);
    const result = skillFrontmatter(readText(join(folder, SKILL_MD)));
    return result.ok ? [{ slug, folder, bundled: kind === 'bundled', header: result.header }] : [];
  });
}

/**
 * Folder names in sorted order. A parent that cannot be read counts as empty, so a missing
 * `optional` is no error. Links to folders are left out, because `isDirectory` is false for a
 * link.
 */
function foldersIn(parent: string): string[] {
  let found: Dirent[];
  try {
    found = readdirSync(parent, { withFileTypes: true });
  } catch {
    return [];
  }
  return found
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name)
    .sort();
}

/**
 * A file that cannot be read becomes empty text, so one bad folder does not break the whole
 * listing with an exception.
 */
function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
