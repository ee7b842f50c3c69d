import { foldName } from '#base/safe-fs/index.ts';
import type { Meeting } from './identity.ts';
import { type Manifest, sameEntry } from './manifest.ts';

/** The node's changes since the last sync. */
export interface ReturnPath {
  toFetch: string[];
  /**
   * Files that changed on both sides. The hub's version is kept, and the node's version gets another name beside it.
   */
  conflicts: string[];
  /** Files that have to be deleted on the hub. */
  toDelete: string[];
}

/**
 * Compares a node's files with those of the last sync and with the hub's. Git folders are never transferred back,
 * because an agent on the node could change the configuration of the hub's repositories.
 */
export function returnPath(before: Manifest, remote: Manifest, hub: Manifest, meeting: Meeting): ReturnPath {
  const path: ReturnPath = { toFetch: [], conflicts: [], toDelete: [] };
  for (const name of Object.keys(remote)) {
    const entry = remote[name];
    const isKnown = sameEntry(entry, before[name]) || sameEntry(entry, hub[name]);
    if (isKnown || inGitDir(name)) continue;
    const isUntouched =
      hub[name] === undefined
        ? before[name] === undefined
        : meeting !== 'other' && sameEntry(hub[name], before[name]);
    (isUntouched ? path.toFetch : path.conflicts).push(name);
  }
  if (meeting !== 'same') return path;
  for (const [name, entry] of Object.entries(before)) {
    if (remote[name] === undefined && sameEntry(entry, hub[name]) && !inGitDir(name))
      path.toDelete.push(name);
  }
  return path;
}

export function inGitDir(path: string): boolean {
  return repositoryOf(path) !== null;
}

/** The folder whose git folder contains the file, "" for the root. Null for a file outside of git folders. */
export function repositoryOf(path: string): string | null {
  // Test with a fast pattern first, because folding names is slow and few paths can match ".git" at all.
  if (!MAYBE_GIT.test(path)) return null;
  const names = path.split('/');
  const index = names.findIndex((name) => foldName(name) === '.git');
  return index < 0 ? null : names.slice(0, index).join('/');
}

/** Letters and dots that fold to those of ".git" are all outside ASCII. */
const MAYBE_GIT = /\.git|[^\0-\x7f]/i;
