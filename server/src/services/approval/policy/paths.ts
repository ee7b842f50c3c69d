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

/** What the daemon writes into a run folder to steer the harness, as a disk that ignores case compares it. */
const RUN_CONFIG: ReadonlySet<string> = new Set(
  ['.claude', SKILLS_PLUGIN_DIR, 'CLAUDE.md', '.mcp.json'].map(foldName),
);

const READ_WHERE: Readonly<Record<ReadScope, string>> = {
  norv: 'in den Arbeitsordnern aller Agenten',
  member: 'in den Arbeitsordnern der Agenten für deinen Menschen',
  round: 'in den Arbeitsordnern der Agenten dieser Runde',
  outside: 'im Projektordner dieses Auftrags, falls er zu einem gehört',
};

/** No system opens a longer path. */
const LONGEST_PATH = 4096;

/** What a gate asks about files on this machine. */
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

/** Whether a path lies in a folder, by text alone; a relative path starts there. */
export function isWithin(folder: string, path: string): boolean {
  const root = posix.resolve('/', folder);
  const whole = posix.resolve(root, path);
  return whole === root || whole.startsWith(root === '/' ? root : `${root}/`);
}

/** Whether a path lies in the configuration that the daemon keeps in a run folder. */
export function runConfig(folder: string, path: string): boolean {
  if (!isWithin(folder, path)) return false;
  const [first = ''] = below(folder, posix.resolve('/', folder, path));
  return RUN_CONFIG.has(foldName(first));
}

/** Whether a run may read a path. `search`: with its content, which beyond the work folder takes a single file. */
export function readable(ctx: ClassificationContext, path: string, search = false): boolean {
  if (!isWithin(ctx.workDir, path) && !readableInRoots(ctx, path, search)) return false;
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

/** Why a path belongs to another task, or null. */
export function foreignTask(ctx: ClassificationContext, path: string): string | null {
  return foreignReason(ctx, path, ctx.onHost ? (pathsOnHost(ctx, path) ?? []) : []);
}

/** Why a run may not write a path, or null. */
export function writeBlocked(ctx: ClassificationContext, path: string): string | null {
  const ends = ctx.onHost ? pathsOnHost(ctx, path) : [];
  if (!isWithin(ctx.workDir, path) || !ends?.every((end) => inOwnFolder(ctx, end))) return OUTSIDE;
  const foreign = foreignReason(ctx, path, ends);
  if (foreign !== null) return foreign;
  const runDir = ctx.runDir ?? ctx.workDir;
  const runDirs = [runDir, ...(ctx.onHost ? (pathsOnHost(ctx, runDir) ?? []) : [])];
  const places = [posix.resolve(runDir, path), ...ends];
  if (runDirs.some((folder) => places.some((place) => runConfig(folder, place)))) return RUN_CONFIG_REASON;
  return ctx.protected ? firstReason(places, ctx.protected) : null;
}

/** `ends`: where the path leads on the host. */
function foreignReason(ctx: ClassificationContext, path: string, ends: readonly string[]): string | null {
  if (!ctx.foreignTask || path === '') return null;
  const whole = posix.resolve(ctx.workDir, path);
  return firstReason([whole, ctx.realpath?.(whole) ?? whole, ...ends], ctx.foreignTask);
}

/**
 * Hidden files in other folders can hold the tokens of runs, and a link that another agent placed must not lead
 * out of the folders that may be read.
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
  return root !== undefined && !below(root, path).some((name) => name.startsWith('.'));
}

/** The names of a path below a folder that holds it. */
function below(folder: string, path: string): string[] {
  return posix.relative(posix.resolve('/', folder), path).split('/');
}

function firstReason(paths: Iterable<string>, ask: (path: string) => string | null): string | null {
  for (const path of new Set(paths)) {
    const reason = ask(path);
    if (reason !== null) return reason;
  }
  return null;
}

// On the host a link in a shared folder leads wherever the host's user may go, and containers can write such links.

/** The folders of the run itself; a run folder below the work folder could have been replaced by a link. */
function ownFolders({ workDir, runDir }: ClassificationContext): string[] {
  return runDir === undefined || isWithin(workDir, runDir) ? [workDir] : [workDir, runDir];
}

function inOwnFolder(ctx: ClassificationContext, path: string): boolean {
  return ownFolders(ctx).some((folder) => isWithin(folder, path));
}

/**
 * Where a path leads on the host, one path for each way in which programs read it; null when one of them can't be
 * told. What lies in the run's own folders is named as the context names them.
 */
function pathsOnHost(ctx: ClassificationContext, path: string): string[] | null {
  if (path.length > LONGEST_PATH || path.trimStart().startsWith('~')) return null;
  const ends: string[] = [];
  for (const spelling of new Set([path, path.trim()])) {
    const whole = spelling.startsWith('/') ? spelling : `${ctx.runDir ?? ctx.workDir}/${spelling}`;
    // Most programs drop ".." from the text; the system goes up from where a link led.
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
    const real = realEnd(ctx, at);
    if (real === null) return null;
    at = posix.dirname(real);
  }
  return realEnd(ctx, at);
}

/** The real path; of what doesn't exist yet, that of its deepest existing folder and the names below it. */
function realEnd(ctx: ClassificationContext, path: string): string | null {
  const realpath = ctx.realpath ?? FILES_ON_DISK.realpath;
  for (let at = path; ; at = posix.dirname(at)) {
    const real = realpath(at);
    if (real !== null) return posix.join(real, posix.relative(at, path));
    if (at === '/' || standsThere(at)) return null;
  }
}

/** Whether a name is taken, be it by a link that leads nowhere yet: writing to it would create its target. */
function standsThere(path: string): boolean {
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

/** Where a folder of the run really stands. One that a container replaced by a link still stands where it was. */
function realFolder(ctx: ClassificationContext, folder: string): string {
  const realpath = ctx.realpath ?? FILES_ON_DISK.realpath;
  const root = rootAbove(folder, ctx.mountRoots ?? []) ?? folder;
  return posix.join(realpath(root) ?? root, posix.relative(root, folder));
}
