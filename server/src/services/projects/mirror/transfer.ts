/**
 * Moves files between the mirror and the device. Agents may write the mirror meanwhile, so a file there is replaced or
 * removed only while it is still the one that was listed, and nothing is reached through a link.
 */

import { createHash } from 'node:crypto';
import { chmodSync, closeSync, fchownSync, fstatSync, read } from 'node:fs';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { SyncResult } from '@norv/shared/records/project';
import { Slices } from '#base/async/slices.ts';
import { CONTAINER_UID, grantTree, needsContainerAccess } from '#base/files/container-access.ts';
import { git } from '#base/git/run.ts';
import { tryTo } from '#base/safe-fs/handles.ts';
import {
  foldName,
  moveIntoSafely,
  rmdirSafely,
  statusOf,
  symlinkOnPath,
  unlinkSafely,
} from '#base/safe-fs/index.ts';
import { sha256Hex } from '#base/sha256.ts';
import { chunks, TRANSFER_MAX_BYTES, unpack } from '#services/node/folders/index.ts';
import {
  CONFLICT_SUFFIX,
  fileHash,
  hasHash,
  isExecutable,
  openMirrorFile,
} from '#services/node/project-folders/mirror-files.ts';
import type { FolderRequests, WriteEntry } from '#services/node/project-folders/types.ts';
import { type FileList, hashOfVersion, isExecutableAfter, type SyncPlan, versionOf } from './decide.ts';

const ENTRY_BYTES = 200;
const READ_BYTES = 1024 * 1024;
const SHA1_LENGTH = 40;

const readAsync = promisify(read);

/** The data of one sync while files are transferred. */
export interface Transfer {
  node: FolderRequests;
  /** The project's folder on the device. */
  folder: string;
  mirror: string;
  /** The staging folder, which no container mounts. */
  staging: string;
  /** The versions of the last sync, and those on which this one has agreed so far; see `agreeOn`. */
  baseline: Map<string, string>;
  device: FileList;
  /** The mirror's files when it was decided what to do. */
  local: FileList;
  /** The hashes of their contents. */
  contents: ReadonlySet<string>;
  /** See `nextBaseline`. */
  transferred: Map<string, string | null>;
  conflicts: Set<string>;
  /** The files whose changes wait, because a program on the device has them open. */
  open: Set<string>;
  rejected: Set<string>;
  result: SyncResult;
}

interface Change {
  path: string;
  kind: 'delete' | 'write' | 'copy';
  /** Whether the deleted file's content arrives under another name. */
  isRenamed?: boolean;
}

/**
 * Sends the agents' changes to the device. Returns the paths whose version on the device is now the valid one, because
 * the agent's version lies beside it or was deleted.
 */
export async function writeBack(transfer: Transfer, plan: SyncPlan): Promise<string[]> {
  const { baseline, local, conflicts, rejected } = transfer;
  const settled: string[] = [];
  const contentsOf = (paths: readonly string[]) => new Set(paths.map((path) => local.get(path)?.[2]));
  const deletedContent = (path: string) => hashOfVersion(baseline.get(path) ?? '');
  const arriving = contentsOf(plan.write);
  const sendAll = async (changes: readonly Change[]) => {
    const sent = await send(transfer, changes);
    for (const path of sent.conflicts) conflicts.add(path);
    settled.push(...sent.conflicts);
    return new Set([...sent.written, ...sent.conflicts]);
  };
  const deletionOf = (path: string): Change => {
    return { path, kind: 'delete', isRenamed: arriving.has(deletedContent(path)) };
  };
  // A moved file must not be missing on the device while it has not arrived, so other deletions come last.
  const first = blockingDeletions(plan);
  const arrived = await sendAll([
    ...plan.delete.filter((path) => first.has(path)).map(deletionOf),
    ...plan.write.map((path): Change => ({ path, kind: 'write' })),
  ]);
  const missing = contentsOf(plan.write.filter((path) => !arrived.has(path)));
  const refused = contentsOf(plan.write.filter((path) => rejected.has(path)));
  const later = plan.delete.filter((path) => !first.has(path));
  for (const path of later) if (refused.has(deletedContent(path))) rejected.add(path);
  await sendAll(later.filter((path) => !missing.has(deletedContent(path))).map(deletionOf));

  const copies = plan.conflicts.filter((path) => local.has(path));
  const copied = await send(
    transfer,
    copies.map((path) => ({ path, kind: 'copy' })),
  );
  for (const path of plan.conflicts) {
    // Without a copy on the device, replacing the mirror's file would lose the agent's version.
    if (local.has(path) && !copied.written.has(path)) {
      rejected.add(path);
      continue;
    }
    conflicts.add(path);
    settled.push(path);
  }
  return settled;
}

