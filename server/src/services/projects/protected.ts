/**
 * The paths in projects that agents may not write directly. Names are compared folded, because on a case-insensitive
 * file system `.GIT/config` is the same file as `.git/config`.
 */

import { dirname, join, relative } from 'node:path';
import { foldName, realPath } from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import { isWithin } from '#services/approval/policy/paths.ts';
import type { Projects } from './index.ts';
import { hasEntry, isOnDevice, missingFolder, PROJECT_MD } from './paths.ts';
import { repositoryParts } from './repository-parts.ts';

const MEMORY_REASON = 'Das Projekt-Gedächtnis ergänzt du mit `project_note`, nicht per Datei.';
const PROPOSE_INSTEAD = 'Schlag ihm Änderungen im Ergebnis vor.';

/** The entries of a device project's data home in which agents may write. Compared exactly. */
const WRITABLE_ON_DEVICE = ['mirror', 'tasks', 'files'];

/** The first zone that contains the path decides. */
export function protectedReason(projects: Projects, path: string): string | null {
  const inDataHome = namesBelow(projects.deviceRoot, path);
  if (inDataHome) return dataHomeReason(inDataHome);
  for (const place of projects.engine.store.projectPlaces('external')) {
    const inOwnFolder = isOnDevice(place) ? null : namesBelow(place.path, path);
    if (!inOwnFolder) continue;
    // A write would create a new, empty folder in the place of the one that was renamed or whose disk is away.
    if (missingFolder(place.path) !== null) {
      return `Der Ordner des Nutzers (${place.path}) ist gerade nicht da. Schreib dort nichts und sag es ihm.`;
    }
    return ownFolderReason(place.path, inOwnFolder);
  }
  const inDataFolder = namesBelow(projects.root, path);
  return inDataFolder && dataFolderReason(inDataFolder, path);
}

/**
 * The parts of a person's own folder that only people change: the repository with everything that decides which
 * programs git runs, and the folder `.norv`. Agents can read them. They are absolute paths and need not exist.
 */
export function personParts(folder: string): string[] {
  return [...repositoryParts(folder), join(folder, '.norv')].sort();
}

function dataHomeReason([, entry = '', ...below]: string[]): string | null {
  if (foldName(entry) === 'memory.md') return MEMORY_REASON;
  if (!WRITABLE_ON_DEVICE.includes(entry)) {
    return `Briefing und Gedächtnis dieses Projekts ändert nur der Nutzer. ${PROPOSE_INSTEAD}`;
  }
  return entry === 'mirror' && hasGitPart(below)
    ? 'Das Git-Repo im Spiegel kommt vom Mac des Nutzers — nicht committen; deine Dateiänderungen gehen nach dem Lauf als Änderungen zurück.'
    : null;
}

function ownFolderReason(folder: string, parts: string[]): string | null {
  if (hasGitPart(parts)) return 'Das Git-Repo im Ordner des Nutzers fasst du nicht direkt an.';
  const folded = parts.map(foldName);
  if (folded.join('/') === '.norv/memory.md') return MEMORY_REASON;
  if (folded[0] === '.norv') {
    return `Das Briefing (.norv/PROJECT.md) ändert nur der Nutzer. ${PROPOSE_INSTEAD}`;
  }
  const isPart = (part: string) =>
    names(relative(folder, part)).every((name, index) => foldName(name) === folded[index]);
  return personParts(folder).some(isPart)
    ? 'Die Git-Hooks und Git-Einstellungen im Ordner des Nutzers fasst du nicht an.'
    : null;
}

function dataFolderReason(parts: string[], path: string): string | null {
  if (hasGitPart(parts)) return 'Den Git-Verlauf des Projekts verwaltet Norvd.';
  const name = foldName(parts.at(-1) ?? '');
  if ((name !== 'project.md' && name !== 'memory.md') || !hasEntry(join(dirname(path), PROJECT_MD)))
    return null;
  return name === 'memory.md'
    ? MEMORY_REASON
    : `Das Briefing (PROJECT.md) ändert nur der Nutzer. ${PROPOSE_INSTEAD}`;
}

export function hasGitPart(parts: readonly string[]): boolean {
  return parts.some((part) => foldName(part) === '.git');
}

/** The parts of a path below a zone, or null outside it. Callers also pass real paths, and a zone may lie behind a link. */
function namesBelow(zone: string, path: string): string[] | null {
  const top = [zone, realPathOf(zone)].find((folder) => isWithin(folder, path));
  return top === undefined ? null : names(relative(top, path));
}

function realPathOf(folder: string): string {
  try {
    return realPath(folder);
  } catch {
    return folder;
  }
}
