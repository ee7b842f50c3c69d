/**
 * One sync with a connected device: fast-forward, repository, comparison, the agents' changes out, the device's in, and
 * a new baseline. Files that were transferred before a failure are recognised by the next sync.
 */

import { join } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import type { SyncResult } from '@norv/shared/records/project';
import { Slices } from '#base/async/slices.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { meetFolder } from '#services/node/folders/index.ts';
import {
  CONFLICT_SUFFIX,
  describeMirrorFiles,
  GitUnusable,
  ListingTimeout,
  type MirrorListOptions,
  mirrorSkipped,
  safeRel,
} from '#services/node/project-folders/mirror-files.ts';
import type { DeviceManifest, FolderRequests, MirrorEntry } from '#services/node/project-folders/types.ts';
import { currentBranch } from './agent-refs.ts';
import { baselineFor, onBothSides } from './baseline.ts';
import {
  agreedFiles,
  type Baseline,
  changedPaths,
  decide,
  type FileList,
  hashOfVersion,
  movedFiles,
  nextBaseline,
  type SyncMode,
  type SyncPlan,
} from './decide.ts';
import { syncFolders } from './empty-folders.ts';
import { pullRepository, removeBlockedRules, rulesRepository } from './repository.ts';
import type { MirrorState } from './state.ts';
import { stayingEntries } from './stays.ts';
import {
  blockingDeletions,
  fetchFiles,
  filesNotInGit,
  isGone,
  removeFiles,
  type Transfer,
  writeBack,
} from './transfer.ts';
import { commitWaiting } from './waiting-commit.ts';

/** The most deletions that need no confirmation. */
const DELETE_LIMIT = 50;
const LISTED_PATHS_MAX = 50;
const AGENTS_FILES_TOO_LARGE =
  'Mit den Dateien, die Agenten angelegt haben, ist der Ordner zu groß für den Spiegel (über 2 GB oder 100.000 Dateien). Lass einen Agenten löschen, was du davon nicht brauchst.';
/** Stands for the branch where there is none. Its commit changes with each of the person's own commits. */
const NO_BRANCH = 'einem Commit ohne Branch';

/** Thrown if a person has to confirm the deletions. The device's person may also undo them. */
export class TooManyDeletes extends Error {
  /** The files that are missing in the mirror, and would be deleted on the device. */
  readonly onDevice: readonly string[];
  /** The files that are missing on the device, and would be deleted in the mirror. */
  readonly inMirror: readonly string[];

  constructor(onDevice: readonly string[], inMirror: readonly string[]) {
    super(`${onDevice.length + inMirror.length} files would be deleted`);
    this.onDevice = onDevice;
    this.inMirror = inMirror;
  }
}

export interface SyncJob {
  node: FolderRequests;
  deviceId: string;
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
  /** Whether a file that is missing on one side comes back from the other one. */
  undoDeletes: boolean;
}

interface DeviceAnswer extends Pick<DeviceManifest, 'emptyFolders' | 'git' | 'listsAll'> {
  files: FileList;
  /** The ignored files and folders, which count as missing. */
  hidden: ReadonlySet<string>;
}

