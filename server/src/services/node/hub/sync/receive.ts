/** Transfers a node's changes to the hub. */

import { join } from 'node:path';
import { grantFiles } from '#base/files/container-access.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import {
  chunks,
  entryAt,
  returnPath,
  sameContent,
  sameEntry,
  TRANSFER_MAX_BYTES,
  unpackSafely,
} from '../../folders/index.ts';
import { isHubOnly } from './hub-only.ts';
import type { Copy, FolderSync } from './index.ts';
import * as lines from './lines.ts';

const MAX_COPIES = 1000;
const NO_ARCHIVE = Buffer.alloc(0);

/**
 * Applies the node's changes to the hub's folder. Changes that fail stay in `untransferred` and are listed in the run's
 * error output.
 */
export async function receiveChanges(sync: FolderSync): Promise<void> {
  const { link, folder, stagingRoot, before, hub, node, untransferred, isHidden, signal, notice } = sync;
  const changes = returnPath(before, node, hub, sync.meeting);
  const mayReturn = (name: string) => !isHidden(name) && !isHubOnly(sync, name);
  const conflicts = new Set(changes.conflicts.filter(mayReturn));
  const changed = [...changes.toFetch.filter(mayReturn), ...conflicts];
  const toDelete = changes.toDelete.filter(mayReturn);
  if (changed.length === 0 && toDelete.length === 0) return;
  for (const name of [...changed, ...toDelete]) untransferred.add(name);

  const isTooLarge = (name: string) => (node[name]?.[0] ?? 0) > TRANSFER_MAX_BYTES;
  const tooLarge = changed.filter(isTooLarge);
  if (tooLarge.length > 0) sync.onTooLarge?.(tooLarge, 'node');
  const rejected = [...tooLarge];
  const copies: Copy[] = [];
  const kept: string[] = [];
  const isAsListed = (name: string) => {
    const now = entryAt(folder, name);
    return now === undefined ? hub[name] === undefined : sameEntry(now, hub[name]);
  };
  /**
   * Returns the name under which a changed file is placed. Agents keep working on the hub, so a file that has changed
   * there since the listing becomes a conflict now.
   */
  const targetOf = async (name: string, staged: string) => {
    if (!conflicts.has(name) && isAsListed(name)) return name;
    // Most files of a restored folder differ only in their times, and need no copy with another name.
    const now = entryAt(folder, name);
    if ((await sameContent(staged, folder, name)) && sameEntry(entryAt(folder, name), now)) return name;
    conflicts.add(name);
    return await copyName(folder, name, staged);
  };

  const fetch = async (files: readonly string[]) => {
    signal?.throwIfAborted();
    if (files.length === 0) return NO_ARCHIVE;
    return (await link.request({ t: 'pack', folder, files })).bytes ?? NO_ARCHIVE;
  };
  const place = async (archive: Buffer, wanted: readonly string[], deletions: readonly string[]) => {
    const result = await unpackSafely(folder, archive, {
      ...{ stagingRoot, wanted, targetOf },
      ...{ toDelete: deletions, mayDelete: isAsListed },
    });
    for (const { name, target, entry } of result.placed) {
      untransferred.delete(name);
      node[name] = entry;
      hub[target] = entry;
      if (target !== name) copies.push({ name, copy: target });
    }
    const stillThere = new Set(result.kept);
    for (const name of deletions) {
      if (stillThere.has(name)) continue;
      untransferred.delete(name);
      delete hub[name];
    }
    rejected.push(...result.rejected);
    // Do not report a file that was changed on the hub in the meantime. It is kept on purpose.
    kept.push(...result.kept.filter(isAsListed));
    await grantFiles(
      folder,
      result.placed.map(({ target }) => target),
    );
  };

  try {
    const travelling = changed.filter((name) => !isTooLarge(name));
    const parts = [...chunks(travelling, (name) => node[name]?.[0] ?? 0)];
    // Delete only with the last part. A deleted file may have been moved, and its content must arrive under the new
    // name first.
    const last = parts.pop() ?? [];
    for (const files of parts) await place(await fetch(files), files, []);
    await place(await fetch(last), last, toDelete);
  } finally {
    if (copies.length > 0) {
      notice(lines.inConflict(copies.map(({ name }) => name)));
      sync.onConflict?.(copies);
    }
    if (rejected.length > 0) notice(lines.notFetched(rejected));
    if (kept.length > 0) notice(lines.notDeleted(kept));
  }
}

/** Returns a free name for the node's version of a file, or the name of an existing copy with the same content. */
async function copyName(folder: string, name: string, staged: string): Promise<string | null> {
  for (let number = 1; number <= MAX_COPIES; number++) {
    const copy = `${name}${number === 1 ? '' : `.${number}`}.conflict-mac`;
    if (!statusOf(join(folder, copy)) || (await sameContent(staged, folder, copy))) return copy;
  }
  return null;
}
