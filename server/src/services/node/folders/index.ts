/**
 * Lists of files and archives that travel between the daemon and a node.
 *
 * A `Manifest` tells which files differ between two folders. `packSafely` and `unpackSafely` carry their content for
 * folders that agents' containers write at the same time. `pack` and `unpack` let `tar` work in the folder itself, so
 * use them only for folders that no container writes. `requests.ts` is the node's side of a sync, and `hub/sync/` is the
 * hub's.
 */

export { pack, unpack } from './archive.ts';
export { chunks } from './chunks.ts';
export { entryAt } from './entry-at.ts';
export {
  EXCLUDED,
  type FolderListing,
  listFolder,
  type Manifest,
  type ManifestEntry,
  manifest,
  readManifest,
  sameEntry,
} from './manifest.ts';
export { answerManifest, answerPack, answerUnpack, type UnpackRequest } from './requests.ts';
export { inGitDir, type ReturnPath, returnPath } from './return-path.ts';
export type { AnchoredFolder, SyncRoot } from './root.ts';
export { type Packed, packSafely } from './safe-pack.ts';
export { type PlacedFile, type Unpacked, type UnpackOptions, unpackSafely } from './safe-unpack.ts';
export { sameContent } from './same-content.ts';
export { clearStaging, copyOpened, SYNC_DIR, TRANSFER_MAX_BYTES, withStaging } from './staging.ts';
