import { readdirSync, type Stats, statSync } from 'node:fs';
import { join, relative } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { isOwner, isUserId } from '@norv/shared/team/people';
import { type RemoveResult, removeInside } from '#base/safe-fs/index.ts';
import { DOWNLOADS } from '#services/computers/visible-folders.ts';
import type { Configuration } from './index.ts';
import { outsideRoot, personRoot } from './layout.ts';

/*
 * Removes folders in which containers wrote, after the containers have been removed. A container may have left links
 * to any place, so every folder is first moved into the trash and deleted there.
 */

export function removeUserFolders(config: Configuration, userId: string): void {
  if (isOwner(userId) || !isUserId(userId)) return;
  const { root } = config;
  remove(config, personRoot(root, userId), join(root, 'members'));
  removeMatching(config, join(root, 'private'), ofComputers(userId));
  removeMatching(config, outsideRoot(config.root), ofComputers(userId));
}

export function removeRoundPrivate(config: Configuration, chatId: string): void {
  removeMatching(config, join(config.root, 'private'), ofComputers(`round-${chatId}`));
}

/** Throws if the folder is still there. */
export function removeDownloads(config: Configuration, key: string): void {
  const folder = config.keyWorkDir(key);
  if (!remove(config, join(folder, DOWNLOADS), folder)) throw new Error('Downloads nicht gelöscht');
}

export function removeMatching(
  config: Configuration,
  folder: string,
  matches: (name: string) => boolean,
): void {
  for (const name of namesIn(folder).filter(matches)) remove(config, join(folder, name), folder);
}

/** The entries of a folder; empty if it cannot be read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Undefined for an entry that is missing or unreachable. */
export function statusOf(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

/** Matches the folders of all computers of a person or round. */
function ofComputers(holder: string): (name: string) => boolean {
  return (name) => name.endsWith(`.${holder}`) || name.endsWith(`.${holder}.outside`);
}

/** Removes a folder. If that fails, notes why and returns false. */
function remove(config: Configuration, path: string, anchor: string): boolean {
  const { store } = config.engine;
  const place = relative(config.root, path);
  let result: RemoveResult;
  try {
    result = removeInside(path, anchor, config.trashDir());
  } catch (error) {
    const why = errorText(error);
    console.warn(`[norvd] ${place} nicht entfernt (${why})`);
    store.audit('norv', 'folder.remove_refused', place, { status: 'failed', why });
    return false;
  }
  if (result.status === 'removed' || result.status === 'missing') return true;
  if (result.status === 'kept') {
    store.audit('norv', 'folder.remove_swapped', place, { kept: result.kept });
    return false;
  }
  const why =
    result.status === 'refused' && result.reason === 'device'
      ? 'anderes Laufwerk'
      : 'Verknüpfung auf dem Weg';
  console.warn(`[norvd] ${place} nicht entfernt (${why})`);
  store.audit('norv', 'folder.remove_refused', place, { status: result.status, why });
  return false;
}
