/**
 * Repositories whose git folder stays on the node as it is. Git folders never travel to the hub, so the node may have the
 * only copy of their commits: of a clone that an agent made there, or of commits that it added to a clone from the hub.
 */

import { join } from 'node:path';
import { repositoryOf } from '../../folders/index.ts';
import type { BothSides, FolderSync } from './index.ts';
import { hasOwnCommits } from './own-commits.ts';

/**
 * Returns a function that finds the repository to whose git folder a file belongs; null for all other files. With
 * `isAtWork`, an agent may be committing there right now.
 */
export async function nodeRepositories(
  sides: BothSides,
  isAtWork: boolean,
): Promise<FolderSync['repositoryWith']> {
  const { link, folder, hub, node } = sides;
  const replaced = new Set(Object.keys(hub).map(repositoryOf));
  // Each commit adds an object, which is a file that never changes.
  const added = Object.keys(node).filter((name) => hub[name] === undefined && name.includes('/objects/'));
  for (const repository of new Set(added.map(repositoryOf))) {
    if (repository === null || !replaced.has(repository)) continue;
    // In projects, only the hub commits.
    if (link.isProtected(join(folder, repository, 'PROJECT.md'))) continue;
    if (isAtWork || (await hasOwnCommits(sides, repository))) replaced.delete(repository);
  }
  return (name) => {
    const repository = repositoryOf(name);
    return replaced.has(repository) ? null : repository;
  };
}

/**
 * Of the node's files that the hub lacks, returns those to delete. A git folder that only the node has goes when the hub
 * has deleted the folder around it.
 */
export function withoutRepositories(
  { hub, repositoryWith }: FolderSync,
  missing: readonly string[],
): readonly string[] {
  if (!missing.some((name) => repositoryWith(name) !== null)) return missing;
  const staying = foldersOf(Object.keys(hub));
  const emptied = foldersOf(missing.filter((name) => repositoryWith(name) === null));
  return missing.filter((name) => {
    const repository = repositoryWith(name);
    return repository === null || (emptied.has(repository) && !staying.has(repository));
  });
}

/** All folders that contain one of the files. The root is "". */
function foldersOf(names: readonly string[]): Set<string> {
  const folders = new Set<string>();
  for (const name of names) {
    let folder = name;
    do {
      folder = folder.slice(0, Math.max(0, folder.lastIndexOf('/')));
      folders.add(folder);
    } while (folder !== '');
  }
  return folders;
}
