/** Finds what a run has added to its output folder or changed there, by comparing fingerprints before and after. */

import { createHash } from 'node:crypto';
import { closeSync, type Dirent, fstatSync, read } from 'node:fs';
import { opendir } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { promisify } from 'node:util';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { Slices } from '#base/async/slices.ts';
import { openFileInside, statusOf, symlinkOnPath } from '#base/safe-fs/index.ts';

/** The folder in a run folder whose new and changed files are shown after the run. */
export const OUTPUTS_DIR = 'outputs';

/** This many changed files are attached one by one, and the rest as one archive. */
const OUTPUTS_MAX_FILES = 20;
const SCAN_MAX = 2000;
const CHUNK_BYTES = 1024 * 1024;
const IGNORED_NAMES = ['.DS_Store', '.git', 'node_modules', 'Thumbs.db'];

const readAsync = promisify(read);

/** The fingerprint of each file, by its path relative to the output folder. */
export type OutputsSnapshot = ReadonlyMap<string, string>;

/** The new and changed files as sorted absolute paths. */
export interface OutputsChange {
  files: string[];
  rest: string[];
  tooLarge: string[];
}

interface ScannedFile {
  path: string;
  size: number;
  /** The SHA-256 of the content, or size and time of a file that is too large to be read. */
  fingerprint: string;
}

export async function snapshotOutputs(dir: string, anchor: string): Promise<OutputsSnapshot> {
  const files = await scan(dir, anchor);
  return new Map(files.map(({ path, fingerprint }) => [relative(dir, path), fingerprint]));
}

export async function changedOutputs(
  dir: string,
  anchor: string,
  before: OutputsSnapshot,
  skip: ReadonlySet<string> = new Set(),
): Promise<OutputsChange> {
  const fitting: string[] = [];
  const tooLarge: string[] = [];
  const slices = new Slices();
  for (const { path, size, fingerprint } of await scan(dir, anchor)) {
    await slices.pause();
    if (skip.has(path) || size === 0 || before.get(relative(dir, path)) === fingerprint) continue;
    (size > ATTACHMENT_MAX ? tooLarge : fitting).push(path);
  }
  fitting.sort();
  return {
    files: fitting.slice(0, OUTPUTS_MAX_FILES),
    rest: fitting.slice(OUTPUTS_MAX_FILES),
    tooLarge: tooLarge.sort(),
  };
}

async function scan(dir: string, anchor: string): Promise<ScannedFile[]> {
  const paths = await listFiles(dir, anchor);
  if (paths.length === 0) return [];
  const files: ScannedFile[] = [];
  const chunk = Buffer.allocUnsafe(CHUNK_BYTES);
  const slices = new Slices();
  for (const path of paths) {
    const file = await fingerprintFile(path, dir, anchor, chunk);
    if (file) files.push(file);
    await slices.pause();
  }
  return files;
}

/** A folder may be swapped for a link during the walk. The files behind it then fail to open, and get no fingerprint. */
async function listFiles(dir: string, anchor: string): Promise<string[]> {
  if (symlinkOnPath(dir, anchor) || !statusOf(dir)?.isDirectory()) return [];
  const paths: string[] = [];
  const folders = [dir];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for await (const entry of entriesOf(folder)) {
      if (isIgnored(entry.name)) continue;
      if (entry.isDirectory()) folders.push(join(folder, entry.name));
      if (entry.isFile()) paths.push(join(folder, entry.name));
      if (paths.length === SCAN_MAX) return paths;
    }
  }
  return paths;
}

async function* entriesOf(folder: string): AsyncGenerator<Dirent> {
  try {
    yield* await opendir(folder);
  } catch {
    // A folder that cannot be listed is left out.
  }
}

/** `~$` begins the lock files of office programs, and `.conflict-mac` ends the conflict copies of the folder sync. */
function isIgnored(name: string): boolean {
  return IGNORED_NAMES.includes(name) || name.startsWith('~$') || name.endsWith('.conflict-mac');
}

async function fingerprintFile(
  path: string,
  dir: string,
  anchor: string,
  chunk: Buffer,
): Promise<ScannedFile | null> {
  const fd = openFileInside(path, dir, anchor);
  if (fd === null) return null;
  try {
    const { size, mtimeMs } = fstatSync(fd);
    if (size > ATTACHMENT_MAX) return { path, size, fingerprint: `size:${size}:${mtimeMs}` };
    const hash = createHash('sha256');
    for (let offset = 0; offset < size; ) {
      const { bytesRead } = await readAsync(fd, chunk, 0, Math.min(chunk.length, size - offset), offset);
      if (bytesRead === 0) break;
      hash.update(chunk.subarray(0, bytesRead));
      offset += bytesRead;
    }
    return { path, size, fingerprint: hash.digest('hex') };
  } catch {
    return null;
  } finally {
    closeSync(fd);
  }
}
