/** Reads the node's answers. Keeps only known fields with the right types, and limits the length of texts and lists. */

import { fields, listOf, textsOf } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import { withoutCredentials } from '../project-folders/remote.ts';
import type {
  Checkout,
  DeviceManifest,
  FastForward,
  FolderInfo,
  FolderList,
  GitState,
  MirrorManifest,
  WriteResult,
} from '../project-folders/types.ts';

const NAME_MAX = 200;
const PATH_MAX = 4_096;
const NOTE_MAX = 65_536;
const FOLDERS_MAX = 500;
const MAC_ENTRIES_MAX = 200;
const HASH = /^[0-9a-f]{64}$/;

export type MacFilesAnswer =
  | {
      state: 'list';
      path?: string;
      /** Newest first. */
      entries: { name: string; dir: boolean; link?: boolean; size: number; modified: string }[];
      /** The number of entries that are missing in the list. */
      more: number;
    }
  | { state: 'file'; path?: string; size: number; modified: string; content: Buffer }
  /** `waiting` means that macOS is still asking the person, and `denied` that access was refused. */
  | { state: 'waiting' }
  | { state: 'denied' };

export function folderInfoFrom(value: unknown): FolderInfo {
  const { path, name, git, projectMd, memoryMd, identity } = fields(value);
  const { remote, branch, changes } = fields(git);
  return {
    path: typeof path === 'string' ? cut(path, PATH_MAX) : '',
    name: typeof name === 'string' ? cut(name, NAME_MAX) : '',
    git:
      typeof git === 'object' && git !== null
        ? { remote: address(remote), branch: textOrNull(branch, NAME_MAX), changes: number(changes) }
        : null,
    projectMd: textOrNull(projectMd, NOTE_MAX),
    memoryMd: textOrNull(memoryMd, NOTE_MAX),
    identity: textOrNull(identity, NAME_MAX) ?? undefined,
  };
}

export function folderListFrom(value: unknown): FolderList {
  const { path, parent, entries } = fields(value);
  return {
    path: textOrNull(path, PATH_MAX),
    parent: textOrNull(parent, PATH_MAX),
    entries: listOf(entries)
      .slice(0, FOLDERS_MAX)
      .map(fields)
      .flatMap((entry) =>
        typeof entry.path === 'string' && typeof entry.name === 'string'
          ? [{ name: cut(entry.name, NAME_MAX), path: cut(entry.path, PATH_MAX), git: entry.git === true }]
          : [],
      ),
  };
}

export function mirrorManifestFrom(given: Record<string, unknown>): Omit<DeviceManifest, 'path'> {
  const files: MirrorManifest = Object.create(null);
  for (const [path, entry] of Object.entries(fields(given.files))) {
    const [size, mtimeMs, hash, executable] = listOf(entry);
    if (typeof hash !== 'string' || !HASH.test(hash)) continue;
    files[path] = [number(size), number(mtimeMs), hash, executable === true];
  }
  const identity = textOrNull(given.identity, NAME_MAX);
  const listsAll = given.listsAll === true;
  const ignored = textsOf(given.ignored);
  return {
    files,
    git: safeGit(given.git),
    ignored,
    ...(identity && { identity }),
    ...(listsAll && { listsAll }),
    ...(given.onOtherDisk === true && { onOtherDisk: true }),
    ...(Array.isArray(given.emptyFolders) && { emptyFolders: textsOf(given.emptyFolders) }),
  };
}

export function writeResultFrom(given: Record<string, unknown>): WriteResult {
  return {
    written: textsOf(given.written),
    deleted: textsOf(given.deleted),
    conflicts: textsOf(given.conflicts),
    open: textsOf(given.open),
    skipped: textsOf(given.skipped),
    unkept: textsOf(given.unkept),
    ...keptFrom(given.kept),
  };
}

function keptFrom(value: unknown): Pick<WriteResult, 'kept'> {
  const { folder, paths } = fields(value);
  return typeof folder === 'string' ? { kept: { folder: cut(folder, PATH_MAX), paths: textsOf(paths) } } : {};
}

export function fastForwardFrom({ forwarded, state, reason }: Record<string, unknown>): FastForward {
  return { forwarded: number(forwarded), state: safeGit(state), reason: textOrNull(reason, NAME_MAX) };
}

export function checkoutFrom({ ok, reason }: Record<string, unknown>): Checkout {
  return { ok: ok === true, reason: textOrNull(reason, NAME_MAX) };
}

/** Reads a Mac's answer about its files. Returns null if the answer is invalid. */
export function macFilesFrom(given: Record<string, unknown>, content?: Buffer): MacFilesAnswer | null {
  const { state, entries, more, modified } = given;
  const path = typeof given.path === 'string' ? { path: cut(given.path, PATH_MAX) } : {};
  if (state === 'waiting' || state === 'denied') return { state };
  if (state === 'file' && content) {
    return { state, ...path, size: content.length, modified: time(modified), content };
  }
  if (state !== 'list') return null;
  const listed = listOf(entries).slice(0, MAC_ENTRIES_MAX).map(fields);
  return {
    state,
    ...path,
    entries: listed.flatMap((entry) =>
      typeof entry.name === 'string'
        ? [
            {
              name: cut(entry.name, 255),
              dir: entry.dir === true,
              ...(entry.link === true && { link: true }),
              size: number(entry.size),
              modified: time(entry.modified),
            },
          ]
        : [],
    ),
    more: number(more),
  };
}

function safeGit(value: unknown): GitState | null {
  if (typeof value !== 'object' || value === null) return null;
  const { branch, head, upstream, ahead, behind, dirty, remote, busy } = fields(value);
  return {
    branch: textOrNull(branch, NAME_MAX),
    head: textOrNull(head, NAME_MAX),
    upstream: textOrNull(upstream, NAME_MAX),
    ahead: number(ahead),
    behind: number(behind),
    dirty: dirty === true,
    remote: address(remote),
    busy: busy === true,
  };
}

function address(value: unknown): string | null {
  return typeof value === 'string' ? withoutCredentials(value) : null;
}

function time(value: unknown): string {
  return typeof value === 'string' ? cut(value, 40) : '';
}

function textOrNull(value: unknown, max: number): string | null {
  return typeof value === 'string' ? cut(value, max) : null;
}

function number(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}
