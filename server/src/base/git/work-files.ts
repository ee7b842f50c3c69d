import { execFile } from 'node:child_process';
import { mkdirSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { relative } from 'node:path';
import { promisify } from 'node:util';
import { errorCode } from '@norv/shared/errors';
import { childEnv } from '#base/processes/child-env.ts';
import {
  closing,
  type FolderAccess,
  type FolderEntry,
  folderAccess,
  joinBytes,
  type Name,
  type OpenFolder,
  tryTo,
} from '#base/safe-fs/handles.ts';
import { readAll } from '#base/safe-fs/open.ts';
import { type OpenFile, pause, type SharedRepository, writeCopy } from './shared-repository.ts';

/** The maximal number and total size of files that are passed to git at once. */
const BATCH = { files: 5_000, bytes: 64 * 1024 * 1024 };

/** Larger files are copied in several slices. */
const SMALL_FILE = 256 * 1024;
/** How long a folder is kept open. The event loop is blocked for that time. */
const HOLD_MS = 5;
/** The maximal depth of a folder. Each level above it stays open, too. */
const MAX_DEPTH = 200;

/**
 * Copies the next files of a list into an empty folder in which git can read them safely. Returns the index at which to
 * continue.
 */
export async function copyWorkFiles(
  project: Pick<SharedRepository, 'openWorkFile'>,
  paths: readonly Buffer[],
  from: number,
  folder: string,
): Promise<number> {
  const links: { text: Buffer; target: Buffer }[] = [];
  const made = new Set<string>();
  let bytes = 0;
  let next = from;
  for (const path of paths.slice(from, from + BATCH.files)) {
    if (bytes >= BATCH.bytes) break;
    next++;
    const target = joinBytes(folder, path);
    const parent = path.subarray(0, path.lastIndexOf('/') + 1);
    if (!made.has(parent.toString('latin1'))) {
      // Git listed the files at different moments, so a path that was a file may be a folder now.
      if (!tryTo(() => mkdirSync(joinBytes(folder, parent), { recursive: true }))) continue;
      made.add(parent.toString('latin1'));
    }
    // If the file has vanished or changed its type, the next commit records the result.
    const source = project.openWorkFile(path);
    if (source && 'link' in source) links.push({ text: source.link, target });
    if (source && 'handle' in source) {
      bytes += source.size;
      await writeCopy(source, target);
    }
    await pause();
  }
  // Create the links last, so that no other file is written through them.
  for (const { text, target } of links) tryTo(() => symlinkSync(text, target));
  return next;
}

/**
 * Copies the folder `trusted/rel`, in which agents may be working, to a new folder of the daemon's. Links are copied
 * and never followed. Pipes and similar entries are left out, and so are names for which `skip` returns true, at every
 * depth. Throws if an entry can't be copied, unless it has vanished.
 */
export async function copyWorkTree(
  trusted: string,
  rel: readonly string[],
  folder: string,
  skip: (name: string) => boolean,
  access: FolderAccess = folderAccess,
): Promise<void> {
  const open = <T>(path: readonly Buffer[], work: (folder: OpenFolder) => T) =>
    access.withFolder(trusted, rel, false, (top) => below(top, path, work));
  open([], () => mkdirSync(folder, { mode: 0o700 }));
  const waiting: Buffer[][] = [[]];
  for (let path = waiting.pop(); path; path = waiting.pop()) {
    if (path.length > MAX_DEPTH) throw new Error(`mehr als ${MAX_DEPTH} Ordnerebenen`);
    const target = path.reduce<Buffer>(joinBytes, Buffer.from(folder));
    const names = open(path, (source) => source.names().filter((name) => !skip(name.toString()))) ?? [];
    let next = 0;
    while (next < names.length) {
      // Copy small files while the folder is open. At a large file, close the folder first and then copy the file in
      // slices.
      const large = open(path, (source) => {
        const end = performance.now() + HOLD_MS;
        while (next < names.length && performance.now() < end) {
          const name = names[next++] ?? Buffer.of();
          const to = joinBytes(target, name);
          const found = source.entry(name, (entry) => {
            if (!entry.status.isSymbolicLink()) return copyEntry(entry, to);
            copyLink(source, name, to);
            return null;
          });
          if (found === 'folder') waiting.push([...path, name]);
          else if (found) return { file: found, to };
        }
        return null;
      });
      if (large === undefined) break;
      if (large) await writeCopy(large.file, large.to);
      await pause();
    }
  }
}

/** Copies an entry. A large file is only opened and returned, and a folder is only created. */
function copyEntry({ status, open }: FolderEntry, to: Buffer): OpenFile | 'folder' | null {
  if (status.isDirectory()) {
    mkdirSync(to);
    return 'folder';
  }
  if (!status.isFile()) return null;
  const [size, mode] = [Number(status.size), Number(status.mode)];
  const handle = open();
  if (size > SMALL_FILE) return { handle, size, mode };
  closing(handle, () =>
    writeFileSync(to, readAll(handle, size), { flag: 'wx', mode: mode & 0o100 ? 0o755 : 0o644 }),
  );
  return null;
}

/** Copies a link as a link, unless it has vanished. */
function copyLink(folder: OpenFolder, name: Name, to: Name): void {
  let text: Buffer;
  try {
    text = readlinkSync(folder.at(name), { encoding: 'buffer' });
  } catch (error) {
    // The link has vanished or was replaced by something else.
    if (['ENOENT', 'EINVAL'].includes(errorCode(error) ?? '')) return;
    throw error;
  }
  symlinkSync(text, to);
}

/** Opens a folder several levels further down. Undefined if it has vanished. */
function below<T>(
  folder: OpenFolder,
  [name, ...rest]: readonly Buffer[],
  work: (folder: OpenFolder) => T,
): T | undefined {
  if (!name) return work(folder);
  return folder.entry(name, (entry) => entry.folder((inner) => below(inner, rest, work)));
}

/**
 * Throws if a project contains a pipe in place of a file that git reads, such as `.gitignore`. Git would wait for ever
 * for data.
 */
export async function assertNoPipes(root: string): Promise<void> {
  const options = { env: childEnv(), timeout: 60_000 };
  const pipes = await new Promise<string>((resolve) => {
    // `find` fails if it can't read some folders. Ignore that, because git skips them, too.
    execFile('find', [root, '-name', '.git*', '-type', 'p'], options, (_error, found) => resolve(found));
  });
  const [pipe] = pipes.split('\n');
  if (pipe) throw new Error(`„${relative(root, pipe)}“ ist keine gewöhnliche Datei`);
}

/**
 * Deletes a folder that only the daemon writes. It runs in another process, because deleting thousands of files would
 * block this one.
 */
export async function removeTree(folder: string): Promise<void> {
  await promisify(execFile)('rm', ['-rf', '--', folder], { env: childEnv() });
}
