import { statSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { freeBytes, spareBytes } from '#base/files/free-space.ts';
import { backupsDir } from '#services/installation/backups.ts';
import { CliError } from '../output.ts';

const DISK_FULL = /No space left on device|Disk quota exceeded/;
/** The largest file that FAT32 can hold. Most small sticks are formatted with it. */
const FAT_FILE_BYTES = 2 ** 32 - 1;
/** More than an archiver writes at once, so less than this remains where it has reached a limit. */
const LAST_BYTES = 1_000_000;

/** Thrown when a package would take more room than there is in `folder`. */
export class NoRoom extends CliError {
  constructor(folder: string, dataDir: string) {
    const backups = backupsDir(dataDir);
    super(
      folder.startsWith(backups)
        ? `Kein Backup geschrieben: Der Platz reicht nicht. Lösch alte Backups in ${backups}, oder vergrößere die Platte.`
        : `Kein Paket geschrieben: In ${folder} reicht der Platz nicht. Lösch dort etwas, oder nimm einen anderen Datenträger.`,
    );
  }
}

/**
 * Returns the error for an archiver that has failed because the disk is full or takes no larger files. Null if it has
 * failed for another reason. `err` is the archiver's output, in which bsdtar names no reason.
 */
export function limitOf(file: string, dataDir: string, err: string): CliError | null {
  const folder = dirname(file);
  if (DISK_FULL.test(err) || freeBytes(folder) < LAST_BYTES) return new NoRoom(folder, dataDir);
  const missing = FAT_FILE_BYTES - statSync(file).size;
  if (missing < 0 || missing > LAST_BYTES) return null;
  return new CliError(
    `Kein Paket geschrieben: In ${folder} darf eine Datei höchstens 4 GB groß sein. Nimm einen Datenträger, der mit exFAT statt FAT32 formatiert ist.`,
  );
}

/**
 * How many bytes a package may still take in this folder. Infinite on another disk than the data folder's, where nothing
 * else suffers, and if the system can't tell.
 */
export function roomIn(folder: string, dataDir: string): number {
  try {
    if (statSync(folder).dev !== statSync(dataDir).dev) return Number.POSITIVE_INFINITY;
    return spareBytes(folder);
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

/**
 * Whether an error of the file system or the database says that the disk is full. The last code means that SQLite had
 * no room for the file that it needs beside an open database.
 */
export function isDiskFull(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT', 'SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE'].includes(errorCode(error) ?? '');
}