/** Returns the state after the sync, and counts what it does in `result`. */
export async function syncWithDevice(
  job: SyncJob,
  state: MirrorState,
  result: SyncResult,
): Promise<MirrorState> {
  const { node, folder, mirror } = job;
  const rejected = new Set<string>();
  // Each comparison of a large folder takes some milliseconds.
  const slices = new Slices();
  // The agent's branch, of which the update of the mirror's repository leaves only the files.
  const agentsBranch = currentBranch(mirror);
  if (job.mode === 'full') {
    if (job.forward) result.forwarded = await fastForward(job, state);
    const { isComplete, setAside } = await pullRepository(job);
    result.setAside.push(...setAside);
    if (!isComplete) rejected.add('.git');
  }

  const manifest = await askDevice(job);
  const now = { deviceId: job.deviceId, identity: manifest.identity ?? null };
  const last = { deviceId: state.deviceId, identity: state.deviceFolder };
  const meeting = meetFolder(last, now);
  const isNewFolder = meeting === 'other';
  if (isNewFolder) result.isOtherFolder = true;
  // The mirror's repository decides what a new folder's files mean, and it is updated only after the task.
  if (job.mode === 'pull' && manifest.git && isNewFolder) {
    return withPending(job, { ...state, isBehind: true, held: 'task', error: null, errorCode: null });
  }
  const counting = await baselineFor(state, mirror, now, manifest);
  const device = await readDevice(manifest, state.listsAll, counting);
  const { files, git } = device;
  // Aborting a rebase would undo whatever is written into the folder meanwhile.
  const mode = git?.busy ? 'pull' : job.mode;
  const local = await listMirror(job, device, counting);
  await slices.pause();
  // A moved file was not deleted, and people would have it twice. Of another folder, nobody knows what was moved there.
  const moved = job.undoDeletes && meeting === 'same' ? movedFiles(counting, files, local) : [];
  const baseline = job.undoDeletes
    ? new Map([...(await onBothSides(counting, mirror, manifest)), ...moved])
    : counting;
  await slices.pause();
  const plan = decide(baseline, files, local, mode);
  await slices.pause();
  plan.delete = await withPauses(plan.delete, (path) => isGone(mirror, path));
  // A link or an ignored file occupies this path in the mirror, so the device's version cannot be stored.
  const blocked = await withPauses(plan.conflicts, (path) => !local.has(path) && !isGone(mirror, path));
  for (const path of [...plan.rejected, ...plan.outgrown, ...blocked]) rejected.add(path);
  plan.conflicts = plan.conflicts.filter((path) => !rejected.has(path));
  const sends = plan.write.length + plan.delete.length > 0;
  // Files that this sync replaces or removes in the mirror, so their contents are not preserved there.
  const leaving = new Set([...plan.fetch, ...plan.remove, ...plan.outgrown]);
  const contents = new Set(
    sends ? [...local].flatMap(([path, [, , hash]]) => (leaving.has(path) ? [] : hash)) : [],
  );
  const isAsked = state.errorCode === 'too_many_deletes';
  if (!job.allowDeletes)
    await refuseManyDeletes(job, plan, device, { baseline, local, contents, isNewFolder, isAsked });

  const transferred = agreedFiles(files, local);
  await slices.pause();
  const transfer: Transfer = {
    node,
    folder,
    mirror,
    staging: job.staging,
    baseline,
    device: files,
    local,
    contents,
    transferred,
    conflicts: new Set(),
    open: new Set(),
    rejected,
    result,
  };
  const branch = mode === 'full' ? (git?.branch ?? (git?.head ? NO_BRANCH : null)) : state.branch;
  const from = state.branch === branch ? (agentsBranch ?? branch) : state.branch;
  if (from && branch && from !== branch) result.switched = { from, to: branch };
  const settled = await writeBack(transfer, plan);
  if (meeting !== 'same')
    result.returned = plan.write.filter((path) => !files.has(path) && transferred.has(path));
  const foldersAt = mode === 'full' ? new Date().toISOString() : state.foldersAt;
  const fetched = [...plan.fetch, ...settled.filter((path) => files.has(path))];
  const removed = [...plan.remove, ...plan.outgrown, ...settled.filter((path) => !files.has(path))];
  // Agents need the files of a renamed folder until they have arrived under its new name. If the daemon is killed before
  // that, files that were missing here would seem deleted by an agent.
  const first = blockingDeletions({ write: fetched, delete: removed });
  await removeFiles(transfer, [...first]);
  await fetchFiles(transfer, fetched);
  await removeFiles(
    transfer,
    removed.filter((path) => !first.has(path)),
  );

  const after = await readDevice(await askDevice(job), state.listsAll, baseline);
  const emptyFolders: string[] = [];
  const listed = await listMirror(job, after, baseline, { emptyFolders });
  await slices.pause();
  // The device no longer lists some files, because they are ignored now, perhaps by a rule that an agent has just
  // written, or because an earlier release listed them while its git did not start.
  const isUnlisted = (path: string) => !after.files.has(path) && !listed.has(path) && !isGone(mirror, path);
  await removeFiles(transfer, await withPauses([...baseline.keys()], isUnlisted));
  // A missing folder counts as removed only where a missing file counts as deleted (`baselineFor`).
  const isUncertain = job.undoDeletes || (meeting !== 'same' && !job.allowDeletes);
  const lastFolders = isUncertain && state.folders ? { ...state, folders: [] } : state;
  // Git has no empty folders.
  const folders = after.git ? null : await syncFolders(transfer, after, emptyFolders, lastFolders, mode);
  const base = nextBaseline(baseline, after.files, listed, transferred);
  await slices.pause();
  const isBehind = changedPaths(after.files, base).some((path) => !rejected.has(path));
  await slices.pause();
  const pending = changedPaths(listed, base);
  // Chats name only the first paths, and a file that an agent has promised matters more than the device's large ones.
  const refused = new Set([...pending.filter((path) => rejected.has(path)), ...rejected]);
  result.conflicts = [...transfer.conflicts];
  result.movedAway = result.conflicts.filter((path) => !local.has(path));
  return {
    ...state,
    syncedAt: new Date().toISOString(),
    base,
    deviceId: now.deviceId,
    deviceFolder: now.identity,
    listsAll: after.listsAll === true,
    onOtherDisk: manifest.onOtherDisk === true,
    branch,
    waitingCommit: job.mode === 'full' ? null : state.waitingCommit,
    folders,
    foldersAt,
    isBehind,
    git: after.git,
    held: mode === 'full' ? null : git?.busy ? 'git' : 'task',
    open: mode === 'full' ? [...transfer.open].slice(0, LISTED_PATHS_MAX) : state.open,
    stays: (await stayingEntries(mirror)).slice(0, LISTED_PATHS_MAX),
    error: null,
    errorCode: null,
    rejected: [...refused].slice(0, LISTED_PATHS_MAX),
    rejectedCount: refused.size,
    conflicts: openConflicts([...state.conflicts, ...result.conflicts], after.files).slice(-LISTED_PATHS_MAX),
    pending: pending.length,
    waiting: countWaiting(
      pending.filter((path) => !rejected.has(path)),
      listed,
      base,
    ),
  };
}

