import { statSync } from 'node:fs';
import { errorCode } from '@norv/shared/errors';
import { spareBytes } from '#base/files/free-space.ts';
import { backupsDir } from '#services/installation/backups.ts';
import { CliError } from '../output.ts';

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
 * Whether an error of the file system or the database says that the disk is full. The last code means that SQLite had no
 * room for the file that it needs beside an open database.
 */
export function isDiskFull(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT', 'SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE'].includes(errorCode(error) ?? '');
}
