/** The node's answers to the hub's sync requests. The caller has already mapped the folder into the node's mirror. */

import { join } from 'node:path';
import { entryAt } from './entry-at.ts';
import { folderIdentity } from './identity.ts';
import { listFolder, type Manifest, sameEntry } from './manifest.ts';
import type { SyncRoot } from './root.ts';
import { packSafely } from './safe-pack.ts';
import { unpackSafely } from './safe-unpack.ts';

export interface UnpackRequest {
  archive: Uint8Array;
  /** The names of the files to take. Without it, every regular file of the archive is taken. */
  files?: readonly string[];
  toDelete: readonly string[];
  /**
   * The node's files as the hub last saw them. A file that has changed since then is kept, because a run may be writing
   * it, and the next sync transfers it first. Older hubs send no such list.
   */
  expect?: Manifest;
}

export async function answerManifest(
  root: SyncRoot,
): Promise<{ manifest: Manifest; unreadable: string[]; identity?: string }> {
  const identity = identityOf(root);
  const { files, unreadable } = await listFolder(root);
  return { manifest: files, unreadable, identity };
}

/** Unpacks the hub's files. Calls `onPlaced` with the names of the placed files before it resolves. */
export async function answerUnpack(
  root: SyncRoot,
  { archive, files, toDelete, expect }: UnpackRequest,
  stagingRoot: string,
  onPlaced: (names: string[]) => unknown = () => {},
): Promise<{ rejected: string[]; kept: string[]; identity?: string }> {
  const isAsSeen = (name: string) => {
    if (!expect) return true;
    const now = entryAt(root, name);
    return now === undefined ? true : sameEntry(now, expect[name]);
  };
  const { placed, rejected, kept } = await unpackSafely(root, archive, {
    stagingRoot,
    wanted: files,
    toDelete,
    targetOf: (name) => (isAsSeen(name) ? name : null),
    mayDelete: isAsSeen,
  });
  await onPlaced(placed.map(({ target }) => target));
  // The files may have been unpacked into a new folder, whose identity the hub doesn't know yet.
  return { rejected, kept, identity: identityOf(root) };
}

export async function answerPack(
  root: SyncRoot,
  files: readonly string[],
  stagingRoot: string,
): Promise<Buffer> {
  return (await packSafely(root, files, stagingRoot)).archive;
}

function identityOf(root: SyncRoot): string | undefined {
  return folderIdentity(typeof root === 'string' ? root : join(root.anchor, ...root.rel));
}