/**
 * Counts the agents' changes again, and protects them from later agents unless a task works in the mirror. Keeps the last
 * count if the mirror cannot be listed.
 */
export async function withPending(
  places: Pick<SyncJob, 'mirror' | 'home' | 'staging' | 'mode'>,
  state: MirrorState,
): Promise<MirrorState> {
  const files = await listMirror(places, state, state.base, { anySize: true }).catch(() => null);
  if (!files) return state;
  const rejected = new Set(state.rejected);
  const pending = changedPaths(files, state.base);
  const changed = pending.filter((path) => !rejected.has(path));
  const waiting = countWaiting(changed, files, state.base);
  const counted = { ...state, pending: pending.length, waiting };
  if (places.mode !== 'full' || !state.git) return counted;
  const commit = await commitWaiting(places, state.git.head, files, changed).catch(() => null);
  // Before a sync fails, all changes may have arrived.
  const earlier = changed.length > 0 ? state.waitingCommit : null;
  return { ...counted, waitingCommit: commit ?? earlier };
}

/** Counts changed files, with a moved one only once. */
function countWaiting(changed: readonly string[], files: FileList, baseline: Map<string, string>): number {
  // Most syncs leave nothing waiting, and the comparison of a large folder takes some milliseconds.
  if (changed.length === 0) return 0;
  const moved = movedFiles(baseline, files);
  return changed.filter((path) => !moved.has(path)).length;
}

/** Returns the files beside which an agent's version still lies on the device. */
function openConflicts(paths: readonly string[], device: FileList): string[] {
  const copies = [...device.keys()].filter((path) => path.endsWith(CONFLICT_SUFFIX));
  const names = copies.map((path) => path.slice(0, -CONFLICT_SUFFIX.length));
  // Further versions have a number before the suffix.
  const originals = new Set([...names, ...names.map((name) => name.replace(/\.\d+$/, ''))]);
  return [...new Set(paths)].filter((path) => originals.has(path));
}

/**
 * Throws `TooManyDeletes` if a person has to confirm the deletions. A file whose content arrives under another name
 * does not count, nor does one that git has, as after a switch to another branch on the device.
 */
async function refuseManyDeletes(
  { mirror }: SyncJob,
  plan: SyncPlan,
  { files, git, hidden }: DeviceAnswer,
  {
    baseline,
    local,
    contents,
    isNewFolder,
    isAsked,
  }: Pick<Transfer, 'baseline' | 'local' | 'contents'> & { isNewFolder: boolean; isAsked: boolean },
): Promise<void> {
  const deleted = plan.delete.filter((path) => !contents.has(hashOfVersion(baseline.get(path) ?? '')));
  // If no known file is left in the mirror, also under another name, it was probably lost. That is more likely than an
  // agent deleting every file on purpose.
  const hasKnownFile =
    deleted.length < plan.delete.length || some(local.keys(), (path) => baseline.has(path));
  if (plan.delete.length > 0 && !hasKnownFile) {
    throw new TooManyDeletes(plan.delete, plan.remove);
  }
  // A folder without any file was perhaps cleaned up, and the mirror then has the only copies. A new one is perhaps
  // meant to be empty.
  const isOnlyCopy = (files.size === 0 || isNewFolder) && plan.remove.length > 0;
  // A question stays open until it is answered, also if some of the files are back or the folder has new ones.
  const limit = isAsked || isOnlyCopy ? 0 : DELETE_LIMIT;
  if (plan.delete.length + plan.remove.length <= limit) return;

  const onDevice = new Set([...files.values()].map(([, , hash]) => hash));
  let removed: readonly string[] = plan.remove.filter(
    (path) => !hidden.has(path) && !onDevice.has(local.get(path)?.[2] ?? ''),
  );
  if (deleted.length + removed.length > limit && git) removed = await filesNotInGit(mirror, removed);
  if (deleted.length + removed.length > limit) throw new TooManyDeletes(deleted, removed);
}

