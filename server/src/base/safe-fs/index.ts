/**
 * File access in folders that agents' containers can write. A container can replace any entry there with a symbolic
 * link at any moment, so always use these functions to open, write, move or remove such files.
 *
 * An operation opens its target, verifies that the opened object is inside the allowed folder, and then works on
 * the descriptor. A swapped path makes the operation fail instead of reaching a file outside the folder.
 */

export { copyTreeSafely, removeSafely, TreeChanged, TreeTooLarge } from './copy.ts';
export {
  createInSafely,
  mkdirSafely,
  moveIntoSafely,
  moveOutSafely,
  openFileSafely,
  placeSafely,
  readDirSafely,
  rmdirSafely,
  type SafeEntry,
  unlinkSafely,
} from './entries.ts';
export { anchoredCopy, openDirSafely, realPath, statusOf } from './handles.ts';
export {
  type MoveCallbacks,
  moveInside,
  purge,
  type RemoveResult,
  removeInside,
  TRASH,
} from './move.ts';
export {
  foldName,
  mkdirInside,
  openedRelative,
  openFileInside,
  readAll,
  readInside,
  readWithTime,
  statInside,
  symlinkOnPath,
  writeAtAnchor,
  writeInside,
} from './open.ts';
