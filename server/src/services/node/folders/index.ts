/**
 * Lists of files and archives that travel between the daemon and a node.
 *
 * `manifest` and `sameEntry` tell which files differ between two folders, `pack` and `unpack` carry their content.
 * `pack` and `unpack` let `tar` work in the folder itself, so use them only for folders that no container writes.
 */

export { pack, unpack } from './archive.ts';
export { EXCLUDED, type Manifest, type ManifestEntry, manifest, sameEntry } from './manifest.ts';
