/** Decides which folders of this machine can become projects. Agents' containers then mount them writable. */

import { existsSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { foldName, realPath } from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import { isWithin } from '#services/approval/policy/paths.ts';
import type { Projects } from '../index.ts';
import { isFolder } from '../paths.ts';

const SYSTEM_DIRS = [
  ...['/etc', '/usr', '/bin', '/sbin', '/lib', '/lib32', '/lib64', '/libx32', '/boot', '/dev', '/proc'],
  ...['/sys', '/root', '/run', '/var/lib', '/var/run', '/var/log', '/var/spool'],
  ...['/System', '/Library', '/Applications', '/cores', '/private/etc', '/private/var/root'],
  '/private/var/db',
];

/** Folders that are allowed although they lie in a system folder. Removable media are mounted here. */
const SYSTEM_EXCEPTIONS = ['/run/media'];

export const TOO_HIGH = 'Dieser Ordner ist zu weit oben — wähl einen Projektordner, z. B. ~/Code/fenly-app.';
const HAS_COLON = 'Ordner mit „:“ im Pfad (am Mac als „/“ angezeigt) gehen nicht — bitte umbenennen.';
const NOT_IN_HOME =
  'Neue Ordner legt Norvd nur in deinem Home-Ordner an, mindestens eine Ebene tief, z. B. ~/Projekte/3D-Druck.';
const HIDDEN = 'In ~/Library und versteckten Ordnern legt Norvd keine Projekte an.';

/** The facts about a machine that the checks need. A parameter, so that tests can check the rules of a Mac. */
export interface Machine {
  platform: NodeJS.Platform;
  home: string;
}

function thisMachine(): Machine {
  return { platform: process.platform, home: homedir() };
}

/** Returns the real path of an existing folder that can become a project. Throws `HttpError` for any other. */
export function checkMacFolder(projects: Projects, raw: string, machine = thisMachine()): string {
  const given = raw.trim();
  const wanted = expandHome(given, machine.home);
  if (!isAbsolute(wanted)) throw new HttpError(400, 'Gib einen absoluten Pfad an, z. B. ~/Code/fenly-app.');
  const path = realOr(wanted, () => {
    throw new HttpError(400, `Ordner nicht gefunden: ${truncate(given, 1000)}`);
  });
  if (!isFolder(path)) throw new HttpError(400, `Kein Ordner: ${path}`);
  if (path === realOr(machine.home) || names(path).length < 2) throw new HttpError(400, TOO_HIGH);
  if (overlaps(path, realOr(projects.dataDir))) {
    throw new HttpError(
      400,
      'Der eigene Datenordner von Norvd geht nicht — leg dafür ein normales Projekt an.',
    );
  }
  if (isSystemDir(path, machine.platform)) {
    throw new HttpError(
      400,
      `Systemordner gehen nicht (${path}) — wähl einen Projektordner, z. B. ~/Code/fenly-app.`,
    );
  }
  assertMountable(path);
  checkOverlap(projects, path, null);
  return path;
}

/** Like `checkMacFolder`, but creates a missing folder, which has to lie at least two levels below the home folder. */
export function createMacFolder(projects: Projects, raw: string, machine = thisMachine()): string {
  const given = expandHome(raw.trim(), machine.home);
  const wanted = resolve(given);
  const levels = relative(machine.home, wanted).split(sep);
  if (!isAbsolute(given) || levels.length < 2 || levels[0] === '..') throw new HttpError(400, NOT_IN_HOME);
  assertVisible(levels);
  assertMountable(wanted);
  const home = realOr(machine.home);
  if (existsSync(wanted)) {
    const path = checkMacFolder(projects, wanted, machine);
    assertVisible(relative(home, path).split(sep));
    return path;
  }

  let ancestor = dirname(wanted);
  while (!existsSync(ancestor)) ancestor = dirname(ancestor);
  const realAncestor = realPath(ancestor);
  if (!isWithin(home, realAncestor))
    throw new HttpError(400, 'Der Ordner läge außerhalb deines Home-Ordners.');
  assertVisible(relative(home, realAncestor).split(sep));
  const target = join(realAncestor, relative(ancestor, wanted));
  checkNewMacFolder(projects, target, home);
  try {
    mkdirSync(target, { recursive: true });
  } catch (error) {
    throw new HttpError(400, `Der Ordner ließ sich nicht anlegen (${errorCode(error) ?? 'Fehler'}).`);
  }
  return checkMacFolder(projects, target, machine);
}

/** Whether a real path is a system folder, or lies in or above one. */
export function isSystemDir(path: string, platform: NodeJS.Platform): boolean {
  // The file system of a Mac ignores case.
  const comparable = (folder: string) => (platform === 'darwin' ? folder.toLowerCase() : folder);
  const folder = comparable(path);
  if (SYSTEM_EXCEPTIONS.some((exception) => isWithin(comparable(exception), folder))) return false;
  return SYSTEM_DIRS.some((system) => overlaps(comparable(system), folder));
}

/** Refuses a folder that is, contains or lies in another project's own folder on the same device. */
export function checkOverlap(projects: Projects, path: string, deviceId: string | null): void {
  const { store } = projects.engine;
  // A folder of this machine may have been moved and replaced by a link.
  const pathOf = (place: ProjectPlace) => (deviceId === null ? realOr(place.path) : place.path);
  const place = store
    .projectPlaces('external')
    .find((other) => (other.deviceId || null) === deviceId && overlaps(pathOf(other), path));
  if (!place) return;
  const name = store.projectName(place.id);
  if (pathOf(place) === path) throw new HttpError(409, `„${name}“ zeigt schon auf diesen Ordner.`);
  throw new HttpError(409, `Überschneidet sich mit „${name}“ (${place.path}).`);
}

function checkNewMacFolder(projects: Projects, path: string, home: string): void {
  if (path === home || names(path).length < 3) throw new HttpError(400, 'Dieser Ordner ist zu weit oben.');
  if (overlaps(path, realOr(projects.dataDir)))
    throw new HttpError(400, 'Der eigene Datenordner von Norvd geht nicht.');
  // A folder that does not exist yet can still be the missing folder of a project.
  checkOverlap(projects, path, null);
}

/**
 * Refuses a path with a colon. The colon separates the parts of a container mount, so one such folder would prevent
 * every agent's container from starting.
 */
function assertMountable(path: string): void {
  if (path.includes(':')) throw new HttpError(400, HAS_COLON);
}

/**
 * Refuses hidden folders and those in `Library`. `levels` are the path's parts below the home folder. For a path
 * outside it they begin with "..", which is refused as well.
 */
function assertVisible(levels: readonly string[]): void {
  const isHidden = foldName(levels[0] ?? '') === 'library' || levels.some((level) => level.startsWith('.'));
  if (isHidden) throw new HttpError(400, HIDDEN);
}

function overlaps(one: string, other: string): boolean {
  return isWithin(one, other) || isWithin(other, one);
}

function expandHome(path: string, home: string): string {
  return path === '~' || path.startsWith('~/') ? join(home, path.slice(1)) : path;
}

/** The real path, or what `otherwise` returns if the path cannot be resolved. */
export function realOr(path: string, otherwise: () => string = () => path): string {
  try {
    return realPath(path);
  } catch {
    return otherwise();
  }
}
