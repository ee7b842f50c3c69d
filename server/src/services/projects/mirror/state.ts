/** The stored result of a mirror's last sync. Lies outside the folders that agents can write. */

import { readFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { MirrorStatus } from '@norv/shared/records/project';
import { replaceFileAsync } from '#base/files/durable-file.ts';
import type { GitState } from '#services/node/project-folders/types.ts';
import type { Baseline } from './decide.ts';

export const STATE_FILE = 'mirror.json';

export interface MirrorState extends Omit<MirrorStatus, 'git' | 'online' | 'syncing' | 'outdated'> {
  git: GitState | null;
  base: Baseline;
  /** Inode and birth time of the mirror's folder. If they differ, the mirror was lost and created again. */
  inode: string | null;
}

/** Reads the stored state. With a missing or damaged file, the project counts as never mirrored. */
export function readState(path: string): MirrorState {
  const empty: MirrorState = {
    syncedAt: null,
    base: new Map(),
    inode: null,
    conflicts: [],
    pending: 0,
    git: null,
    error: null,
    errorCode: null,
    rejected: [],
    rejectedCount: 0,
  };
  try {
    const { base, ...stored } = JSON.parse(readFileSync(path, 'utf8'));
    return { ...empty, ...stored, base: new Map(Object.entries(base ?? {})) };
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
