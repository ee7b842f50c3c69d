/** Reads docker's answers about mounts and volumes. An unreadable answer is never treated as harmless. */

import { resolve } from 'node:path';
import { type Fields, fields, isRecord, parseJson } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import { realPath } from '#base/safe-fs/index.ts';
import { NORV_NAME } from './commands.ts';
import { Denied } from './denied.ts';
import { hubPathOf, type Mirror, mirrorBind, mirrorRoot } from './mirror.ts';

/** The format for `docker inspect`. */
export const MOUNTS_FORMAT = '{{json .Mounts}}';
/** The format for `docker volume inspect`. */
export const VOLUME_FORMAT = '{{json .Options}}';

/**
 * Checks the mounts of a stopped container like those of a new one, because docker mounts the folders again at each
 * start. Returns its volumes and its folders in the mirror. Throws `Denied`.
 */
export function checkStartMounts(
  inspectJson: string,
  mirror: Mirror,
): { volumes: string[]; folders: string[] } {
  const mounts = readMounts(inspectJson);
  if (!mounts) throw new Denied('Einhängungen des Containers nicht lesbar');
  const bases = [resolve(mirror.folder), mirrorRoot(mirror.folder)];
  const volumes: string[] = [];
  const folders: string[] = [];
  for (const mount of mounts) {
    const volume = norvVolume(mount);
    if (volume !== null) {
      volumes.push(volume);
      continue;
    }
    const source = resolve(textOr(mount.Source, '/'));
    const hubPath =
      mount.Type === 'bind'
        ? bases.map((base) => hubPathOf(base, source)).find((path) => path !== null)
        : null;
    if (!hubPath) throw new Denied(`fremde Einhängung: ${textOr(mount.Type, '?')}:${cut(source, 200)}`);
    folders.push(mirrorBind(mirror, hubPath));
  }
  return { volumes, folders };
}

/**
 * Returns the mounts of a container that are neither system volumes nor folders in the mirror. Null if they are
 * unknown.
 */
export function foreignMounts(
  inspectJson: string,
  mirrorReal: string,
  real: (path: string) => string = realPath,
): string[] | null {
  const mounts = readMounts(inspectJson);
  if (!mounts) return null;
  const isInMirror = ({ Type, Source }: Fields) => {
    try {
      return Type === 'bind' && hubPathOf(mirrorReal, real(textOr(Source, '/'))) !== null;
    } catch {
      return false;
    }
  };
  return mounts
    .filter((mount) => norvVolume(mount) === null && !isInMirror(mount))
    .map(({ Type, Source, Name }) => cut(`${textOr(Type, '?')}:${textOr(Source, textOr(Name, ''))}`, 200));
}

/** Returns the folders and named volumes that a container mounts, or null if they are unknown. */
export function mountSources(inspectJson: string): { binds: string[]; volumes: string[] } | null {
  const mounts = readMounts(inspectJson);
  if (!mounts) return null;
  return {
    binds: mounts.filter(({ Type }) => Type === 'bind').map(({ Source }) => textOr(Source, '/')),
    volumes: mounts.filter(({ Type }) => Type === 'volume').flatMap(({ Name }) => textOr(Name, '') || []),
  };
}

/**
 * Returns the folder that a volume mounts, because a volume of the local driver can stand for any folder. Null for an
 * ordinary volume, and undefined if the answer is unreadable.
 */
export function volumeBindDevice(optionsJson: string): string | null | undefined {
  const options = parseJson(optionsJson);
  if (options === null) return null;
  if (!isRecord(options)) return undefined;
  const mountOptions = textOr(options.o, '')
    .split(',')
    .map((option) => option.trim());
  const isBind = mountOptions.includes('bind') || mountOptions.includes('rbind');
  return isBind ? textOr(options.device, '/') : null;
}

function readMounts(inspectJson: string): Fields[] | null {
  const mounts = parseJson(inspectJson);
  return Array.isArray(mounts) ? mounts.map(fields) : null;
}

/** Returns the name of a system volume, or null for any other mount. */
function norvVolume({ Type, Name }: Fields): string | null {
  return Type === 'volume' && typeof Name === 'string' && NORV_NAME.test(Name) ? Name : null;
}

/** Returns the text, or `fallback` if docker left the value empty. */
function textOr(value: unknown, fallback: string): string {
  return typeof value === 'string' && value !== '' ? value : fallback;
}
