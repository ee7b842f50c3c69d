/**
 * File lists and archives that the daemon and a node exchange.
 *
 * A `Manifest` shows which files differ between two folders. `packSafely` and `unpackSafely` transfer the content for
 * folders in which agents' containers may write at the same time. `pack` and `unpack` run `tar` in the folder itself,
 * so use them only for folders to which no container can write. `requests.ts` answers sync requests on the node, and
 * `hub/sync/` sends them.
 */

export { pack, unpack } from './archive.ts';
export { chunks } from './chunks.ts';
export { entryAt } from './entry-at.ts';
export { folderIdentity, type MachineFolder, type Meeting, meetFolder, readIdentity } from './identity.ts';
export {
  listFolder,
  type Manifest,
  type ManifestEntry,
  manifest,
  readManifest,
  sameEntry,
} from './manifest.ts';
export { inGitDir, repositoryOf, returnPath } from './node-changes.ts';
export { answerManifest, answerPack, answerUnpack } from './requests.ts';
export type { AnchoredFolder } from './root.ts';
export { packSafely } from './safe-pack.ts';
export { unpackSafely } from './safe-unpack.ts';
export { sameContent } from './same-content.ts';
export { clearStaging, copyOpened, SYNC_DIR, TRANSFER_MAX_BYTES, withStaging } from './staging.ts';
