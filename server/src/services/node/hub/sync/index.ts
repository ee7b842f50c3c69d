/**
 * Syncs the folders of a run between the hub and a node: before and after the run, and whenever a tool of the daemon
 * needs the run's files or writes some for it.
 *
 * Every sync first transfers the node's changes since the last sync to the hub (`receive.ts`). If both sides changed
 * a file, the hub's version is kept, and the node's version gets another name beside it. Before a run, the node's
 * folder is then brought to the hub's state (`send.ts`). A file of the node is overwritten or deleted only if the hub
 * has its content or knew it before.
 *
 * If the node's folder is not the folder of the last sync, or was never synced, no file is deleted of which the other
 * side may have the only copy (`meetFolder`).
 *
 * In some cases only the hub's files count (`hub-only.ts`): for git folders, because an agent on the node could change
 * their configuration, for the configuration of runs, and for the briefings and memories of projects. A git folder with
 * commits that only the node has stays there (`node-repositories.ts`).
 */

import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { textsOf } from '@norv/shared/json';
import { KeyedQueue } from '#base/async/keyed-queue.ts';
import { Slices } from '#base/async/slices.ts';
import {
  listFolder,
  type Manifest,
  type Meeting,
  meetFolder,
  readIdentity,
  readManifest,
  SYNC_DIR,
} from '../../folders/index.ts';
import type { RequestType } from '../../messages.ts';
import { nodeRepositories } from './node-repositories.ts';
import { readArchive } from './read-archive.ts';
import { receiveChanges } from './receive.ts';
import { send } from './send.ts';
import { adoptState, type NodeState, readState, stateFile, writeState } from './state.ts';

/** Limits the size of a message. */
const DELETED_AT_ONCE = 5_000;

/** The parts of a node connection that a sync needs. */
export interface SyncLink {
  readonly deviceId: string;
  readonly dataDir: string;
  readonly hello: { platform: string };
  /** Whether a run works on the node. */
  readonly isWorking: boolean;
  /** Whether earlier runs may have changed something in the folder that has not come back yet. */
  hasLeftFiles(folder: string): boolean;
  /** Whether only people may change the file with this absolute path. */
  isProtected(path: string): boolean;
  request(
    message: { t: RequestType; [field: string]: unknown },
    options?: { bytes?: Uint8Array },
  ): Promise<{ fields: Record<string, unknown>; bytes?: Buffer }>;
}

/** A file of the node that lies on the hub under another name, because the hub has a newer version. */
export interface Copy {
  name: string;
  copy: string;
}

export interface SyncOptions {
  /** Adds a line to the run's error output. */
  notice(line: string): void;
  /** Called with the files that both sides have changed. The node's versions got other names. */
  onConflict?(copies: readonly Copy[]): void;
  /** Called with the changed files of one side that are too large to travel. */
  onTooLarge?(names: readonly string[], side: 'hub' | 'node'): void;
  /** Called before files are sent to the node, with their total size. */
  onSending?(bytes: number): void;
  /** Aborting it stops the sync before the next transfer. */
  signal?: AbortSignal;
}

/** A folder on both sides, with the files that each has. */
export interface BothSides {
  readonly link: SyncLink;
  readonly folder: string;
  readonly stagingRoot: string;
  readonly hub: Manifest;
  readonly node: Manifest;
}

/** The state of one sync. `hub`, `node` and `identity` are updated after each transfer. */
export interface FolderSync extends BothSides, SyncOptions {
  readonly meeting: Meeting;
  /** The identity of the node's folder. */
  identity: string | null;
  /** The node's files after the last sync. Empty in the first sync. */
  readonly before: Manifest;
  /** False if the node did not send a list of its files. */
  readonly isNodeKnown: boolean;
  /** Changed files of the node that were not transferred to the hub yet. They must not be overwritten on the node. */
  readonly untransferred: Set<string>;
  /** Whether the file is in a folder that one of the sides could not read. */
  isHidden(name: string): boolean;
  /** See `nodeRepositories`. */
  repositoryWith(name: string): string | null;
}

/**
 * The syncs by state file, so one queue for each device and folder. Not a part of the connection, because a node may
 * reconnect during a sync.
 */
const queues = new KeyedQueue();

/** Syncs a folder before a run. Rejects if the run must not start. */
export function syncToNode(link: SyncLink, folder: string, options: SyncOptions): Promise<void> {
  return queued(link, folder, (file) => sync(link, folder, file, 'before', options));
}

/** Syncs a folder after a run. Rejects if the node's changes could not be transferred; the next sync tries again. */
export function syncFromNode(link: SyncLink, folder: string, options: SyncOptions): Promise<void> {
  return queued(link, folder, (file) => sync(link, folder, file, 'after', options));
}

/**
 * Exchanges the changes of both sides while a run works in the folder. Does not change or delete what the run has
 * touched.
 */
export function syncDuringRun(link: SyncLink, folder: string, options: SyncOptions): Promise<void> {
  return queued(link, folder, (file) => sync(link, folder, file, 'during', options));
}

