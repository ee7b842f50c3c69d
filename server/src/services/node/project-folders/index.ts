/**
 * Project folders on a person's own computer, as the node process serves them to the hub.
 *
 * The person releases folders on the device itself (`addRoot`). Every request names a folder and passes `resolveInside`
 * first, so even a hub that was taken over learns nothing about the rest of the machine. All functions throw
 * `FolderError`, whose code and message go back to the hub.
 *
 * `mirror-files.ts` also serves the daemon, which lists its own mirror by the same rules. Nothing here knows the engine
 * or the database.
 */

export { deviceCheckout, deviceFastForward, gitState } from './device-git.ts';
export { folderInfo, folderList, gitSummary } from './info.ts';
export { deviceGitManifest, deviceGitPack, deviceManifest, devicePack } from './packs.ts';
export { addRoot, readRoots, realOrNull, removeRoot, resolveInside } from './roots.ts';
export * from './types.ts';
export { FolderWatcher } from './watcher.ts';
export { deviceWrite } from './write-back.ts';
