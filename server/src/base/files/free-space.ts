import { statfsSync } from 'node:fs';

/**
 * How much of the data folder's disk stays free for messages. Backups and the like take less or nothing, rather than a part
 * of it.
 */
const RESERVED_BYTES = 500_000_000;

/** The free space in bytes on the folder's file system. */
export function freeBytes(folder: string): number {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize;
}

/** How many bytes may be written there besides messages. Negative if there is too little space already. */
export function spareBytes(folder: string): number {
  return freeBytes(folder) - RESERVED_BYTES;
}
