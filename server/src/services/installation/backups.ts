/**
 * The backups in the data folder, and why new ones have failed. The command line writes both. The daemon reads them, to
 * tell the owner when there are no new backups.
 */
import { lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { fields, parseJson, textOf } from '@norv/shared/json';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { replacePrivate } from '#services/vault/private-file.ts';

interface Backup {
  name: string;
  /** The time in its name, in milliseconds. That of the file changes when somebody copies the data folder. */
  time: number;
}

/** A failure that is remembered until the same thing succeeds. */
export interface BackupFailure {
  /** The time of the first failure since the last success. */
  since: Timestamp;
  /** A German text without secrets. */
  reason: string;
  /** Whether the disk had too little room. */
  noRoom: boolean;
}

/**
 * The files with the failures: of backups, of their copies off-site, of single entries that the newest backup does not
 * contain, and of the sign-in to Tailscale, which is about to end. No package contains the folder of these files, so
 * another installation never takes them over.
 */
type Failing = 'backup-failure.json' | 'off-site-failure.json' | 'left-out.json' | 'tailscale-sign-in.json';

/** After this time without a new backup, something is wrong. */
export const BACKUP_OVERDUE_MS = 36 * 3_600_000;
const DAY_MS = 24 * 3_600_000;
const REASON_MAX = 300;
const UNFINISHED = '.tmp-';
/** The names that backups get. Exports may lie in the same folder, and are never touched. */
const BACKUP = /^norv-(\d{4}-\d\d-\d\d)T(\d\d)-(\d\d)-(\d\d)\.tar\.gz$/;

export function backupsDir(dataDir: string): string {
  return join(dataDir, 'backups');
}

/**
 * Why this process can't see the backups. Null if it can, or if there are none yet. The folder may be a link to a disk
 * that is missing, and macOS keeps background programs out of other disks until the person allows it. A server's daemon
 * runs in a container that has only the data folder.
 */
export function describeHiddenBackups(dataDir: string): string | null {
  const folder = backupsDir(dataDir);
  const isHidden = !namesIn(folder) && lstatSync(folder, { throwIfNoEntry: false }) !== undefined;
  return isHidden
    ? `${folder} ist nicht lesbar. Ist die Platte angeschlossen, und darf Norvd sie lesen?`
    : null;
}

/**
 * Returns the backups in the folder, the newest one first. Those that are dated later than now were written while the
 * clock was wrong, and are left out.
 */
export function listBackups(folder: string, now = Date.now()): Backup[] {
  return (namesIn(folder) ?? [])
    .filter((name) => BACKUP.test(name))
    .map((name) => ({ name, time: Date.parse(name.replace(BACKUP, '$1T$2:$3:$4Z')) }))
    .filter(({ time }) => time <= now)
    .sort((a, b) => b.time - a.time);
}

/** The names in the folder. Null if it can't be read, or doesn't exist before the first backup. */
function namesIn(folder: string): string[] | null {
  try {
    return readdirSync(folder);
  } catch {
    return null;
  }
}

/** The temporary folder of a package that is being written. */
export function unfinishedDir(dataDir: string, name: string): string {
  return join(backupsDir(dataDir), `${UNFINISHED}${name}`);
}

/** Whether a package is being written, or was when the command was killed during the last day. */
export function isBackupRunning(dataDir: string): boolean {
  const folder = backupsDir(dataDir);
  // The folder of a killed backup stays until the next backup, which may never run.
  const isRecent = (name: string) => {
    const status = statSync(join(folder, name), { throwIfNoEntry: false });
    return status !== undefined && Date.now() - status.mtimeMs < DAY_MS;
  };
  return (namesIn(folder) ?? []).some((name) => name.startsWith(UNFINISHED) && isRecent(name));
}

/** Remembers why something has failed. The reason must not contain secrets. */
export function rememberFailure(
  dataDir: string,
  what: Failing,
  { reason, noRoom = false }: { reason: string; noRoom?: boolean },
): void {
  const since = readFailure(dataDir, what)?.since ?? new Date().toISOString();
  const failure: BackupFailure = { since, reason: reason.slice(0, REASON_MAX), noRoom };
  mkdirSync(backupsDir(dataDir), { recursive: true, mode: 0o700 });
  replacePrivate(join(backupsDir(dataDir), what), JSON.stringify(failure));
}

export function forgetFailure(dataDir: string, what: Failing): void {
  rmSync(join(backupsDir(dataDir), what), { force: true });
}

export function readFailure(dataDir: string, what: Failing): BackupFailure | null {
  try {
    const file = join(backupsDir(dataDir), what);
    const { since, reason, noRoom } = fields(parseJson(readFileSync(file, 'utf8')));
    if (Number.isNaN(Date.parse(textOf(since)))) return null;
    return { since: textOf(since), reason: textOf(reason), noRoom: noRoom === true };
  } catch {
    return null;
  }
}