/**
 * Returns the deletions without which a file cannot be written: one of them has the other's name as a folder, or a name
 * differs only in letter case, which a Mac ignores.
 */
export function blockingDeletions(plan: Pick<SyncPlan, 'write' | 'delete'>): Set<string> {
  const written = new Set(plan.write);
  const places = new Map(plan.write.flatMap(withFolders).map((path) => [foldName(path), path]));
  const isBlocking = (deleted: string) =>
    withFolders(deleted).some((path) => {
      const place = places.get(foldName(path));
      return place !== undefined && (place !== path || path === deleted || written.has(path));
    });
  return new Set(plan.delete.filter(isBlocking));
}

/** Returns a path and the folders above it. */
function withFolders(path: string): string[] {
  const paths: string[] = [];
  for (let at = path; at !== '.'; at = dirname(at)) paths.push(at);
  return paths;
}

/** Fetches files of the device into the mirror. */
export async function fetchFiles(transfer: Transfer, paths: readonly string[]): Promise<void> {
  const { node, folder, mirror, device, local } = transfer;
  const slices = new Slices();
  const replaceable: string[] = [];
  for (const path of new Set(paths)) {
    if (await hasHash(mirror, path, local.get(path)?.[2] ?? null)) replaceable.push(path);
    await slices.pause();
  }
  for (const chunk of chunks(replaceable, (path) => device.get(path)?.[0] ?? 0)) {
    const archive = await node.mirrorPack(folder, chunk);
    await unpackStaged(transfer.staging, 'x-', archive, async (staged) => {
      await grantTree(staged);
      await giveToAgents(staged, chunk);
      for (const path of chunk) {
        await place(transfer, staged, path);
        await slices.pause();
      }
    });
  }
}

/**
 * Removes files from the mirror that the device no longer has or lists, with the folders that this leaves empty. A file
 * that an agent has changed stays.
 */
export async function removeFiles(transfer: Transfer, paths: readonly string[]): Promise<void> {
  const { mirror, baseline, local, rejected, result } = transfer;
  const slices = new Slices();
  for (const path of paths) {
    await slices.pause();
    const hash = local.get(path)?.[2] ?? hashOfVersion(baseline.get(path) ?? '');
    if (hash === '' || !(await hasHash(mirror, path, hash))) continue;
    const names = path.split('/');
    if (!unlinkSafely(mirror, names)) {
      rejected.add(path);
      continue;
    }
    agreeOn(transfer, path, null);
    result.deleted++;
    while (names.pop() !== undefined && names.length > 0 && rmdirSafely(mirror, names));
  }
}

/**
 * Makes the containers' user the owner of root's files, because only the owner can change whether a file is executable.
 * Does nothing unless the daemon runs as root. A file that its owner cannot write stays root's: agents may write it
 * through its access control list, which does not apply to the owner.
 */
export async function giveToAgents(folder: string, paths: Iterable<string>): Promise<void> {
  if (process.getuid?.() !== 0 || !needsContainerAccess()) return;
  const slices = new Slices();
  for (const path of paths) {
    tryTo(() => giveFile(folder, path));
    await slices.pause();
  }
}

/** Returns those of the files whose content no branch, tag or stash of the mirror's repository has. */
export async function filesNotInGit(mirror: string, paths: readonly string[]): Promise<readonly string[]> {
  // Single objects also remain of what agents have written.
  const known = new Set(await filesInHistory(mirror, paths, ['--exclude=refs/norv/*', '--all']));
  return paths.filter((path) => !known.has(path));
}

/**
 * Returns those of the files whose content the history of these commits contains, as `git rev-list` names them. Reads the
 * whole history.
 */
