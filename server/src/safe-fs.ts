/**
 * Files and folders in places that agents' containers can write. A container can put a link in place of anything
 * there at any moment, so nothing in them is opened, written, moved or removed but through these functions.
 */
export { copyTreeSafely, removeSafely, snapshot, TreeChanged, TreeTooLarge } from './safe-fs/copy.ts';
export {
  createInSafely,
  mkdirSafely,
  moveIntoSafely,
  moveOutSafely,
  openFileSafely,
  placeSafely,
  readDirSafely,
  readFileSafely,
  rmdirSafely,
  type SafeDirEntry,
  type SafeEntry,
  unlinkSafely,
} from './safe-fs/entries.ts';
export { anchoredCopy, openDirSafely, realPath, statusOf } from './safe-fs/handles.ts';
export {
  type MoveCallbacks,
  type MoveResult,
  moveInside,
  purge,
  type RemoveCallbacks,
  type RemoveResult,
  removeInside,
  TRASH,
} from './safe-fs/move.ts';
export {
  foldName,
  mkdirInside,
  NO_SYMLINKS,
  openedRelative,
  openFileInside,
  openInside,
  readAll,
  readInside,
  statInside,
  symlinkOnPath,
  writeAtAnchor,
  writeInside,
} from './safe-fs/open.ts';
