/**
 * Maps folders of the hub to the node's mirror: the hub's `/x/y` is `x/y` below the mirror folder.
 *
 * Containers can write in the mirror. A path in it is therefore opened level by level from the mirror folder, without
 * following links (`AnchoredFolder`).
 */

import { mkdirSync, statSync } from 'node:fs';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { cut } from '@norv/shared/text';
import { mkdirSafely, realPath } from '#base/safe-fs/index.ts';
import { fitsBindShape } from '../bind-shapes.ts';
import type { AnchoredFolder } from '../folders/index.ts';
import { Denied } from './denied.ts';

/** The node's copy of a hub's folders. */
export interface Mirror {
  /** The node's own folder, as an absolute path. */
  folder: string;
  /** The hub's data folder from the first connection of this pairing. Null until the hub has sent it. */
  dataDir: string | null;
}

/** Returns the folder in the mirror for a folder of the hub. Throws `Denied` if it is outside the hub's data folder. */
export function mirrorDir({ folder, dataDir }: Mirror, hubPath: unknown): AnchoredFolder {
  if (dataDir === null) throw new Denied('noch nicht angemeldet (welcome fehlt) — keine Ordner');
  if (typeof hubPath !== 'string' || !isAbsolute(hubPath) || hubPath.includes('\0')) {
    throw new Denied(`kein absoluter Pfad: ${cut(String(hubPath), 200)}`);
  }
  const path = resolve(hubPath);
  if (path !== dataDir && !path.startsWith(dataDir.endsWith(sep) ? dataDir : dataDir + sep)) {
    throw new Denied(`außerhalb des Datenordners des Hubs: ${path}`);
  }
  const rel = path.split(sep).filter(Boolean);
  if (rel.length === 0) throw new Denied('der ganze Spiegel ist kein Ordner des Hubs');
  return { anchor: mirrorRoot(folder), rel };
}

/**
 * Creates the folder in the mirror that a container mounts, and returns its path. Throws `Denied` if the hub may not
 * mount it.
 */
export function mirrorBind(mirror: Mirror, hubPath: unknown): string {
  const { anchor, rel } = mirrorDir(mirror, hubPath);
  const path = resolve(String(hubPath));
  if (mirror.dataDir === null || !fitsBindShape(mirror.dataDir, path)) {
    throw new Denied(`kein Ordner, den der Hub einhängt: ${cut(path, 200)}`);
  }
  if (!mkdirSafely(anchor, rel)) throw new Denied(`Verknüpfung im Weg: ${cut(path, 200)}`);
  return join(mirror.folder, ...rel);
}

/**
 * Creates the working folder of a command, if it is in a mounted folder. An empty folder of the hub does not exist on
 * the node, because only files are transferred. Throws `Denied` if a link is on the path.
 */
export function ensureWorkFolder(mirror: Mirror, path: string): void {
  const { folder, dataDir } = mirror;
  if (dataDir === null) return;
  const resolved = resolve(path);
  const names = relative(dataDir, resolved).split(sep);
  const isMounted = names.some((_, index) =>
    fitsBindShape(dataDir, join(dataDir, ...names.slice(0, index + 1))),
  );
  if (!isMounted) return;
  const { anchor, rel } = mirrorDir({ folder, dataDir }, resolved);
  if (!mkdirSafely(anchor, rel)) throw new Denied(`Verknüpfung im Weg: ${cut(resolved, 200)}`);
}

/** Creates the mirror folder if necessary, and returns its real path. */
export function mirrorRoot(folder: string): string {
  mkdirSync(folder, { recursive: true });
  return realPath(folder);
}

/**
 * Returns a function that tests whether a folder is the mirror, is inside it or contains it. Folders are compared by
 * device and inode, because links, different letter case and macOS' duplicate paths can lead to the same folder. A path
 * that cannot be resolved is treated as reaching the mirror. The mirror folder must exist.
 */
export function mirrorReach(folder: string): (path: string) => boolean {
  const chain = identitiesUpwards(realPath(folder));
  const [mirror] = chain;
  return (path) => {
    let candidate = resolve(path);
    for (let isGiven = true; ; isGiven = false) {
      try {
        const identities = identitiesUpwards(realPath(candidate));
        const [own = ''] = identities;
        // For a missing folder, its nearest existing parent is examined. That parent may contain the mirror, but the
        // missing folder cannot.
        return (isGiven && chain.includes(own)) || identities.some((identity) => identity === mirror);
      } catch (error) {
        const code = errorCode(error);
        const parent = dirname(candidate);
        // Docker on a Mac also reports paths of its Linux virtual machine, which do not exist here.
        if ((code !== 'ENOENT' && code !== 'ENOTDIR') || parent === candidate) return true;
        candidate = parent;
      }
    }
  };
}

/** Returns the hub's path for a folder in the mirror, or null for any other folder. Both paths must be absolute. */
export function hubPathOf(mirrorFolder: string, path: string): string | null {
  const rel = relative(mirrorFolder, path);
  const isBelow = rel !== '' && !isAbsolute(rel) && rel.split(sep)[0] !== '..';
  return isBelow ? sep + rel : null;
}

function identitiesUpwards(path: string): string[] {
  const identities: string[] = [];
  for (let at = path; ; at = dirname(at)) {
    const { dev, ino } = statSync(at, { bigint: true });
    identities.push(`${dev}:${ino}`);
    if (dirname(at) === at) return identities;
  }
}
