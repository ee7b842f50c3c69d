import { statfsSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { CEO_ID } from '@norv/shared/people';
import type { UpdateInfo } from '@norv/shared/records/state';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { compareVersions, VERSION } from '@norv/shared/version';
import { HttpError } from '#base/http-error.ts';
import { isServer } from '#base/mode.ts';
import type { DB } from '#db/open.ts';
import { valueStatement } from '#db/statements.ts';
import { missing } from './missing.ts';

/** What the server asks of updates and data imports. */
export interface InstallationServices {
  /** Never fails. */
  updateInfo(dataDir: string): Promise<UpdateInfo>;

  /** An import waits to be applied at the next start. */
  importPending(dataDir: string): boolean;
  /** How the last one went. */
  lastImport(dataDir: string): ImportResult | null;
  /** Whether a one-time code allows an import. Doesn't use it up, but counts wrong ones. */
  verifyImportCode(dataDir: string, code: string | null): boolean;
  /** Uses the code up; false when it is gone. */
  consumeImportCode(dataDir: string, code: string): boolean;
  /** Streams the body into a file in the folder and returns its path. Leaves nothing behind when it fails. */
  receivePackage(request: IncomingMessage, folder: string, length: number, sha256: string): Promise<string>;
  inspectPackage(file: string): Promise<PackageInfo>;
  /** Lays the package down for the next start, with a new token for the device that sent it. */
  stagePackage(
    dataDir: string,
    file: string,
    facts: StagedPackage,
  ): Promise<{ token: string; id: string }> | { token: string; id: string };
}

export interface ImportResult {
  id: string;
  time: Timestamp;
  error: string | null;
  /** The folder with what was there before. */
  archive: string | null;
  warnings: string[];
}

export interface PackageInfo {
  version: string | null;
  /** The vault's master key is in it. */
  withKey: boolean;
  unpackedBytes: number;
  skippedLinks: number;
}

export interface StagedPackage {
  sha256: string;
  packageVersion: string | null;
  withKey: boolean;
  /** The id of the device that sent it. */
  by: string;
  device: { name: string; platform: string; pubkey: string | null };
}

/** The largest package, 5 GiB. */
export const IMPORT_MAX_BYTES = 5 * 1024 ** 3;

/** How long after its pairing a server's first device may import without a code. */
export const FRESH_DEVICE_MS = 30 * 60_000;

export function importDir(dataDir: string): string {
  return join(dataDir, 'import-pending');
}

/** What the daemon may still write where this folder lies. */
export function freeBytes(folder: string): number {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize;
}

export function assertSpaceForUnpack(dataDir: string, bytes: number): void {
  const [free, needed] = [freeBytes(dataDir), 1.2 * bytes];
  if (needed < free) return;
  const gb = (size: number) => (size / 1e9).toFixed(1);
  throw new HttpError(507, `Zu wenig Platz zum Entpacken: ${gb(free)} GB frei, gebraucht ${gb(needed)} GB.`);
}

/** A package of a newer version can't be read; one that names none is old. */
export function versionAllowed(packageVersion: string | null, serverVersion: string): boolean {
  return !packageVersion || compareVersions(packageVersion, serverVersion) <= 0;
}

export interface UsageCounts {
  agents: number;
  chats: number;
  projects: number;
  tasks: number;
  messages: number;
}

/** What people have made here; the CEO and the conversations with it are there from the start. */
export function usageCounts(db: DB): UsageCounts {
  const count = (what: string, ...values: string[]) =>
    valueStatement<number>(db, `SELECT count(*) FROM ${what}`).get(...values) ?? 0;
  return {
    agents: count('agents WHERE id <> ?', CEO_ID),
    // The CEO is created with direct chats like everybody; its conversations take their place.
    chats: count("chats WHERE type <> 'norv' AND agent_id IS NOT ?", CEO_ID),
    projects: count('projects'),
    tasks: count('tasks'),
    messages: count("messages WHERE author = 'human'"),
  };
}

export function hasUserData(counts: UsageCounts): boolean {
  return Object.values(counts).some((count) => count > 0);
}

export const noInstallation = (): InstallationServices => ({
  updateInfo: async () => ({
    available: null,
    channel: null,
    checked: null,
    current: VERSION,
    latest: null,
    command: isServer() ? 'sudo norvd update' : 'norvd update',
    docs: '',
  }),

  importPending: () => false,
  lastImport: () => null,
  verifyImportCode: () => false,
  consumeImportCode: () => false,
  receivePackage: async () => missing('Datenimporte'),
  inspectPackage: async () => missing('Datenimporte'),
  stagePackage: () => missing('Datenimporte'),
});

// What start-up asks of it.

/** Takes over settings that still have the names of older versions, in memory; returns what it changed. */
export function migrateProcessEnv(_env: NodeJS.ProcessEnv, _log: (line: string) => void): string[] {
  return [];
}

/**
 * Puts a data package that was laid down for this start in the place of the data folder's content. "fatal": the way
 * back failed, and nobody may touch the folder. "interrupted": the next start has to go on with it.
 */
export async function applyPendingImport(
  _dataDir: string,
  _log: (line: string) => void,
): Promise<'none' | 'applied' | 'failed' | 'fatal' | 'interrupted'> {
  return 'none';
}

/** Renames folders and files of older versions in the data folder; returns what it changed. */
export function migrateDataDir(_dataDir: string): string[] {
  return [];
}
