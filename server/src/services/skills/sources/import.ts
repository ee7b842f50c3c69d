/** Takes skills from a folder into the library. */

import { realpathSync } from 'node:fs';
import { relative, resolve, sep } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import type { Skill } from '@norv/shared/records/skills';
import { isOwner } from '@norv/shared/team/people';
import { truncate } from '@norv/shared/text';
import { Slices } from '#base/async/slices.ts';
import { HttpError } from '#base/http-error.ts';
import { liesInside } from '#base/safe-fs/open.ts';
import { now } from '#db/store/core.ts';
import { tx } from '#db/tx.ts';
import { GIT, HUMAN, insert, readSkill, type SkillStore, saveSkill } from '../library.ts';
import type { SkillRow } from '../rows.ts';
import { readFolder } from './read-folder.ts';
import type { SkillPlace } from './search.ts';

export interface ImportSource extends SkillPlace {
  commit: string | null;
  branch: string | null;
}

/**
 * Imports the skills at these paths, for a person or (null) for the team. A skill that was already imported from
 * there gets a new version. The first error ends the import, and the skills before it are kept. The event loop can
 * run between two skills, but not while one is being stored.
 */
export async function importSkills(
  store: SkillStore,
  source: ImportSource,
  paths: readonly string[],
  userId: string | null,
): Promise<Skill[]> {
  if (paths.length === 0) throw new HttpError(400, 'Nichts ausgewählt');
  const slices = new Slices();
  const imported = new Map<string, Skill>();
  for (const path of paths) {
    const folder = folderOf(source, path);
    // The same folder may have been named twice, with different paths.
    if (imported.has(folder)) continue;
    const location = source.locationOf(pathBelow(source.base, folder));
    const existing = store.rows.importedFrom(source.source, location, userId);
    if (existing?.userId === null && userId !== null && !isOwner(userId)) {
      throw new HttpError(403, 'Teamweiter Skill — aktualisiert nur der Besitzer.');
    }
    imported.set(
      folder,
      existing
        ? importAgain(store, source, folder, existing)
        : importNew(store, source, folder, { location, userId }),
    );
    await slices.pause();
  }
  return [...imported.values()];
}

/** Gives an imported skill the folder's files as a new version, unless they are the same. */
export function importAgain(
  store: SkillStore,
  { commit, branch }: Pick<ImportSource, 'commit' | 'branch'>,
  folder: string,
  { id, sourceRef }: Pick<SkillRow, 'id' | 'sourceRef'>,
): Skill {
  const files = readFolder(folder);
  const hasMoved = commit !== null && commit !== sourceRef;
  const note = hasMoved ? `Aktualisiert auf ${shortCommit(commit)}` : 'Neu importiert';
  tx(store.rows.db, () => {
    saveSkill(store, id, { files, note }, commit === null ? HUMAN : GIT);
    store.rows.update(id, {
      sourceRef: commit,
      sourceBranch: branch,
      updateCommit: null,
      updateChecked: now(),
    });
  });
  return readSkill(store, id);
}

function importNew(
  store: SkillStore,
  { source, base, commit, branch }: ImportSource,
  folder: string,
  { location, userId }: { location: string; userId: string | null },
): Skill {
  const path = pathBelow(base, folder);
  const files = readFolder(folder);
  const id = tx(store.rows.db, () => {
    const added = insert(store, {
      files,
      slug: path === '.' ? undefined : path.split('/').at(-1),
      sourceType: source,
      sourceLocation: location,
      sourceRef: commit,
      author: source === 'git' ? GIT : HUMAN,
      note: `Importiert aus ${location}${commit ? ` @ ${shortCommit(commit)}` : ''}`,
      userId,
    });
    if (branch !== null) store.rows.update(added.id, { sourceBranch: branch });
    store.audit(HUMAN, 'skill.imported', added.id, { source: location });
    return added.id;
  });
  return readSkill(store, id);
}

/** The folder of a path that a person chose. In a clone, the path must not lead out through a link either. */
function folderOf({ base, source }: ImportSource, path: string): string {
  const outside = () => new HttpError(400, `Pfad außerhalb: ${truncate(path, 300)}`);
  const folder = resolve(base, path);
  if (!isWithin(base, folder)) throw outside();
  let real: string;
  try {
    real = realpathSync(folder);
  } catch (error) {
    if (errorCode(error) === undefined) throw error;
    throw new HttpError(400, `Pfad nicht gefunden: ${truncate(path, 300)}`);
  }
  if (source === 'git' && !isWithin(realpathSync(base), real)) throw outside();
  return folder;
}

function isWithin(base: string, folder: string): boolean {
  const path = relative(base, folder);
  return path === '' || liesInside(path);
}

function pathBelow(base: string, folder: string): string {
  return relative(base, folder).split(sep).join('/') || '.';
}

function shortCommit(commit: string): string {
  return commit.slice(0, 7);
}
