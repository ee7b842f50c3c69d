/** Answers about folders, which a person sees when choosing a project's folder. */

import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { git, withoutPrograms } from '#base/git/run.ts';
import { readInside } from '#base/safe-fs/index.ts';
import { folderIdentity } from '../folders/index.ts';
import { withoutCredentials } from './remote.ts';
import { isFolder, isReleased, readRoots, realOrNull, resolveInside } from './roots.ts';
import type { FolderInfo, FolderList, GitSummary } from './types.ts';

const LIST_MAX = 500;
const SKIPPED: ReadonlySet<string> = new Set(['node_modules', 'Library']);
const META_FILE_MAX = 64 * 1024;
const GIT_TIMEOUT_MS = 10_000;

/** Describes a released folder. Throws `FolderError`. */
export async function folderInfo(rootsFile: string, path: string): Promise<FolderInfo> {
  const folder = resolveInside(rootsFile, path);
  const summary = await gitSummary(folder);
  const projectMd = metaFile(folder, 'PROJECT.md');
  const memoryMd = projectMd === null ? null : metaFile(folder, 'MEMORY.md');
  const identity = folderIdentity(folder);
  return { path: folder, name: basename(folder), git: summary, projectMd, memoryMd, identity };
}

/** Lists the visible folders in a released folder. Without a path, lists the released folders. Throws `FolderError`. */
export async function folderList(rootsFile: string, path?: string | null): Promise<FolderList> {
  const roots = readRoots(rootsFile);
  if (!path) return { path: null, parent: null, entries: roots.map((root) => entryOf(basename(root), root)) };

  const folder = resolveInside(rootsFile, path);
  const found = (await readdir(folder, { withFileTypes: true }).catch(() => []))
    .filter((entry) => !entry.name.startsWith('.') && !SKIPPED.has(entry.name))
    .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
    .sort((a, b) => a.name.localeCompare(b.name));
  const entries: FolderList['entries'] = [];
  for (const entry of found) {
    if (entries.length === LIST_MAX) break;
    const at = join(folder, entry.name);
    if (entry.isSymbolicLink()) {
      const target = realOrNull(at);
      if (target === null || !isReleased(roots, target) || !isFolder(target)) continue;
    }
    entries.push(entryOf(entry.name, at));
  }
  const above = dirname(folder);
  return {
    path: folder,
    parent: !roots.includes(folder) && isReleased(roots, above) ? above : null,
    entries,
  };
}

/**
 * Returns a summary of a folder's repository, or null if it has none. Agents may have written its configuration, so git
 * must not start any program that the configuration names.
 */
export async function gitSummary(folder: string): Promise<GitSummary | null> {
  const gitDir = join(folder, '.git');
  if (!existsSync(gitDir)) return null;
  const keys = await ask({ folder, gitDir }, ['config', '--null', '--name-only', '--list']);
  const repository = { folder, gitDir, settings: withoutPrograms((keys ?? '').split('\0')) };
  const [remote, branch, status] = await Promise.all([
    ask(repository, ['remote', 'get-url', 'origin']),
    ask(repository, ['rev-parse', '--abbrev-ref', 'HEAD']),
    // Without the keys of the configuration, its filters could not be disabled.
    keys === null ? null : ask(repository, ['status', '--porcelain']),
  ]);
  return {
    remote: withoutCredentials(remote?.trim() ?? ''),
    branch: branch?.trim() || null,
    changes: (status ?? '').split('\n').filter(Boolean).length,
  };
}

async function ask(repository: Parameters<typeof git>[0], args: string[]): Promise<string | null> {
  try {
    return await git(repository, { args, timeout: GIT_TIMEOUT_MS });
  } catch {
    return null;
  }
}

function entryOf(name: string, path: string): FolderList['entries'][number] {
  return { name, path, git: existsSync(join(path, '.git')) };
}

/**
 * Reads a project's meta file. Does not follow links out of the folder, because a downloaded repository may contain
 * one.
 */
function metaFile(folder: string, name: string): string | null {
  return readInside(join(folder, '.norv', name), folder, folder, META_FILE_MAX)?.toString() ?? null;
}
