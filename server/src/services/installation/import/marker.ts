/** The records of an import in the folder `import-pending` of the data folder. */
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { LastImport } from '@norv/shared/api/system';
import type { SkippedLink } from '@norv/shared/installation/package-check';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { replaceFile } from '#base/files/durable-file.ts';

/**
 * - `staged`: the import waits for the next start
 * - `applying`: it is being applied; a start that finds this state rolls back and never tries again
 * - `rolling-back`: the previous state is being restored; the next start continues that
 * - `committed`: it has been applied, and only the clean-up is missing
 */
type ImportState = 'staged' | 'applying' | 'rolling-back' | 'committed';

/**
 * A marker without a state also counts as pending. One with an `error` belongs to a failed import, which is not tried
 * again.
 */
export interface ImportMarker {
  id: string;
  at: Timestamp;
  /** The checksum of the upload; empty for a file that was named on the command line. */
  sha256: string;
  packageVersion: string | null;
  /** The time at which a package was written that was named on the command line. */
  dataFrom?: Timestamp | null;
  withKey: boolean;
  /** The device that uploaded the package, which is paired with the imported data; null for the command line. */
  device: ImportingDevice | null;
  /** The id of that device, or `cli`. */
  by: string;
  /** The path of a package outside this folder. It is never deleted. */
  packageFile?: string;
  state?: ImportState;
  /** Why a rollback began. */
  rollbackReason?: string;
  /** The rollback has failed too. No start changes the data folder until a person has removed the marker. */
  rollbackFailed?: boolean;
  swap?: SwapState;
  error?: string;
}

export interface ImportingDevice {
  name: string;
  platform: string;
  pubkey: string | null;
  tokenHash: string;
}

/** The progress of exchanging the data folder's content. */
export interface SwapState {
  /** The folder that receives the previous state. */
  archive: string;
  /** `out`: the previous state is moved to the archive. `in`: the new one is moved in. */
  phase: 'out' | 'in';
  /** The top-level names that come from the package, known from phase `in` on. */
  incoming: string[];
  /** The folder with the unpacked package. */
  staging: string;
  skippedLinks?: SkippedLink[];
  ignoredNote?: string | null;
  /** The step that a rollback has reached. */
  rollbackStep?: 'trash' | 'restore' | 'done';
  /** Device and inode number of each incoming entry, which a rename keeps; empty when they could not be read. */
  incomingIds?: Record<string, string>;
}

const IMPORT_DIR = 'import-pending';

export function importDir(dataDir: string): string {
  return join(dataDir, IMPORT_DIR);
}

export function markerFile(dataDir: string): string {
  return join(importDir(dataDir), 'marker.json');
}

/** Reads the marker; null if there is none or it cannot be read. */
export function readMarker(dataDir: string): ImportMarker | null {
  return readRecord<ImportMarker>(markerFile(dataDir));
}

/** Replaces the marker atomically. */
export function writeMarker(dataDir: string, marker: ImportMarker): void {
  const file = markerFile(dataDir);
  mkdirSync(importDir(dataDir), { recursive: true, mode: 0o700 });
  replaceFile(file, `${file}.neu`, JSON.stringify(marker, null, 2));
}

/** Whether an import waits for the next start. */
export function importPending(dataDir: string): boolean {
  const marker = readMarker(dataDir);
  return marker !== null && !marker.error;
}

/** Whether neither the new nor the previous state could be put in place, so that a person has to do it. */
export function isRollbackFailed(dataDir: string): boolean {
  return readMarker(dataDir)?.rollbackFailed === true;
}

export function lastImport(dataDir: string): LastImport | null {
  return readRecord<LastImport>(lastImportFile(dataDir));
}

/** Describes the last import and the one that waits or runs. It changes when an import begins or ends. */
export function importState(dataDir: string): string {
  return JSON.stringify([readMarker(dataDir), lastImport(dataDir)]);
}

export function writeLastImport(dataDir: string, result: LastImport): void {
  const file = lastImportFile(dataDir);
  replaceFile(file, `${file}.neu`, JSON.stringify(result, null, 2));
}

function lastImportFile(dataDir: string): string {
  return join(importDir(dataDir), 'last.json');
}

/** Only the code in this folder writes these files, so their fields are not validated. */
function readRecord<Value extends { id: string }>(file: string): Value | null {
  try {
    const value: Value | null = JSON.parse(readFileSync(file, 'utf8'));
    return typeof value?.id === 'string' ? value : null;
  } catch {
    return null;
  }
}
