/**
 * Decides who changed a file since the last sync. The baseline holds the version on which both sides agreed then, so the
 * side that differs from it is the one that changed the file.
 */

import { dirname } from 'node:path';
import { TRANSFER_MAX_BYTES } from '#services/node/folders/index.ts';
import { UNREADABLE_BYTES } from '#services/node/project-folders/mirror-files.ts';
import type { MirrorEntry } from '#services/node/project-folders/types.ts';

/**
 * The versions of files by relative path. A version is the hash of the content, followed by `+x` or `-x`: whether the
 * file's owner may execute it. Entries that an earlier release has stored end after the hash.
 */
export type Baseline = ReadonlyMap<string, string>;
export type FileList = ReadonlyMap<string, MirrorEntry>;

const HASH_LENGTH = 64;

/** A full sync also sends the agents' changes. While a task runs, a sync only pulls files that it has not touched. */
export type SyncMode = 'full' | 'pull';

export interface SyncPlan {
  /** Files to copy from the device into the mirror. */
  fetch: string[];
  /** Files to remove from the mirror. */
  remove: string[];
  /** Files to copy from the mirror to the device. */
  write: string[];
  /** Files to delete on the device. One that still exists in the mirror and is just no longer listed is not deleted. */
  delete: string[];
  /** Both sides changed the file. The device's version stays and comes into the mirror. */
  conflicts: string[];
  /** Files that are too large to transfer. */
  rejected: string[];
  /** Files that have become too large. Their earlier versions leave the mirror, so that agents don't use them. */
  outgrown: string[];
}

export function decide(baseline: Baseline, device: FileList, mirror: FileList, mode: SyncMode): SyncPlan {
  const plan: SyncPlan = {
    fetch: [],
    remove: [],
    write: [],
    delete: [],
    conflicts: [],
    rejected: [],
    outgrown: [],
  };
  const action = (path: string): keyof SyncPlan | null => {
    const agreed = baseline.get(path);
    const onDevice = device.get(path);
    const inMirror = mirror.get(path);
    if (isEqual(onDevice, inMirror)) return null;
    const isTooLarge = (file?: MirrorEntry) => file !== undefined && file[0] > TRANSFER_MAX_BYTES;
    const isUnchangedOnDevice = hasVersion(onDevice, agreed);
    // Only contents can conflict. Where one side has changed the content, and the other one just whether the file is
    // executable, both changes count; see `isExecutableAfter`. Without a baseline, the device's choice counts.
    const hasNoNewContent =
      onDevice?.[2] === inMirror?.[2] || (mode === 'full' && hasContent(inMirror, agreed));
    if (hasVersion(inMirror, agreed) || (hasNoNewContent && !isUnchangedOnDevice)) {
      if (!onDevice) return 'remove';
      if (!isTooLarge(onDevice)) return 'fetch';
      // An unreadable file may be unchanged.
      return inMirror && onDevice[0] !== UNREADABLE_BYTES ? 'outgrown' : 'rejected';
    }
    if (mode === 'pull') return null;
    if (isUnchangedOnDevice || (inMirror && hasContent(onDevice, agreed))) {
      if (!inMirror) return 'delete';
      return isTooLarge(inMirror) ? 'rejected' : 'write';
    }
    return isTooLarge(onDevice) || isTooLarge(inMirror) ? 'rejected' : 'conflicts';
  };
  for (const path of allPaths(baseline, device, mirror)) {
    const chosen = action(path);
    if (chosen) plan[chosen].push(path);
  }
  for (const paths of Object.values(plan)) paths.sort();
  return plan;
}

/**
 * Returns the baseline after a sync, from new lists of both sides. `transferred` holds the files that this sync made
 * equal on both sides, each with its version or with null for a deletion. Without it, a file that the person saved again
 * during the sync would look changed on both sides.
 */
export function nextBaseline(
  before: Baseline,
  device: FileList,
  mirror: FileList,
  transferred: ReadonlyMap<string, string | null>,
): Map<string, string> {
  const next = new Map<string, string>();
  for (const path of allPaths(before, device, mirror)) {
    const [theirs, ours] = [device.get(path), mirror.get(path)];
    const common = transferred.get(path);
    const earlier = before.get(path);
    if (theirs !== undefined && isEqual(theirs, ours)) next.set(path, versionOf(theirs[2], theirs[3]));
    else if (common === null) continue;
    else if (common !== undefined && ours !== undefined) next.set(path, common);
    else if (earlier !== undefined && (theirs ?? ours) !== undefined) next.set(path, earlier);
  }
  return next;
}