export async function filesInHistory(
  mirror: string,
  paths: readonly string[],
  commits: readonly string[],
): Promise<string[]> {
  const gitDir = join(mirror, '.git');
  if (paths.length === 0 || !statusOf(gitDir)) return [];
  const ids = await blobIds(mirror, paths);
  const wanted = new Set(ids.values());
  // A partial clone lacks the contents of earlier files.
  const args = ['rev-list', '--objects', '--no-object-names', '--missing=allow-any', ...commits];
  // Git fails if the mirror lacks a commit.
  const listed = await git({ folder: mirror, gitDir }, { args, bulk: true }).catch(() => '');
  const found = new Set<string>();
  const slices = new Slices();
  for (let start = 0; start < listed.length; start += SHA1_LENGTH + 1) {
    const id = listed.slice(start, start + SHA1_LENGTH);
    if (wanted.has(id)) found.add(id);
    await slices.pause();
  }
  return paths.filter((path) => found.has(ids.get(path) ?? ''));
}

/** Returns the ids under which git stores the contents of these files. Leaves out files that can't be read. */
export async function blobIds(mirror: string, paths: readonly string[]): Promise<Map<string, string>> {
  const ids = new Map<string, string>();
  for (const path of paths) {
    const content = await readMirrorFile(mirror, path);
    if (!content) continue;
    ids.set(path, createHash('sha1').update(`blob ${content.length}\0`).update(content).digest('hex'));
  }
  return ids;
}

/** Whether the file no longer exists. A file behind an unreadable folder or a link counts as existing. */
export function isGone(folder: string, path: string): boolean {
  try {
    const at = join(folder, path);
    return !symlinkOnPath(at, folder) && (statusOf(at)?.isDirectory() ?? true);
  } catch {
    return false;
  }
}

