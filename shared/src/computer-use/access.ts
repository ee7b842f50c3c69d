/** Determines the level, app or folder that an agent lacks for a call, and which folders a person may share. */

import { fields } from '../json.ts';
import { trimTrailing } from '../text.ts';
import { appAllowed, isBlockedApp } from './apps.ts';
import type { AccessNeed, ComputerUseSettings } from './settings.ts';
import { computerUseTool, NEEDS_APP_LIST, reachesLevel } from './tools.ts';

/**
 * Returns the first permission that a call lacks under these settings, or null. `input` is untrusted input of the
 * agent. A blocked app or a folder with ".." is not reported, because nobody can allow it; the approval policy refuses
 * those calls.
 */
export function accessNeed(
  tool: string,
  input: unknown,
  { level, apps, dirs }: Pick<ComputerUseSettings, 'level' | 'apps' | 'dirs'>,
): AccessNeed | null {
  const minLevel = computerUseTool(tool)?.minLevel;
  if (!minLevel) return null;
  if (!reachesLevel(level, minLevel)) return { kind: 'level', value: minLevel };

  const args = fields(input);
  const app = typeof args.app === 'string' ? args.app.trim() : '';
  if (app !== '' && NEEDS_APP_LIST.has(tool) && !isBlockedApp(app) && !appAllowed(app, apps)) {
    return { kind: 'app', value: app };
  }
  if (tool !== 'shell' || typeof args.cwd !== 'string') return null;
  const { cwd } = args;
  const folder = cleanDir(cwd);
  if (folder === '' || leadsUpwards(folder) || dirs.some((dir) => inDir(cwd, dir))) return null;
  return { kind: 'dir', value: folder };
}

/**
 * Whether a path lies in a folder of the person's computer. This compares only the texts; the helper checks the real
 * paths.
 */
export function inDir(path: string, folder: string): boolean {
  const [inner, outer] = [cleanDir(path), cleanDir(folder)];
  if (inner === '' || outer === '' || leadsUpwards(inner)) return false;
  return inner === outer || inner.startsWith(`${outer}/`);
}

function cleanDir(path: string): string {
  return trimTrailing(path.trim(), '/');
}

function leadsUpwards(path: string): boolean {
  return path.split('/').includes('..');
}

const NOT_HIDDEN = 'Nicht in ~/Library oder versteckten Ordnern.';

/**
 * Returns the German reason why a folder of a person's computer can't be shared with an agent's shell, or null if it
 * can. It checks only the text of the path, because the folder lies on another machine.
 */
export function invalidDir(folder: string): string | null {
  const path = folder.trim();
  if (!path.startsWith('~/') && !path.startsWith('/')) {
    return 'Ordner bitte als Pfad, z. B. ~/Norv/3D.';
  }
  const segments = path.split('/').filter((segment) => segment !== '');
  if (segments.includes('..')) return 'Pfade mit „..“ gehen nicht.';

  const [top, second = ''] = segments;
  if (path.startsWith('~/')) {
    if (segments.length === 1) {
      return 'Nicht der ganze Home-Ordner — nimm einen Unterordner, z. B. ~/Norv/3D.';
    }
    return isLibrary(second) || segments.some(isHidden) ? NOT_HIDDEN : null;
  }
  if (top === 'Users' && segments.length > 2) {
    // A "." after "Users" would shift the names that are checked.
    return isLibrary(segments[2]) || segments.some(isHidden) ? NOT_HIDDEN : null;
  }
  // The start volume is refused, because it contains the whole file system.
  const isDrive = second !== '' && second !== '.' && !second.toLowerCase().startsWith('macintosh hd');
  if (top === 'Volumes' && isDrive) return null;
  return 'Nur Ordner in deinem Home-Ordner oder auf einem Laufwerk unter /Volumes.';
}

function isHidden(name: string): boolean {
  return name.startsWith('.');
}

/** A Mac's file system ignores letter case. */
function isLibrary(name: string | undefined): boolean {
  return name?.toLowerCase() === 'library';
}
