/**
 * Where the hub's folders lie on the node: the hub's `/x/y` is `x/y` below the mirror folder.
 *
 * Containers write in the mirror, so a path in it is only reached level by level from the mirror's own folder, without
 * following a link (`MirrorDir`).
 */

import { mkdirSync, statSync } from 'node:fs';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { cut } from '@norv/shared/text';
import { mkdirSafely, realPath } from '#base/safe-fs/index.ts';
import { fitsBindShape } from '../bind-shapes.ts';
import type { AnchoredFolder } from '../folders/index.ts';
import { Denied } from './denied.ts';

/** The mirror of one hub. */
export interface Mirror {
  /** The node's own folder, as an absolute path. */
  folder: string;
  /** The hub's data folder, as pinned at the first connection; null until then. */
  dataDir: string | null;
}

/** The place of a hub folder. Throws `Denied` unless it lies in the hub's data folder. */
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

/** The source of a container's mount, which exists afterwards. Throws `Denied` unless the hub may mount the folder. */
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
 * Creates the folder in which a command begins, if it lies in one that containers mount. An empty folder of the hub is
 * missing on the node, because only files travel. Throws `Denied` if a link lies on the way.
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
 * Tests whether a folder is the mirror, lies in it or contains it. Folders are compared by identity, because links,
 * another letter case and macOS' second paths lead to the same folder. A path that cannot be resolved counts as reaching
 * the mirror. The mirror folder must exist.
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
        // A parent that stands in for a missing folder contains the mirror without the folder doing so.
        return (isGiven && chain.includes(own)) || identities.some((identity) => identity === mirror);
      } catch (error) {
        const code = errorCode(error);
        const parent = dirname(candidate);
        // Docker on a Mac also names paths of its Linux machine.
        if ((code !== 'ENOENT' && code !== 'ENOTDIR') || parent === candidate) return true;
        candidate = parent;
      }
    }
  };
}

/** The hub path of a folder below the mirror, given both as absolute paths; null for any other folder. */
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
