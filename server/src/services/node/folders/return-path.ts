import { foldName } from '#base/safe-fs/index.ts';
import { type Manifest, sameEntry } from './manifest.ts';

/** The changes on a node since the last sync. */
export interface ReturnPath {
  toFetch: string[];
  /** Changed on both sides. The hub's version stays, and the node's is placed beside it. */
  conflicts: string[];
  /** To be deleted on the hub. */
  toDelete: string[];
}

/**
 * Compares a node's files with those of the last sync and with the hub's. Files in git folders never come back: an
 * agent on the node could otherwise change the configuration of the hub's repositories.
 */
export function returnPath(before: Manifest, remote: Manifest, hub: Manifest): ReturnPath {
  const path: ReturnPath = { toFetch: [], conflicts: [], toDelete: [] };
  for (const name of Object.keys(remote)) {
    const entry = remote[name];
    const isKnown = sameEntry(entry, before[name]) || sameEntry(entry, hub[name]);
    if (isKnown || inGitDir(name)) continue;
    const isUntouched =
      hub[name] === undefined ? before[name] === undefined : sameEntry(hub[name], before[name]);
    (isUntouched ? path.toFetch : path.conflicts).push(name);
  }
  for (const [name, entry] of Object.entries(before)) {
    if (remote[name] === undefined && sameEntry(entry, hub[name]) && !inGitDir(name))
      path.toDelete.push(name);
  }
  return path;
}

export function inGitDir(path: string): boolean {
  // Most paths hold nothing that could fold to ".git", and folding is slow.
  return MAYBE_GIT.test(path) && path.split('/').some((name) => foldName(name) === '.git');
}

/** Compatibility forms of the letters and of the dot all lie outside ASCII. */
const MAYBE_GIT = /\.git|[^\0-\x7f]/i;
