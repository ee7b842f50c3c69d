/**
 * One sync with a connected device: fast-forward, repository, comparison, the agents' changes out, the device's in, and
 * a new baseline. Files that were transferred before a failure are recognised by the next sync.
 */

import { join } from 'node:path';
import type { SyncResult } from '@norv/shared/records/project';
import { Slices } from '#base/async/slices.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import {
  describeMirrorFiles,
  ListingTimeout,
  mirrorSkipped,
  safeRel,
} from '#services/node/project-folders/mirror-files.ts';
import type { FolderRequests, GitState, MirrorEntry } from '#services/node/project-folders/types.ts';
import { agreedFiles, decide, type FileList, nextBaseline, pendingCount, type SyncMode } from './decide.ts';
import { pullRepository, removeBlockedRules, rulesRepository } from './repository.ts';
import { tooManyDeletes } from './sentences.ts';
import type { MirrorState } from './state.ts';
import { fetchFiles, isGone, removeFiles, type Transfer, writeBack } from './transfer.ts';

/** The most deletions that need no confirmation. */
const DELETE_LIMIT = 50;
const LISTED_PATHS_MAX = 50;

export class TooManyDeletes extends Error {
  constructor(count: number) {
    super(tooManyDeletes(count));
  }
}

export interface SyncJob {
  node: FolderRequests;
  /** The project's folder on the device. */
  folder: string;
  /** The project's data home, which holds the mirror. */
  home: string;
  mirror: string;
  staging: string;
  mode: SyncMode;
  /** Whether to fast-forward the device's working copy to its upstream first. */
  forward: boolean;
  /** Whether the person has confirmed many deletions. */
  allowDeletes: boolean;
}

/** Returns the state after the sync, and counts what it does in `result`. */
export async function syncWithDevice(
  job: SyncJob,
  state: MirrorState,
  result: SyncResult,
): Promise<MirrorState> {
  const { node, folder, mirror, mode } = job;
  const rejected = new Set<string>();
  // Each comparison of a large folder takes some milliseconds.
  const slices = new Slices();
  if (mode === 'full') {
    if (job.forward) result.forwarded = await fastForward(job, state);
    if (!(await pullRepository(job))) rejected.add('.git');
  }

  const { files, git } = await readDevice(job);
  const local = await listMirror(job, git, state.base);
  await slices.pause();
  const plan = decide(state.base, files, local, mode);
  await slices.pause();
  plan.delete = await withPauses(plan.delete, (path) => isGone(mirror, path));
  // A link or an ignored file occupies this path in the mirror, so the device's version cannot be stored.
  const blocked = await withPauses(plan.conflicts, (path) => !local.has(path) && !isGone(mirror, path));
  for (const path of [...plan.rejected, ...blocked]) rejected.add(path);
  plan.conflicts = plan.conflicts.filter((path) => !rejected.has(path));
  if (!job.allowDeletes) {
    const count = plan.delete.length + plan.remove.length;
    // If no known file is left in the mirror, it was probably lost. That is more likely than an agent deleting every
    // file on purpose.
    const isEmptied = plan.delete.length > 0 && !some(local.keys(), (path) => state.base.has(path));
    if (count > DELETE_LIMIT || isEmptied) throw new TooManyDeletes(count);
  }

  const transferred = agreedFiles(files, local);
  await slices.pause();
  const transfer: Transfer = {
    node,
    folder,
    mirror,
    staging: job.staging,
    baseline: state.base,
    device: files,
    local,
    transferred,
    conflicts: new Set(),
    rejected,
    result,
  };
  const settled = await writeBack(transfer, plan);
  // Removed first: a folder on the device may have become a file, or the other way round.
  await removeFiles(transfer, [...plan.remove, ...settled.filter((path) => !files.has(path))]);
  await fetchFiles(transfer, [...plan.fetch, ...settled.filter((path) => files.has(path))]);

  const after = await readDevice(job);
  const listed = await listMirror(job, after.git, state.base);
  await slices.pause();
  const base = nextBaseline(state.base, after.files, listed, transferred);
  await slices.pause();
  result.conflicts = [...transfer.conflicts];
  return {
    ...state,
    syncedAt: new Date().toISOString(),
    base,
    deviceFolder: after.identity ?? null,
    git: after.git,
    error: null,
    errorCode: null,
    rejected: [...rejected].slice(0, LISTED_PATHS_MAX),
    rejectedCount: rejected.size,
    conflicts: [...new Set([...state.conflicts, ...result.conflicts])].slice(-LISTED_PATHS_MAX),
    pending: pendingCount(listed, base),
  };
}

/**
 * Lists the mirror's files with the same ignore rules as the device. They depend on whether the folder has a
 * repository. An agent can block git with a pipe in place of a `.gitignore`. It is then removed, also from the baseline:
 * otherwise the device's `.gitignore` would look deleted by the agent.
 */
export async function listMirror(
  { mirror, home }: Pick<SyncJob, 'mirror' | 'home'>,
  git: GitState | null,
  baseline: Map<string, string>,
): Promise<FileList> {
  const hasOwnRepository = git !== null && statusOf(join(mirror, '.git')) !== undefined;
  const gitDir = git === null || hasOwnRepository ? undefined : rulesRepository(home);
  const list = () => describeMirrorFiles(mirror, { useGit: git !== null, gitDir });
  try {
    return await list();
  } catch (error) {
    const removed = error instanceof ListingTimeout ? await removeBlockedRules(mirror) : [];
    if (removed.length === 0) throw error;
    for (const path of removed) baseline.delete(path);
    return await list();
  }
}

/** Returns the device's files that may be mirrored. The daemon checks the device's list itself. */
async function readDevice({
  node,
  folder,
}: SyncJob): Promise<{ files: FileList; git: GitState | null; identity?: string }> {
  const { files, git, identity } = await node.mirrorManifest(folder);
  const allowed = new Map<string, MirrorEntry>();
  const slices = new Slices();
  for (const path in files) {
    const entry = files[path];
    if (entry && safeRel(path) && !mirrorSkipped(path)) allowed.set(path, entry);
    await slices.pause();
  }
  return { files: allowed, git, identity };
}

/**
 * Fast-forwards the device's working copy. Returns by how many commits. Does nothing while changes in the mirror wait
 * to be written back.
 */
async function fastForward(job: SyncJob, state: MirrorState): Promise<number> {
  try {
    if (pendingCount(await listMirror(job, state.git, state.base), state.base) > 0) return 0;
    const { forwarded } = await job.node.gitFastForward(job.folder);
    return Math.max(0, forwarded);
  } catch {
    // A failed fast-forward does not stop the sync, which reports a broken connection itself.
    return 0;
  }
}

function some<T>(items: Iterable<T>, test: (item: T) => boolean): boolean {
  for (const item of items) if (test(item)) return true;
  return false;
}

async function withPauses<T>(items: readonly T[], test: (item: T) => boolean): Promise<T[]> {
  const slices = new Slices();
  const passed: T[] = [];
  for (const item of items) {
    if (test(item)) passed.push(item);
    await slices.pause();
  }
  return passed;
}
