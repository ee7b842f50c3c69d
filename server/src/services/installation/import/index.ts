/**
 * Replaces the content of the data folder by that of a package.
 *
 * 1. A paired Mac or PC uploads the package (`receive.ts`), or an administrator names a file on the command line.
 * 2. The package is checked and staged with a marker, and the daemon ends.
 * 3. The next start, or the command itself, applies it (`apply.ts`) before anything opens the database.
 *
 * Deleted agents' work and archived projects are added to the server's own archive at the very end.
 *
 * The marker records each step before it is taken (`marker.ts`, `swap.ts`). If the process is killed at any point,
 * the next start restores the previous state or finishes the clean-up, so old and new content are never mixed.
 *
 * Keep in mind:
 * - Each step is written to `import-pending/marker.json` before it is taken, and `kill.test.ts` ends the process at
 *   every change of the file system.
 * - A top-level file that belongs to the installation and not to its data must be protected in `isProtectedTopName`,
 *   and one that no package may hold is a row in `services/config/top-entries.ts`.
 * - A database column with absolute paths in the data folder belongs into `stored-paths.ts`, because the folder may
 *   have another path on the next machine.
 */

export { applyPendingImport, type ImportOutcome, INTERRUPTED } from './apply.ts';
export { consumeImportCode, createImportCode, verifyImportCode } from './code.ts';
export { importDir, importPending, importState, isRollbackFailed, lastImport } from './marker.ts';
export {
  assertSpaceForUnpack,
  FRESH_DEVICE_MS,
  IMPORT_MAX_BYTES,
  receivePackage,
  stageLocalPackage,
  stagePackage,
  versionAllowed,
} from './receive.ts';
export { type KnownDevice, returningDevices, returningMembers } from './revocations.ts';
export { announceImport, endKilledImport, isImportRunning, isRestoring, restoreLock } from './running.ts';
export { assertOnOneDisk } from './swap.ts';
export { hasUserData, usageCounts } from './usage.ts';
