/**
 * Project folders on a person's own computer. The node process uses this folder to answer the hub.
 *
 * The person releases folders on the device itself (`addRoot`). Every request names a folder and is checked by
 * `resolveInside` first, so even a compromised hub learns nothing about the rest of the machine. All functions throw
 * `FolderError`, whose code and message are sent to the hub.
 *
 * The daemon also uses `mirror-files.ts`, to list its own mirror by the same rules. Nothing here depends on the engine
 * or the database.
 */

export { deviceCheckout, deviceFastForward } from './device-git.ts';
export { folderInfo, folderList, gitSummary } from './info.ts';
export { deviceGitManifest, deviceGitPack, deviceManifest, devicePack } from './packs.ts';
export { addRoot, readRoots, removeRoot, resolveInside } from './roots.ts';
export * from './types.ts';
export { FolderWatcher } from './watcher.ts';
export { deviceWrite } from './write-back.ts';
