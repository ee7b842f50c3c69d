/**
 * Reads files that an agent names. Path, size and content are all taken from one descriptor, so a file that is
 * swapped meanwhile cannot pass the checks.
 */

import { closeSync, fstatSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { foldName, openedRelative, openFileInside, readAll } from '#base/safe-fs/index.ts';
import { type MediaEngine, type MediaLocation, type NamedFile, SHOW_MAX_FILES } from './types.ts';

export type Unreadable =
  /** `foreign`: the file is in the run folder of another person's task, or its place cannot be determined. */
  { problem: 'no-anchor' | 'gone' | 'foreign' | 'empty' } | { problem: 'too-large'; size: number };

/** Reads a file for the chat from a path without links, such as `resolveMediaPath` returns. */
export function readShownFile(
  engine: MediaEngine,
  location: MediaLocation,
  path: string,
): NamedFile | Unreadable {
  const anchor = engine.tasks.mountRoot(location.agentId, path);
  if (!anchor) return { problem: 'no-anchor' };
  // An anchor can be wider than the run's folders, so a link that stays below it must not be followed either.
  return readFile(engine, location, path, { root: anchor, anchor, allowsLinks: false });
}

export function resultFiles(
  engine: MediaEngine,
  location: MediaLocation,
  files: readonly { folder: string; path: string }[],
): NamedFile[] {
  const taken: NamedFile[] = [];
  for (const { folder, path } of files) {
    if (taken.length === SHOW_MAX_FILES) break;
    const anchor = engine.tasks.mountRoot(location.agentId, folder);
    if (!anchor) continue;
    const file = readFile(engine, location, path, { root: folder, anchor, allowsLinks: true });
    if ('data' in file) taken.push(file);
  }
  return taken;
}

function readFile(
  engine: MediaEngine,
  { chatId, taskId }: MediaLocation,
  path: string,
  { root, anchor, allowsLinks }: { root: string; anchor: string; allowsLinks: boolean },
): NamedFile | Unreadable {
  const fd = openFileInside(path, root, anchor);
  if (fd === null) return { problem: 'gone' };
  try {
    // Check the place first, so that no answer reveals anything about another person's file.
    const real = openedRelative(fd, path, anchor);
    const reader = engine.workPrincipal(chatId, taskId);
    if (real === null || engine.tasks.foreignProjectTask(anchor, taskId, join(anchor, real), reader)) {
      return { problem: 'foreign' };
    }
    if (!allowsLinks && foldName(real) !== foldName(relative(anchor, path))) return { problem: 'gone' };
    const { size } = fstatSync(fd);
    if (size > ATTACHMENT_MAX) return { problem: 'too-large', size };
    const data = readAll(fd, size);
    return data.length > 0 ? { name: basename(path), data } : { problem: 'empty' };
  } catch {
    return { problem: 'gone' };
  } finally {
    closeSync(fd);
  }
}
