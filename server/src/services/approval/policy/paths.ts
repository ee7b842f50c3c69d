import { lstatSync, statSync } from 'node:fs';
import { posix } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { foldName, realPath } from '#base/safe-fs/index.ts';
import type { ReadScope } from '#prompts/read-scope.ts';
import { rootAbove, SKILLS_PLUGIN_DIR } from '#runtime/adapter.ts';
import type { ClassificationContext } from './record.ts';

const OUTSIDE = 'Nur Dateien im eigenen Arbeitsordner sind erlaubt.';
const RUN_CONFIG_REASON =
  'Die Konfiguration des Laufordners (.claude/, .norv-skills/, CLAUDE.md, .mcp.json) verwaltet Norvd.';

/** The files in a run folder with which the daemon configures the harness. Their case is folded, as some disks do. */
const RUN_CONFIG: ReadonlySet<string> = new Set(
  ['.claude', SKILLS_PLUGIN_DIR, 'CLAUDE.md', '.mcp.json'].map(foldName),
);

const READ_WHERE: Readonly<Record<ReadScope, string>> = {
  norv: 'in den Arbeitsordnern aller Agenten',
  member: 'in den Arbeitsordnern der Agenten für deinen Menschen',
  round: 'in den Arbeitsordnern der Agenten dieser Runde',
  outside: 'im Projektordner dieses Auftrags, falls er zu einem gehört',
};

/** The longest path that an operating system opens. */
const LONGEST_PATH = 4096;

/** Looks up files on this machine. */
export const FILES_ON_DISK: Required<Pick<ClassificationContext, 'realpath' | 'isFile'>> = {
  realpath: (path) => {
    try {
      return realPath(path);
    } catch {
      return null;
    }
  },
  isFile: (path) => {
    try {
      return statSync(path).isFile();
    } catch {
      return false;
    }
  },
};

/** Whether a path is inside a folder. Compares the texts only. A relative path starts in the folder. */
export function isWithin(folder: string, path: string): boolean {
  const root = posix.resolve('/', folder);
  const whole = posix.resolve(root, path);
  return whole === root || whole.startsWith(root === '/' ? root : `${root}/`);
}

/** Whether a path is part of the daemon's configuration in a run folder. */
function runConfig(folder: string, path: string): boolean {
  if (!isWithin(folder, path)) return false;
  const [first = ''] = relativeParts(folder, posix.resolve('/', folder, path));
  return RUN_CONFIG.has(foldName(first));
}

/** Whether a run may read a path. `search` is for searches in contents, which accept only single files elsewhere. */
export function readable(ctx: ClassificationContext, path: string, search = false): boolean {
  if (!inOwnFolder(ctx, path) && !readableInRoots(ctx, path, search)) return false;
  if (!ctx.onHost) return true;
  const roots = realRoots(ctx);
  const isFile = ctx.isFile ?? FILES_ON_DISK.isFile;
  const ends = pathsOnHost(ctx, path);
  return (
    ends?.every((end) => inOwnFolder(ctx, end) || (inReadRoot(roots, end) && (!search || isFile(end)))) ??
    false
  );
}

export function readBlocked(scope: ReadScope = 'norv'): string {
  return `Nur im eigenen Arbeitsordner — lesen auch ${READ_WHERE[scope]} (ohne versteckte Dateien; Grep dort nur auf einzelne Dateien, zum Finden Glob).`;
}

/** Why a path can't be used because it belongs to another task; null if it does not. */
export function foreignTask(ctx: ClassificationContext, path: string): string | null {
  return foreignReason(ctx, path, ctx.onHost ? (pathsOnHost(ctx, path) ?? []) : []);
}

/** Why a run may not write to a path; null if it may. */
export function writeBlocked(ctx: ClassificationContext, path: string): string | null {
  const ends = ctx.onHost ? pathsOnHost(ctx, path) : [];
  if (!inOwnFolder(ctx, path) || !ends?.every((end) => inOwnFolder(ctx, end))) return OUTSIDE;
  const foreign = foreignReason(ctx, path, ends);
  if (foreign !== null) return foreign;
  const runDir = ctx.runDir ?? ctx.workDir;
  const runDirs = [runDir, ...(ctx.onHost ? (pathsOnHost(ctx, runDir) ?? []) : [])];
  const places = [posix.resolve(runDir, path), ...ends];
  if (runDirs.some((folder) => places.some((place) => runConfig(folder, place)))) return RUN_CONFIG_REASON;
  return ctx.protected ? firstReason(places, ctx.protected) : null;
}

/** Like `foreignTask`. `ends` has the paths to which the path leads on the host. */
function foreignReason(ctx: ClassificationContext, path: string, ends: readonly string[]): string | null {
  if (!ctx.foreignTask || path === '') return null;
  const whole = posix.resolve(ctx.workDir, path);
  return firstReason([whole, ctx.realpath?.(whole) ?? whole, ...ends], ctx.foreignTask);
}

