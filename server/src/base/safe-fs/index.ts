/**
 * Files and folders in places that agents' containers can write. A container can put a link in place of anything
 * there at any moment, so nothing in them is opened, written, moved or removed but through these functions.
 */
export { copyTreeSafely, removeSafely, snapshot, TreeChanged, TreeTooLarge } from './copy.ts';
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
} from './entries.ts';
export { anchoredCopy, openDirSafely, realPath, statusOf } from './handles.ts';
export {
  type MoveCallbacks,
  type MoveResult,
  moveInside,
  purge,
  type RemoveCallbacks,
  type RemoveResult,
  removeInside,
  TRASH,
} from './move.ts';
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
} from './open.ts';
