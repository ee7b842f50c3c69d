/**
 * Answers whether git is busy in a repository. A person who aborts the operation gets the files back as they were before
 * it, so whatever was written or committed meanwhile would be lost.
 */

/** The folders in `.git` that exist while a rebase waits for its continuation. */
export const REBASE = ['rebase-merge', 'rebase-apply'];

/** Files and folders in `.git` that exist while an operation waits for its continuation. */
const UNFINISHED = [...REBASE, 'MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD'];

/** Exists while a git command changes the index. */
const LOCK = 'index.lock';

/** A lock of this age was left behind by a command that was killed. */
const OLD_LOCK_MS = 10 * 60_000;

/** `changedMs` returns the modification time of an entry in `.git`, or null if there is none. */
export function isGitBusy(changedMs: (name: string) => number | null): boolean {
  const locked = changedMs(LOCK);
  return (
    UNFINISHED.some((name) => changedMs(name) !== null) ||
    (locked !== null && Math.abs(Date.now() - locked) < OLD_LOCK_MS)
  );
}
