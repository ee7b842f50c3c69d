import { lstatSync, readlinkSync, type Stats, statSync } from 'node:fs';
import { basename, delimiter, dirname, join } from 'node:path';

/**
 * Checks commands that a configuration names by their full path. Their folder is put at the start of the search path,
 * which is safe only if nobody but the user and root can change the files there. The desktop shell loads this file,
 * too, so it must not import other files of the daemon.
 */

const GROUP_WRITES = 0o020;
const ALL_WRITE = 0o002;
const STICKY = 0o1000;
const MAX_LINKS = 40;

/** The real folder of a command. Null unless the folder, the file and every link in the path are trusted. */
export function commandDir(
  path: string,
  uid: number,
  platform: NodeJS.Platform = process.platform,
): string | null {
  try {
    const folder = resolveTrusted(dirname(path), uid, platform);
    // A folder whose name contains the separator would count as two entries of the search path.
    if (folder === null || folder.includes(delimiter) || !trustedDir(folder, uid, platform)) return null;
    const file = resolveTrusted(join(folder, basename(path)), uid, platform);
    if (file === null || !trustedPath(file, uid, platform)) return null;
    return trustedDir(dirname(file), uid, platform) ? folder : null;
  } catch {
    return null;
  }
}

/** Whether a command may run with its folder at the start of the search path. */
export function trustedCommand(path: string, uid: number): boolean {
  return commandDir(path, uid) !== null;
}

/** Whether only the user, root and groups with full rights can write to this path. */
export function trustedPath(
  path: string,
  uid: number,
  platform: NodeJS.Platform = process.platform,
): boolean {
  try {
    const status = statSync(path);
    return (status.uid === uid || status.uid === 0) && !othersWrite(status, platform);
  } catch {
    return false;
  }
}

function othersWrite(status: Stats, platform: NodeJS.Platform): boolean {
  if ((status.mode & ALL_WRITE) !== 0) return true;
  return (status.mode & GROUP_WRITES) !== 0 && !trustedGroup(status.gid, platform);
}

/**
 * Whether a group has full rights: that of root, and on a Mac the administrators, for whom Homebrew makes its folders
 * writable.
 */
function trustedGroup(gid: number, platform: NodeJS.Platform): boolean {
  return gid === 0 || (platform === 'darwin' && gid === 80);
}

function trustedDir(folder: string, uid: number, platform: NodeJS.Platform): boolean {
  return trustedPath(folder, uid, platform) && parentsHold(folder, platform);
}

/** Checks all parent folders. Anybody who can write to one of them could replace the folder. */
function parentsHold(folder: string, platform: NodeJS.Platform): boolean {
  for (let above = dirname(folder); ; above = dirname(above)) {
    const status = statSync(above);
    // In a folder with the sticky bit, only the owner of an entry can rename it.
    if ((status.mode & STICKY) === 0 && othersWrite(status, platform)) return false;
    if (above === '/') return true;
  }
}

/** The real path. Null if it contains a link that somebody else could change. */
function resolveTrusted(path: string, uid: number, platform: NodeJS.Platform): string | null {
  const waiting = path.split('/');
  let reached = '/';
  let links = 0;
  for (let name = waiting.shift(); name !== undefined; name = waiting.shift()) {
    const next = join(reached, name);
    if (name === '' || name === '.' || name === '..' || !lstatSync(next).isSymbolicLink()) {
      reached = next;
      continue;
    }
    links++;
    if (links > MAX_LINKS || !trustedDir(reached, uid, platform)) return null;
    const target = readlinkSync(next);
    if (target.startsWith('/')) reached = '/';
    waiting.unshift(...target.split('/'));
  }
  return reached;
}
