/**
 * Keeps what agents put aside in the mirror's git, because the device's repository replaces the mirror's after each run.
 * An agent that stashes its work to see whether a test failed before may end without taking it back.
 */

import { join } from 'node:path';
import { git } from '#base/git/run.ts';
import { HASH } from '#base/git/shared-repository.ts';
import { readInside, writeAtAnchor } from '#base/safe-fs/index.ts';
import { type ManifestEntry, sameEntry } from '#services/node/folders/index.ts';

const KEPT_S = 30 * 24 * 3600;
/** The folder in `.git` with the kept refs. Device repositories have none of this name. */
const KEPT_REFS = 'refs/norv/';
const REFS_MAX = 20;
const FILE_MAX = 64 * 1024;

const LOOSE_OBJECT = /^objects\/[0-9a-f]{2}\/[0-9a-f]{38}$/;
const STASH = 'refs/stash';
const STASH_LOG = 'logs/refs/stash';

type Entries = ReadonlyMap<string, ManifestEntry | null>;

/** Whether an entry that only the mirror's repository has may hold an agent's work and therefore stays for 30 days. */
export function isAgentsWork(path: string, entry: ManifestEntry | null): boolean {
  const canStay = LOOSE_OBJECT.test(path) || path.startsWith(KEPT_REFS);
  return canStay && entry !== null && Date.now() / 1000 - entry[1] < KEPT_S;
}

/** Returns the branch that the mirror is on. Null if it has no repository, or is on a commit without a branch. */
export function currentBranch(mirror: string): string | null {
  const head = readInside(join(mirror, '.git/HEAD'), mirror, mirror, FILE_MAX)?.toString() ?? '';
  return /^ref: refs\/heads\/(\S{1,250})/.exec(head)?.[1] ?? null;
}

/**
 * Gives the agents' stashes and branches names that survive the update of the repository. Returns these names. `remote`
 * has the entries of the device's `.git`, and `local` those of the mirror's.
 */
export async function keepAgentRefs(mirror: string, remote: Entries, local: Entries): Promise<string[]> {
  const read = (path: string) =>
    readInside(join(mirror, '.git', path), mirror, mirror, FILE_MAX)?.toString() ?? '';
  /** A commit that an agent has made is a single file that the device lacks. */
  const isMadeHere = (hash: string) => {
    const path = `objects/${hash.slice(0, 2)}/${hash.slice(2)}`;
    return local.has(path) && !remote.has(path);
  };
  const found = new Map<string, string>();
  const current = currentBranch(mirror);
  for (const [path, entry] of local) {
    // The files of the branch that is checked out arrive on the device as changes.
    const isBranch = path.startsWith('refs/heads/') && path !== `refs/heads/${current}`;
    if (!entry || sameEntry(entry, remote.get(path) ?? undefined) || found.size >= REFS_MAX) continue;
    if (isBranch || path === STASH) found.set(read(path).trim(), path.slice(path.lastIndexOf('/') + 1));
    // Each line of the log has the hashes before and after an entry. Git finds all stashes but the newest only here.
    if (path !== STASH_LOG) continue;
    for (const [, hash = ''] of read(path).matchAll(/^\S+ (\S+)/gm)) found.set(hash, 'stash');
  }
  const isKept = (hash: string) =>
    [...local.keys()].some((path) => path.startsWith(KEPT_REFS) && path.endsWith(`-${hash.slice(0, 8)}`));
  const kept: string[] = [];
  for (const [hash, name] of found) {
    if (!HASH.test(hash) || !isMadeHere(hash) || isKept(hash) || (await isCheckedOut(mirror, hash))) continue;
    const ref = keepCommit(mirror, hash, name);
    if (ref) kept.push(ref);
  }
  return kept;
}

/** Gives a commit a ref that survives the update of the repository. Returns it, or null if it cannot be written. */
export function keepCommit(mirror: string, hash: string, name: string): string | null {
  const ref = `${KEPT_REFS}${name.replace(/[^\w-]/g, '-')}-${hash.slice(0, 8)}`;
  return writeAtAnchor(join(mirror, '.git', ref), mirror, `${hash}\n`) ? ref : null;
}

/** Whether the files that are checked out contain a commit, so that its changes arrive on the device as files. */
export function isCheckedOut(mirror: string, commit: string): Promise<boolean> {
  const repository = { folder: mirror, gitDir: join(mirror, '.git') };
  const args = ['merge-base', '--is-ancestor', commit, 'HEAD'];
  return git(repository, { args }).then(
    () => true,
    () => false,
  );
}