/**
 * Whether the path is readable in another folder than the work folder. Hidden files there are not, because they can
 * contain the tokens of runs. A link must not lead out of the readable folders, because another agent may have made it.
 */
function readableInRoots(ctx: ClassificationContext, path: string, search: boolean): boolean {
  const whole = posix.resolve(ctx.workDir, path);
  if (!inReadRoot(ctx.readRoots ?? [], whole)) return false;
  const real = ctx.realpath ? ctx.realpath(whole) : whole;
  if (real === null || !inReadRoot(realRoots(ctx), real)) return false;
  return !search || (ctx.isFile?.(real) ?? false);
}

function realRoots(ctx: ClassificationContext): string[] {
  return (ctx.readRoots ?? []).map((root) =>
    ctx.onHost ? realFolder(ctx, root) : (ctx.realpath?.(root) ?? root),
  );
}

function inReadRoot(roots: readonly string[], path: string): boolean {
  const root = roots.find((folder) => isWithin(folder, path));
  return root !== undefined && !relativeParts(root, path).some((name) => name.startsWith('.'));
}

/** The parts of a path relative to a folder that contains it. */
function relativeParts(folder: string, path: string): string[] {
  return posix.relative(posix.resolve('/', folder), path).split('/');
}

function firstReason(paths: Iterable<string>, ask: (path: string) => string | null): string | null {
  for (const path of new Set(paths)) {
    const reason = ask(path);
    if (reason !== null) return reason;
  }
  return null;
}

// On the host, containers can create links in shared folders that lead to any file of the host's user.

/** The run's own folders. A run folder inside the work folder is not listed, because a link could have replaced it. */
function ownFolders({ workDir, runDir }: ClassificationContext): string[] {
  return runDir === undefined || isWithin(workDir, runDir) ? [workDir] : [workDir, runDir];
}

/** Whether a path is in one of the run's own folders. A relative path counts from each of them. */
function inOwnFolder(ctx: ClassificationContext, path: string): boolean {
  return ownFolders(ctx).some((folder) => isWithin(folder, path));
}

/**
 * The real paths to which a path leads on the host, one for each way in which programs may resolve it. Null if one
 * can't be determined. Paths inside the run's own folders are returned as the context spells them.
 */
function pathsOnHost(ctx: ClassificationContext, path: string): string[] | null {
  if (path.length > LONGEST_PATH || path.trimStart().startsWith('~')) return null;
  const ends: string[] = [];
  for (const spelling of new Set([path, path.trim()])) {
    const whole = spelling.startsWith('/') ? spelling : `${ctx.runDir ?? ctx.workDir}/${spelling}`;
    // Most programs remove ".." from the text first, but the operating system goes up from the target of a link.
    for (const way of new Set([posix.resolve('/', whole), whole])) {
      const end = followed(ctx, way);
      if (end === null) return null;
      ends.push(ownName(ctx, end));
    }
  }
  return ends;
}

function followed(ctx: ClassificationContext, path: string): string | null {
  let at = '/';
  for (const name of path.split('/')) {
    if (name !== '..') {
      at = posix.join(at, name);
      continue;
    }
    const real = resolvedPath(ctx, at);
    if (real === null) return null;
    at = posix.dirname(real);
  }
  return resolvedPath(ctx, at);
}

/** The real path. If it does not exist yet, the real path of the deepest existing folder plus the remaining names. */
function resolvedPath(ctx: ClassificationContext, path: string): string | null {
  const realpath = ctx.realpath ?? FILES_ON_DISK.realpath;
  for (let at = path; ; at = posix.dirname(at)) {
    const real = realpath(at);
    if (real !== null) return posix.join(real, posix.relative(at, path));
    if (at === '/' || nameExists(at)) return null;
  }
}

/** Whether something has this name, even a link to a missing file. Writing to such a link would create its target. */
function nameExists(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch (error) {
    return errorCode(error) !== 'ENOTDIR';
  }
}

function ownName(ctx: ClassificationContext, path: string): string {
  for (const folder of ownFolders(ctx)) {
    const real = realFolder(ctx, folder);
    if (isWithin(real, path)) return posix.join(folder, posix.relative(real, path));
  }
  return path;
}

/** The real path of one of the run's folders. Ignores links below the mount roots, which containers can create. */
function realFolder(ctx: ClassificationContext, folder: string): string {
  const realpath = ctx.realpath ?? FILES_ON_DISK.realpath;
  const root = rootAbove(folder, ctx.mountRoots ?? []) ?? folder;
  return posix.join(realpath(root) ?? root, posix.relative(root, folder));
}