/** Deletes the files that the hub and the node have both, and forgets the folder. Changed files stay on the node. */
export function removeFromNode(link: SyncLink, folder: string): Promise<void> {
  return queued(link, folder, async (file) => {
    const stored = (await readState(file))?.files ?? {};
    const names = Object.keys(stored);
    for (let begin = 0; begin < names.length; begin += DELETED_AT_ONCE) {
      const part = names.slice(begin, begin + DELETED_AT_ONCE);
      const expect: Manifest = Object.create(null);
      for (const name of part) if (stored[name]) expect[name] = stored[name];
      await link.request(
        { t: 'unpack', folder, delete: part, files: [], expect },
        { bytes: new Uint8Array() },
      );
    }
    await rm(file, { force: true });
  });
}

/** Reads a file on the node. Null if it is missing there or is no regular file. */
export async function readOnNode(link: SyncLink, folder: string, name: string): Promise<Buffer | null> {
  const { bytes } = await link.request({ t: 'pack', folder, files: [name] });
  return (await readArchive(bytes, [name], join(link.dataDir, SYNC_DIR))).get(name) ?? null;
}

function queued(link: SyncLink, folder: string, work: (stateFile: string) => Promise<void>): Promise<void> {
  const file = stateFile(link.dataDir, link.deviceId, folder);
  return queues.run(file, () => work(file));
}

async function sync(
  link: SyncLink,
  folder: string,
  file: string,
  time: 'before' | 'during' | 'after',
  options: SyncOptions,
): Promise<void> {
  options.signal?.throwIfAborted();
  const [own, listing, answer] = await Promise.all([
    readState(file),
    listFolder(folder),
    link.request({ t: 'manifest', folder }),
  ]);
  // Each of the following steps takes about 10 ms for 20,000 files, so let other work run in between.
  await setImmediate();
  const nodeFiles = readManifest(answer.fields.manifest);
  await setImmediate();
  const identity = readIdentity(answer.fields.identity);
  const stored = own ?? (await adoptState(file, identity));
  const isLost = nodeFiles === null || (isEmpty(nodeFiles) && stored !== null && !isEmpty(stored.files));
  if (isLost && time !== 'before') throw new Error('Der Ordner ist dort leer oder nicht lesbar.');
  const met = isLost || stored === null ? 'other' : meetFolder(stored, { deviceId: link.deviceId, identity });

  const sides: BothSides = {
    ...{ link, folder, stagingRoot: join(link.dataDir, SYNC_DIR) },
    ...{ hub: listing.files, node: nodeFiles ?? Object.create(null) },
  };
  // Files that are missing before a run were deleted by an agent, or by a person who wanted to clean up.
  const mayBeCleaned = time === 'before' && !link.isWorking && !link.hasLeftFiles(folder);
  const current: FolderSync = {
    ...options,
    ...sides,
    meeting: met === 'same' && mayBeCleaned ? 'maybe-cleaned' : met,
    identity,
    before: stored?.files ?? Object.create(null),
    isNodeKnown: nodeFiles !== null,
    untransferred: new Set(),
    isHidden: below([...listing.unreadable, ...textsOf(answer.fields.unreadable)]),
    repositoryWith: await nodeRepositories(sides, time !== 'after' && link.isWorking),
  };
  try {
    await receiveChanges(current);
    await setImmediate();
    if (time !== 'after') await send(current, time);
  } finally {
    const files = await nextFiles(current);
    const next: NodeState = { files, deviceId: link.deviceId, identity: current.identity };
    await writeState(file, next, stored);
  }
}

/**
 * Returns the node's files whose content the hub has. All others keep their older entry, so that the next sync detects
 * them as changed.
 */
async function nextFiles({
  meeting,
  before,
  node,
  untransferred,
  isHidden,
  repositoryWith,
}: FolderSync): Promise<Manifest> {
  const next: Manifest = Object.create(null);
  const slices = new Slices();
  const add = async (name: string) => {
    await slices.pause();
    if (repositoryWith(name) !== null) return;
    const isOpen = untransferred.has(name) || isHidden(name);
    // With an entry of the last sync, a file of another folder would count as changed, and replace the hub's file.
    const entry = !isOpen ? node[name] : meeting === 'other' ? undefined : before[name];
    if (entry) next[name] = entry;
  };
  for (const name of Object.keys(node)) await add(name);
  for (const name of Object.keys(before)) if (!node[name]) await add(name);
  return next;
}

function isEmpty(files: Manifest): boolean {
  for (const _ in files) return false;
  return true;
}

function below(folders: readonly string[]): (name: string) => boolean {
  if (folders.length === 0) return () => false;
  const hidden = new Set(folders);
  return (name) => {
    for (let end = name.lastIndexOf('/'); end > 0; end = name.lastIndexOf('/', end - 1)) {
      if (hidden.has(name.slice(0, end))) return true;
    }
    return hidden.has('');
  };
}
