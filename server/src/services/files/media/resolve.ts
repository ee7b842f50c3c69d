/** Finds the file that an agent means by a path. */

import { statSync } from 'node:fs';
import { isAbsolute, join, relative, resolve } from 'node:path';
import { realPath } from '#base/safe-fs/index.ts';
import { liesInside } from '#base/safe-fs/open.ts';

export interface PathBases {
  /** The folder from which relative paths start: a task's work folder, or the folder of a chat with tools. */
  folder?: string;
  /** A task's run folder. */
  runDir?: string;
  /** Further folders in which files may lie. */
  roots?: string[];
  /** In a chat: finds a file of one of the agent's tasks that the chat may see, by its name on the result card. */
  taskFile?: (taskId: string, name: string) => { folder: string; path: string } | null;
}

/** The longest path that Linux opens, in bytes. */
const PATH_MAX = 4096;

/** The result for a link that leads out of the allowed folders. */
export const OUTSIDE = 'outside';

/**
 * Returns the absolute path of the regular file that an agent means, `OUTSIDE` for a link out of the allowed folders,
 * or null. Links below the allowed root are resolved, while the root stays as given, so that its mount root is still
 * found when the data folder lies behind a link.
 *
 * The caller still has to open the file safely, and to ask `foreignProjectTask` about the place where it was opened.
 */
export function resolveMediaPath(raw: string, root: string, bases: PathBases): string | null {
  if (raw.length > PATH_MAX) return null;
  const { folder, runDir, roots = [] } = bases;
  const inTask = taskCandidate(raw, bases);
  // The run folder is a separate root, because the folder of a project does not contain it.
  const allowed = [root, ...roots, runDir, inTask?.folder].flatMap((path) => (path ? resolve(path) : []));
  const candidates = isAbsolute(raw)
    ? [resolve(raw)]
    : [folder && resolve(folder, raw), runDir && resolve(runDir, raw), inTask?.path, resolve(root, raw)];

  let leadsOutside = false;
  for (const candidate of candidates) {
    for (const allowedRoot of allowed) {
      const found = candidate ? realFileIn(allowedRoot, candidate) : null;
      if (found === OUTSIDE) leadsOutside = true;
      else if (found) return found;
    }
  }
  return leadsOutside ? OUTSIDE : null;
}

/** Reads a relative path as `<task id>/<path>`. */
function taskCandidate(raw: string, { taskFile }: PathBases): { folder: string; path: string } | null {
  const slash = raw.indexOf('/');
  return (slash > 0 && taskFile?.(raw.slice(0, slash), raw.slice(slash + 1))) || null;
}

function realFileIn(root: string, candidate: string): string | null {
  if (!liesInside(relative(root, candidate))) return null;
  try {
    const real = realPath(candidate);
    const below = relative(realPath(root), real);
    if (!liesInside(below)) return OUTSIDE;
    return statSync(real).isFile() ? join(root, below) : null;
  } catch {
    return null;
  }
}
