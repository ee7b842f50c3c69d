import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { relative, sep } from 'node:path';
import { foldName } from '#base/safe-fs/index.ts';
import { isWithin, realOrNull } from './roots.ts';

/**
 * Whether a folder is on another disk than the home folder. That may be a network drive, and the system does not report
 * what colleagues change there. A drive that is off may not answer for minutes, so this does not block. Never rejects.
 */
export async function isOnOtherDisk(folder: string): Promise<boolean> {
  const [status, home] = await Promise.all([folder, homedir()].map((path) => stat(path).catch(() => null)));
  return status?.dev !== home?.dev;
}

/** The folders in `~/Library` where a Mac keeps people's documents from OneDrive, Dropbox, iCloud and the like. */
const CLOUD_DOCUMENTS: ReadonlySet<string> = new Set(['cloudstorage', 'mobile documents']);

/**
 * Returns a function that tells whether an absolute path is in a part of the home folder that no agent may read or
 * write: `~/Library` without `CLOUD_DOCUMENTS`, and hidden folders with keys or shell configuration.
 */
export function homeProtection(): (path: string) => boolean {
  const home = realOrNull(homedir());
  return (path) => {
    if (home === null || path === home || !isWithin(home, path)) return false;
    const [top = '', below = ''] = relative(home, path).split(sep).map(foldName);
    return top === 'library' ? !CLOUD_DOCUMENTS.has(below) : top.startsWith('.');
  };
}