/**
 * Lists the mirror's files with the same ignore rules as the device. They depend on whether the folder has a
 * repository. An agent can block git with a pipe in place of a `.gitignore`. It is then removed, also from the
 * baseline: otherwise the device's `.gitignore` would look deleted by the agent.
 */
async function listMirror(
  { mirror, home }: Pick<SyncJob, 'mirror' | 'home'>,
  { git, listsAll }: Pick<DeviceAnswer, 'git' | 'listsAll'>,
  baseline: Map<string, string>,
  options: Pick<MirrorListOptions, 'anySize' | 'emptyFolders'> = {},
): Promise<FileList> {
  const hasOwnRepository = git !== null && statusOf(join(mirror, '.git')) !== undefined;
  const list = (gitDir?: string) =>
    describeMirrorFiles(mirror, {
      useGit: git !== null,
      gitDir,
      likeEarlier: !listsAll,
      keepsNames: true,
      ...options,
    });
  const listWithRules = () =>
    list(git === null || hasOwnRepository ? undefined : rulesRepository(home)).catch((error) => {
      // While the mirror's own repository is damaged, the rules in its files are enough to leave out ignored ones.
      if (error instanceof GitUnusable && hasOwnRepository) return list(rulesRepository(home));
      throw error;
    });
  try {
    return await listWithRules();
  } catch (error) {
    if (error instanceof GitUnusable) throw new Error('Git startet auf dem Server nicht.', { cause: error });
    if (errorCode(error) === 'too_large') throw new Error(AGENTS_FILES_TOO_LARGE, { cause: error });
    const removed = error instanceof ListingTimeout ? await removeBlockedRules(mirror) : [];
    if (removed.length === 0) throw error;
    for (const path of removed) baseline.delete(path);
    return await listWithRules();
  }
}

/**
 * Asks the device for its files. Throws `GitUnusable` if its git does not work: a device of an earlier release then
 * lists the ignored files, too.
 */
async function askDevice({ node, folder }: SyncJob): Promise<Omit<DeviceManifest, 'path'>> {
  const manifest = await node.mirrorManifest(folder);
  const { git } = manifest;
  // Every repository has a branch or a commit.
  if (git && git.branch === null && git.head === null) throw new GitUnusable();
  return manifest;
}

/**
 * Returns the device's files that may be mirrored. The daemon checks the device's list itself. Ignored files are left
 * out unless the mirror already has them, because agents' own files would otherwise seem deleted on the device. In the
 * first sync after an earlier release (`hasListedAll` is false), they are all left out and thereby removed from the
 * mirror: that release also copied the secrets.
 */
async function readDevice(
  { files, git, listsAll, ignored = [], emptyFolders }: Omit<DeviceManifest, 'path'>,
  hasListedAll: boolean,
  baseline: Baseline,
): Promise<DeviceAnswer> {
  const allowed = new Map<string, MirrorEntry>();
  const hidden = new Set(ignored.filter((path) => !hasListedAll || !baseline.has(path)));
  const slices = new Slices();
  for (const path in files) {
    const entry = files[path];
    if (entry && safeRel(path) && !mirrorSkipped(path) && !hidden.has(path)) allowed.set(path, entry);
    await slices.pause();
  }
  const folders = emptyFolders?.filter((path) => safeRel(path) && !mirrorSkipped(path));
  return { files: allowed, git, listsAll, hidden, ...(folders && { emptyFolders: folders }) };
}

/**
 * Fast-forwards the device's working copy. Returns by how many commits. Does nothing while changes in the mirror wait
 * to be written back.
 */
async function fastForward(job: SyncJob, state: MirrorState): Promise<number> {
  try {
    if (changedPaths(await listMirror(job, state, state.base), state.base).length > 0) return 0;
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
