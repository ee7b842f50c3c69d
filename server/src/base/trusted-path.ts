import { lstatSync, readlinkSync, type Stats, statSync } from 'node:fs';
import { basename, delimiter, dirname, join } from 'node:path';

/*
 * Commands that a configuration names by their full path run with their folder in front of the search path. That is
 * safe only when nobody but the user and root can change what lies there. The desktop shell loads this file too: it
 * imports nothing of the daemon.
 */

const GROUP_WRITES = 0o020;
const ALL_WRITE = 0o002;
const STICKY = 0o1000;
const MOST_LINKS = 40;

/** The real folder of a command when the folder, the file and every link on the way are trusted; null otherwise. */
export function commandDir(
  path: string,
  uid: number,
  platform: NodeJS.Platform = process.platform,
): string | null {
  try {
    const folder = resolveTrusted(dirname(path), uid, platform);
    // With a separator in it, the folder would count as two.
    if (folder === null || folder.includes(delimiter) || !trustedDir(folder, uid, platform)) return null;
    const file = resolveTrusted(join(folder, basename(path)), uid, platform);
    if (file === null || !trustedPath(file, uid, platform)) return null;
    return trustedDir(dirname(file), uid, platform) ? folder : null;
  } catch {
    return null;
  }
}

/** Whether a command may run with its folder in front of the search path. */
export function trustedCommand(path: string, uid: number): boolean {
  return commandDir(path, uid) !== null;
}

/** Whether only the user, root and groups that may do everything anyway can write to what lies at the path. */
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

/** Root's group, and on a Mac the administrators, whose Homebrew makes its folders writable for them. */
function trustedGroup(gid: number, platform: NodeJS.Platform): boolean {
  return gid === 0 || (platform === 'darwin' && gid === 80);
}

function trustedDir(folder: string, uid: number, platform: NodeJS.Platform): boolean {
  return trustedPath(folder, uid, platform) && parentsHold(folder, platform);
}

/** Whoever can write to a folder above could put another folder in place of this one. */
function parentsHold(folder: string, platform: NodeJS.Platform): boolean {
  for (let above = dirname(folder); ; above = dirname(above)) {
    const status = statSync(above);
    // In a sticky folder only the owner of an entry can rename it.
    if ((status.mode & STICKY) === 0 && othersWrite(status, platform)) return false;
    if (above === '/') return true;
  }
}

/** The real path, or null when a link on the way lies where somebody else could change it. */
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
    if (links > MOST_LINKS || !trustedDir(reached, uid, platform)) return null;
    const target = readlinkSync(next);
    if (target.startsWith('/')) reached = '/';
    waiting.unshift(...target.split('/'));
  }
  return reached;
}
