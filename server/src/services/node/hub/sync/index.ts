/**
 * Syncs the folders of a run between the hub and a node, before and after the run.
 *
 * Every sync first takes over what the node changed since the last one (`take-over.ts`). Where both sides changed a
 * file, the hub's version stays and the node's lies beside it. The sync before a run then brings the node to the hub's
 * state (`send.ts`). A node's file is only overwritten or deleted once the hub has its content or knew it before.
 *
 * Two exceptions follow the hub alone: git folders, since an agent on the node could plant a configuration there, and
 * the first sync of a folder.
 */

import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { Slices } from '#base/slices.ts';
import { listFolder, type Manifest, readManifest, SYNC_DIR } from '../../folders/index.ts';
import type { RequestType } from '../../messages.ts';
import { texts } from '../../messages.ts';
import { send } from './send.ts';
import { readState, stateFile, writeState } from './state.ts';
import { takeOver } from './take-over.ts';

/** The part of a node connection that a sync needs. */
export interface SyncLink {
  readonly deviceId: string;
  readonly dataDir: string;
  readonly hello: { platform: string };
  request(
    message: { t: RequestType; [field: string]: unknown },
    options?: { bytes?: Uint8Array },
  ): Promise<{ fields: Record<string, unknown>; bytes?: Buffer }>;
}

export interface SyncOptions {
  /** Takes a line for the run's error output. */
  notice(line: string): void;
  /** Stops the sync between two transfers. */
  signal?: AbortSignal;
}

/** One sync under way. `hub` and `node` follow what has arrived. */
export interface FolderSync extends SyncOptions {
  readonly link: SyncLink;
  readonly folder: string;
  readonly stagingRoot: string;
  /** The node's files after the last sync; null in a first one. */
  readonly before: Manifest | null;
  readonly hub: Manifest;
  readonly node: Manifest;
  /** False if the node did not tell which files it has. */
  readonly isNodeKnown: boolean;
  /** Changes of the node that the hub does not have yet. They stay as they are on the node. */
  readonly held: Set<string>;
  /** Whether the file lies below a folder that one side could not read. */
  isHidden(name: string): boolean;
}

/** The last sync of each device and folder. Outlives connections, because a new one may come during a sync. */
const queues = new Map<string, Promise<void>>();

/** Rejects if the run must not start. */
export function syncToNode(link: SyncLink, folder: string, options: SyncOptions): Promise<void> {
  return queued(link, folder, (file) => sync(link, folder, file, 'before', options));
}

/** Rejects if the node's changes could not be taken over. The next sync tries again. */
export function syncFromNode(link: SyncLink, folder: string, options: SyncOptions): Promise<void> {
  return queued(link, folder, (file) => sync(link, folder, file, 'after', options));
}

function queued(link: SyncLink, folder: string, work: (stateFile: string) => Promise<void>): Promise<void> {
  const file = stateFile(link.dataDir, link.deviceId, folder);
  const done = (queues.get(file) ?? Promise.resolve()).then(() => work(file));
  const settled = done.catch(() => {});
  queues.set(file, settled);
  void settled.then(() => {
    if (queues.get(file) === settled) queues.delete(file);
  });
  return done;
}

async function sync(
  link: SyncLink,
  folder: string,
  file: string,
  time: 'before' | 'after',
  options: SyncOptions,
): Promise<void> {
  options.signal?.throwIfAborted();
  const [stored, listing, answer] = await Promise.all([
    readState(file),
    listFolder(folder),
    link.request({ t: 'manifest', folder }),
  ]);
  // Each step below takes some 10 ms for 20,000 files, so other work gets its turn in between.
  await setImmediate();
  const nodeFiles = readManifest(answer.fields.manifest);
  await setImmediate();
  const isLost = nodeFiles === null || (isEmpty(nodeFiles) && stored !== null && !isEmpty(stored));
  if (isLost && time === 'after') throw new Error('Der Ordner ist dort leer oder nicht lesbar.');

  const current: FolderSync = {
    ...options,
    link,
    folder,
    stagingRoot: join(link.dataDir, SYNC_DIR),
    // After a run, a missing state only means that nothing is known to be unchanged.
    before: isLost ? null : (stored ?? (time === 'after' ? Object.create(null) : null)),
    hub: listing.files,
    node: nodeFiles ?? Object.create(null),
    isNodeKnown: nodeFiles !== null,
    held: new Set(),
    isHidden: below([...listing.unreadable, ...texts(answer.fields.unreadable)]),
  };
  try {
    if (current.before) await takeOver(current, current.before);
    await setImmediate();
    if (time === 'before') await send(current);
  } finally {
    await writeState(file, await nextState(current), stored);
  }
}

/** The node's files whose content the hub has. For all others, the older entry tells the next sync that they changed. */
async function nextState({ before, node, held, isHidden }: FolderSync): Promise<Manifest> {
  const next: Manifest = Object.create(null);
  const slices = new Slices();
  const add = async (name: string) => {
    await slices.pause();
    const entry = held.has(name) || isHidden(name) ? before?.[name] : node[name];
    if (entry) next[name] = entry;
  };
  for (const name of Object.keys(node)) await add(name);
  for (const name of Object.keys(before ?? {})) if (!node[name]) await add(name);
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
