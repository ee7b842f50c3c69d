/**
 * Recognises a folder on a person's machine. A sync concludes from missing and differing files who has changed them,
 * and `meetFolder` alone says how far that is possible.
 */

import { textOf } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import { statusOf } from '#base/safe-fs/index.ts';

const IDENTITY_MAX = 200;

/** A folder on a person's machine. Null stands for what the machine, or an earlier release, did not say. */
export interface MachineFolder {
  /** The machine's device id, which changes with each pairing. */
  deviceId: string | null;
  /** See `folderIdentity`. */
  identity: string | null;
}

/**
 * - `same`: A file that is missing on one side was deleted there.
 * - `maybe-cleaned`: Somebody may have removed the copies of files there, for example because the pairing had ended. A
 *   missing file does not count as deleted.
 * - `other`: The folder was made anew, restored from a backup, or lies on another machine. Its files may also be older
 *   than those on the server.
 */
export type Meeting = 'same' | 'maybe-cleaned' | 'other';

/** Compares the folder of the last sync with the one that a machine has now. */
export function meetFolder(last: MachineFolder, now: MachineFolder): Meeting {
  if (last.identity !== null && last.identity !== now.identity) return 'other';
  if (last.deviceId === now.deviceId) return 'same';
  // Up to version 0.40, no device id was stored, so the machine may have been paired again since.
  return last.identity !== null || last.deviceId === null ? 'maybe-cleaned' : 'other';
}

/**
 * Returns a text that identifies a folder, also after it was renamed. It contains the birth time, because a new folder
 * may get the inode of a deleted one. Undefined if there is no folder.
 */
export function folderIdentity(folder: string): string | undefined {
  const status = statusOf(folder);
  return status && `${status.ino} ${status.birthtimeNs}`;
}

/** Reads the identity in a machine's answer. Null if the machine runs an earlier release or has no such folder. */
export function readIdentity(value: unknown): string | null {
  return cut(textOf(value), IDENTITY_MAX) || null;
}
