/** The stored result of a mirror's last sync. Lies outside the folders that agents can write. */

import { readFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { MirrorStatus } from '@norv/shared/records/project';
import { replaceFileAsync } from '#base/files/durable-file.ts';
import type { GitState } from '#services/node/project-folders/types.ts';

export const STATE_FILE = 'mirror.json';

export interface MirrorState
  extends Omit<
    MirrorStatus,
    'git' | 'online' | 'syncing' | 'outdated' | 'changing' | 'gone' | 'lacksFolders'
  > {
  git: GitState | null;
  /** See `Baseline`. `countingBaseline` says which entries still count. */
  base: Map<string, string>;
  /** The identity of the mirror's folder. */
  inode: string | null;
  /** The device of the last sync. Null up to version 0.40. */
  deviceId: string | null;
  /** The identity of the device's folder. Null if the device, or the release that stored the state, did not know it. */
  deviceFolder: string | null;
  /** See `DeviceManifest`. */
  listsAll: boolean;
  /** See `DeviceManifest`. */
  onOtherDisk: boolean;
  /**
   * The branch on which the agents work, as chats name it: the device's in the last full sync. Null without a repository,
   * and until the first sync of this release.
   */
  branch: string | null;
  /** The newest commit of `commitWaiting`, until its changes have arrived or `keepPutAside` has kept them. */
  waitingCommit: string | null;
  /** See `syncFolders`. Null if the device did not list its empty folders. */
  folders: string[] | null;
  /** Until when the agents' new folders have reached the device. Null until the first full sync of this release. */
  foldersAt: string | null;
  /** Whether the device had changes after the last sync that did not come here, such as those to files of a running task. */
  isBehind: boolean;
  /**
   * The tasks whose chats were told that their changes wait, and the chats in which agents have changed files
   * themselves. The sync that ends the wait tells them the outcome.
   */
  waitingTasks: string[];
  /** The folder of kept versions, one for each day, of which the folder's person was told last. */
  toldOf: string | null;
}

/** Reads the stored state. With a missing or damaged file, the project counts as never mirrored. */
export function readState(path: string): MirrorState {
  const empty: MirrorState = {
    syncedAt: null,
    base: new Map(),
    inode: null,
    deviceId: null,
    deviceFolder: null,
    listsAll: false,
    onOtherDisk: false,
    branch: null,
    waitingCommit: null,
    folders: null,
    foldersAt: null,
    isBehind: false,
    waitingTasks: [],
    toldOf: null,
    stays: [],
    held: null,
    open: [],
    conflicts: [],
    pending: 0,
    waiting: 0,
    git: null,
    error: null,
    errorCode: null,
    rejected: [],
    rejectedCount: 0,
  };
  try {
    const { base, ...stored } = JSON.parse(readFileSync(path, 'utf8'));
    // An earlier release stored no `waiting`.
    return { ...empty, waiting: stored.pending ?? 0, ...stored, base: new Map(Object.entries(base ?? {})) };
  } catch {
    return empty;
  }
}

/** Replaces the file atomically, because with an incomplete one the project would count as never mirrored. */
export async function writeState(path: string, state: MirrorState): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await replaceFileAsync(
    path,
    `${path}.part`,
    JSON.stringify({ ...state, base: Object.fromEntries(state.base) }),
  );
}