/** Returns the files that are equal on both sides now, in the form that `nextBaseline` takes. */
export function agreedFiles(device: FileList, mirror: FileList): Map<string, string | null> {
  const agreed = new Map<string, string | null>();
  for (const [path, file] of device) {
    if (isEqual(file, mirror.get(path))) agreed.set(path, versionOf(file[2], file[3]));
  }
  return agreed;
}

/** Returns the files that one side has changed, created or deleted since both agreed on the baseline. */
export function changedPaths(files: FileList, baseline: Baseline): string[] {
  const changed: string[] = [];
  for (const [path, file] of files) if (!hasVersion(file, baseline.get(path))) changed.push(path);
  for (const path of baseline.keys()) if (!files.has(path)) changed.push(path);
  return changed;
}

/**
 * Returns the entries of the files that one side has moved since both agreed on the baseline. If more equal files are
 * missing than have appeared, such as a template in many folders, those count whose folder has lost nothing else.
 */
export function movedFiles(baseline: Baseline, ...sides: readonly FileList[]): Map<string, string> {
  const moved = new Map<string, string>();
  for (const files of sides) {
    /** By content, how many more files have appeared than are missing. */
    const surplus = new Map<string, number>();
    const count = (hash: string, by: number) => surplus.set(hash, (surplus.get(hash) ?? 0) + by);
    for (const [path, file] of files) if (!hasContent(file, baseline.get(path))) count(file[2], 1);
    const missing = [...baseline].filter(([path]) => !files.has(path));
    const deleted = missing.filter(([, version]) => !surplus.has(hashOfVersion(version)));
    const cleared = new Set(deleted.map(([path]) => dirname(path)));
    for (const [, version] of missing) count(hashOfVersion(version), -1);
    for (const [path, version] of missing) {
      const isCertain = Number(surplus.get(hashOfVersion(version))) >= 0;
      if (isCertain || !cleared.has(dirname(path))) moved.set(path, version);
    }
  }
  return moved;
}

/**
 * Whether a file is to be executable after a side has sent its content to the other one. If the receiver had changed
 * nothing but this, its choice counts, and the next sync brings it to the sender.
 */
export function isExecutableAfter(
  isSentExecutable: boolean,
  receiver: MirrorEntry | undefined,
  agreed: string | undefined,
): boolean {
  const hasChosen = receiver && hasContent(receiver, agreed) && !hasVersion(receiver, agreed);
  return hasChosen ? receiver[3] : isSentExecutable;
}

/** Returns the version of a file with this hash, as the baseline stores it. */
export function versionOf(hash: string, isExecutable: boolean): string {
  return hash + flagOf(isExecutable);
}

/** Returns the hash in a stored version. */
export function hashOfVersion(version: string): string {
  return version.slice(0, HASH_LENGTH);
}

function flagOf(isExecutable: boolean): string {
  return isExecutable ? '+x' : '-x';
}

/** Whether both sides have the same version of a file, or neither has the file. */
function isEqual(one: MirrorEntry | undefined, other: MirrorEntry | undefined): boolean {
  return one?.[2] === other?.[2] && one?.[3] === other?.[3];
}

/**
 * Whether a file still has the version of the baseline. Undefined stands for no file. A stored version without the flag
 * is compared by its hash alone.
 */
function hasVersion(file: MirrorEntry | undefined, agreed: string | undefined): boolean {
  if (file === undefined || agreed === undefined) return file === agreed;
  return hasContent(file, agreed) && (agreed.length === HASH_LENGTH || agreed.endsWith(flagOf(file[3])));
}

/** Whether a file exists and still has the content of the baseline. */
function hasContent(file: MirrorEntry | undefined, agreed: string | undefined): boolean {
  return file !== undefined && agreed?.startsWith(file[2]) === true;
}

function allPaths(...lists: ReadonlyMap<string, unknown>[]): Set<string> {
  const paths = new Set<string>();
  for (const list of lists) for (const path of list.keys()) paths.add(path);
  return paths;
}
