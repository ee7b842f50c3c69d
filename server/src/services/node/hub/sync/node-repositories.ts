/**
 * Repositories whose git folder only the node has, such as a clone that an agent made there. Git folders never travel to
 * the hub, so the node has the only copy of their commits.
 */

import { type Manifest, repositoryOf } from '../../folders/index.ts';

/** Returns a function that finds the repository to whose git folder a file belongs; null for all other files. */
export function nodeRepositories(hub: Manifest): (name: string) => string | null {
  const onHub = new Set(Object.keys(hub).map(repositoryOf));
  return (name) => {
    const repository = repositoryOf(name);
    return onHub.has(repository) ? null : repository;
  };
}

/**
 * Of the node's files that the hub lacks, returns those to delete. A git folder that only the node has goes when the hub
 * has deleted the folder around it.
 */
export function withoutRepositories(hub: Manifest, missing: readonly string[]): readonly string[] {
  const repositoryWith = nodeRepositories(hub);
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
