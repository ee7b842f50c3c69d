/**
 * Replaces the content of the data folder by that of a package.
 *
 * 1. A paired Mac or PC uploads the package (`receive.ts`), or an administrator names a file on the command line.
 * 2. The package is checked and staged with a marker, and the daemon ends.
 * 3. The next start, or the command itself, applies it (`apply.ts`) before anything opens the database.
 *
 * The marker records each step before it is taken (`marker.ts`, `swap.ts`). If the process is killed at any point,
 * the next start restores the previous state or finishes the clean-up, so old and new content are never mixed.
 */
export { applyPendingImport, type ImportOutcome } from './apply.ts';
export { consumeImportCode, createImportCode, verifyImportCode } from './code.ts';
export { importDir, importPending, lastImport } from './marker.ts';
export {
  assertSpaceForUnpack,
  FRESH_DEVICE_MS,
  freeBytes,
  IMPORT_MAX_BYTES,
  receivePackage,
  type StagedPackage,
  stageLocalPackage,
  stagePackage,
  versionAllowed,
} from './receive.ts';
export { announceImport, isImportRunning } from './running.ts';
export { hasUserData, usageCounts } from './usage.ts';