/** Unpacks an archive into a new staging folder, which is removed afterwards. Does nothing for an empty archive. */
export async function unpackStaged(
  staging: string,
  prefix: string,
  archive: Buffer,
  work: (folder: string) => Promise<void>,
): Promise<void> {
  if (archive.length === 0) return;
  await mkdir(staging, { recursive: true, mode: 0o700 });
  const folder = await mkdtemp(join(staging, prefix));
  try {
    await unpack(folder, archive);
    await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Whether the path in an unpacked archive is a regular file, and not a link to another file of this machine. */
export function isPlainFile(folder: string, path: string): boolean {
  if (symlinkOnPath(join(folder, path), folder)) return false;
  const status = statusOf(join(folder, path));
  return status?.isFile() === true && status.nlink === 1n;
}

/**
 * Notes the version that both sides have now, or null after a deletion. If this sync fails later, the next one would
 * otherwise take the change for an agent's, and delete what the person has moved back meanwhile.
 */
function agreeOn({ baseline, transferred }: Transfer, path: string, version: string | null): void {
  transferred.set(path, version);
  if (version === null) baseline.delete(path);
  else baseline.set(path, version);
}

async function send(
  transfer: Transfer,
  changes: readonly Change[],
): Promise<{ written: Set<string>; conflicts: string[] }> {
  const { node, folder, local, rejected, result } = transfer;
  const all = { written: new Set<string>(), conflicts: [] as string[] };
  const sizeOf = ({ path, kind }: Change) =>
    ENTRY_BYTES + (kind === 'delete' ? 0 : Math.ceil((local.get(path)?.[0] ?? 0) / 3) * 4);
  for (const chunk of chunks(changes, sizeOf)) {
    const entries: WriteEntry[] = [];
    /** The sent changes by the path in the request, which may differ from the original path. */
    const sent = new Map<string, { path: string; version: string | null; isRenamed?: boolean }>();
    for (const change of chunk) {
      const made = await entryOf(transfer, change);
      if (!made) continue;
      entries.push(made.entry);
      sent.set(made.entry.path, { ...change, version: made.version });
    }
    if (entries.length === 0) continue;
    const answer = await node.mirrorWrite(folder, entries);
    for (const requested of [...answer.written, ...answer.deleted]) {
      const change = sent.get(requested);
      if (!change) continue;
      all.written.add(change.path);
      if (change.path === requested) {
        agreeOn(transfer, change.path, change.version);
      }
      // A renamed file counts once, under its new name.
      if (requested.endsWith(CONFLICT_SUFFIX) || change.isRenamed) continue;
      result.pushed++;
      if (change.version === null) result.removed.push(change.path);
    }
    all.conflicts.push(...answer.conflicts.filter((path) => sent.get(path)?.path === path));
    const unkept = answer.unkept?.filter((path) => answer.conflicts.includes(path)) ?? [];
    if (unkept.length > 0) result.unkept = [...(result.unkept ?? []), ...unkept];
    for (const path of answer.open) if (sent.has(path)) transfer.open.add(path);
    for (const requested of answer.skipped) {
      const change = sent.get(requested);
      if (change) rejected.add(change.path);
    }
    if (answer.kept) {
      const { folder, paths } = answer.kept;
      result.kept = { folder, paths: [...(result.kept?.paths ?? []), ...paths] };
    }
  }
  return all;
}

/**
 * Creates the entry of a request for one change. Null when the file no longer exists in the mirror, or cannot be read.
 */
async function entryOf(
  { mirror, baseline, device, local, contents, rejected }: Transfer,
  { path, kind }: Change,
): Promise<{ entry: WriteEntry; version: string | null } | null> {
  const agreed = baseline.get(path);
  const expect = agreed === undefined ? null : hashOfVersion(agreed);
  if (kind === 'delete') {
    const moved = expect !== null && contents.has(expect);
    return { entry: { path, expect, moved, keepsFolder: folderLeft(mirror, path) }, version: null };
  }
  const content = await readMirrorFile(mirror, path);
  if (!content) {
    if (!isGone(mirror, path)) rejected.add(path);
    return null;
  }
  const [, mtimeMs, , x = false] = local.get(path) ?? [];
  const b64 = content.toString('base64');
  const entry =
    kind === 'copy'
      ? { path: path + CONFLICT_SUFFIX, b64, x }
      : { path, b64, x: isExecutableAfter(x, device.get(path), agreed), mtimeMs, expect };
  return { entry, version: versionOf(sha256Hex(content), x) };
}

/** Returns the deepest folder above a deleted file or folder that still exists, relative to the mirror. */
export function folderLeft(mirror: string, path: string): string | undefined {
  let folder = dirname(path);
  while (folder !== '.' && !statusOf(join(mirror, folder))?.isDirectory()) folder = dirname(folder);
  return folder === '.' ? undefined : folder;
}

function giveFile(folder: string, path: string): void {
  // Only open files of root. After the first start there are few, and opening takes ten times as long as this.
  if (statusOf(join(folder, path))?.uid !== 0n) return;
  const file = openMirrorFile(folder, path);
  if (file === null) return;
  try {
    const { uid, nlink, mode } = fstatSync(file);
    if (uid === 0 && nlink === 1 && (mode & 0o600) === 0o600) fchownSync(file, CONTAINER_UID, -1);
  } finally {
    closeSync(file);
  }
}

async function readMirrorFile(mirror: string, path: string): Promise<Buffer | null> {
  const handle = openMirrorFile(mirror, path);
  if (handle === null) return null;
  try {
    const blocks: Buffer[] = [];
    for (let size = 0; size <= TRANSFER_MAX_BYTES; ) {
      const block = Buffer.allocUnsafe(READ_BYTES);
      const { bytesRead } = await readAsync(handle, block, 0, block.length, null);
      if (bytesRead === 0) return Buffer.concat(blocks);
      // Copy a partly filled block, so that a small file does not keep a whole block in memory.
      blocks.push(bytesRead < block.length ? Buffer.from(block.subarray(0, bytesRead)) : block);
      size += bytesRead;
    }
    return null;
  } catch {
    return null;
  } finally {
    closeSync(handle);
  }
}

/** Moves a fetched file into the mirror, unless an agent has changed the file there. */
async function place(transfer: Transfer, staged: string, path: string): Promise<void> {
  const { mirror, baseline, local, rejected, result } = transfer;
  const file = join(staged, path);
  // The device omits files that no longer exist.
  const status = isPlainFile(staged, path) && statusOf(file);
  const hash = status && (await fileHash(staged, path));
  if (!hash) return;
  const isSentExecutable = isExecutable(status);
  const x = isExecutableAfter(isSentExecutable, local.get(path), baseline.get(path));
  const mode = Number(status.mode) & 0o777;
  if (x !== isSentExecutable) chmodSync(file, x ? mode | 0o111 : mode & ~0o111);
  if (!(await hasHash(mirror, path, local.get(path)?.[2] ?? null))) return;
  if (moveIntoSafely(file, mirror, path.split('/'))) {
    agreeOn(transfer, path, versionOf(hash, isSentExecutable));
    result.pulled++;
  } else {
    rejected.add(path);
  }
}
