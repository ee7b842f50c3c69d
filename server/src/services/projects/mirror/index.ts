/**
 * Mirrors of project folders that lie on a person's own computer.
 *
 * Agents work in the mirror on the daemon's machine, also while the device is away. A sync compares device, mirror and
 * the baseline, which holds the versions of the last sync: each side's changes go to the other one. Where both changed a
 * file, the person's version stays and the agent's lies beside it. Syncs run before and after each task, when the device
 * connects or reports a change, and on request; one at a time for each project. A failed sync changes nothing but the
 * stored error, and the next one starts again from the same baseline.
 *
 * Keep in mind:
 * - `decide.ts` has the table of all cases, and `baseline.ts` says what counts after a restore or a move. The device's
 *   side is in `services/node/project-folders/`.
 * - Both sides list files with the same `mirror-files.ts`, because a file that only one of them lists looks deleted to
 *   the other.
 * - A path that a sync made equal on both sides belongs in `transferred`, or the next sync takes the person's next edit
 *   for a conflict.
 * - Agents write the mirror during a sync: replace or remove a file there only after `hasHash`, without an `await` in
 *   between.
 * - On the device, git runs with the person's configuration only in `device-git.ts`.
 * - An agent's change of a `.gitignore` that would reveal files to the mirror is stored beside it as a conflict.
 * - `test/fakes/device.ts` is a device that answers with the real functions and can go offline between two requests.
 */

import { mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { MirrorStatus, SyncResult } from '@norv/shared/records/project';
import { KeyedQueue } from '#base/async/keyed-queue.ts';
import { grantTree } from '#base/files/container-access.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import type { Engine } from '#engine/index.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { folderIdentity, forgetHashes } from '#services/node/project-folders/mirror-files.ts';
import { continueRun } from '../git/emptied-clones.ts';
import { prepareRun } from '../git/prepare.ts';
import { isOnDevice } from '../paths.ts';
import type { GitRun } from '../types.ts';
import { countingBaseline } from './baseline.ts';
import { type FileList, pendingCount, type SyncMode } from './decide.ts';
import * as sentences from './sentences.ts';
import { type MirrorState, readState, STATE_FILE, writeState } from './state.ts';
import { listMirror, syncWithDevice, TooManyDeletes } from './sync.ts';
import { giveToAgents } from './transfer.ts';

const STAGING_DIR = '.pull';
const CHANGE_DELAY_MS = 1_000;
/** The entries of moved projects in the key-value table. */
const MOVED_KEY = 'mirror-moved:';

export interface SyncOptions {
  /** Whether the person has confirmed that many files are deleted. */
  allowDeletes?: boolean;
  /** Whether to fast-forward the device's working copy to its upstream first, if it is clean. */
  forward?: boolean;
  /** The id of a task that does not count as working in the mirror. */
  except?: string;
}

export interface MirrorBeforeRun {
  /** Why the run cannot start. */
  block?: string | null;
  /** Whether the run has to wait, because the folder was never mirrored and the device is away. */
  wait?: boolean;
  /** A sentence to post in the task's chat. */
  text?: string | null;
  /** The clone in which the run works instead of the mirror. */
  git?: GitRun | null;
}

type MirrorEngine = Pick<Engine, 'computer' | 'emit' | 'projectGit' | 'projects' | 'store' | 'tasks'>;
type DeviceProject = ProjectPlace & { deviceId: string };

export class Mirror {
  readonly #engine: MirrorEngine;
  /** The parsed state files, because the status is read in every turn. */
  readonly #states = new Map<string, MirrorState>();
  /** The syncs, by project id. */
  readonly #queues = new KeyedQueue();
  readonly #syncing = new Set<string>();
  readonly #changeTimers = new Map<string, NodeJS.Timeout>();
  /** The projects that were synced since the start. */
  readonly #prepared = new Set<string>();

  constructor(engine: MirrorEngine) {
    this.#engine = engine;
  }

  /** Returns the mirror's status. Null for a project whose folder is not on another device. */
  status(projectId: string): MirrorStatus | null {
    const project = this.#project(projectId);
    if (!project) return null;
    const { base: _base, inode: _inode, deviceFolder: _deviceFolder, ...state } = this.#state(projectId);
    const node = this.#engine.computer?.node(project.deviceId);
    return {
      ...state,
      online: this.#connection(project) !== null,
      syncing: this.#syncing.has(projectId),
      outdated: Boolean(node && !node.hello.mirror),
    };
  }

  /** Whether a task of the project is running or queued. */
  busyFor(projectId: string, except?: string): boolean {
    const { store, tasks } = this.#engine;
    return store.taskIdsInProject(projectId).some((id) => id !== except && tasks.busy(id));
  }

  /**
   * Syncs after the project's earlier syncs. While another task works in the mirror, a full sync only pulls. Never
   * rejects: failures stand in the result and in the status.
   */
  sync(projectId: string, mode: SyncMode = 'full', options: SyncOptions = {}): Promise<SyncResult> {
    return this.#queues.run(projectId, () => this.#sync(projectId, mode, options));
  }

  /** Syncs before a run of a task, and says whether and where the run can work. */
  async beforeRun(projectId: string, taskId?: string): Promise<MirrorBeforeRun> {
    const { projectGit, projects } = this.#engine;
    const project = this.#project(projectId);
    if (!project) return {};
    const device = projects.deviceName(project.deviceId);
    try {
      const started = taskId ? await continueRun(projectGit, projectId, taskId) : null;
      if (started) return { git: started };
    } catch (error) {
      return { block: sentences.cloneNotRestored(errorText(error)) };
    }

    const { offline, error, forwarded } = await this.sync(projectId, 'full', {
      forward: true,
      except: taskId,
    });
    const { syncedAt } = this.#state(projectId);
    if (!offline) {
      if (error !== null && !syncedAt) return { block: sentences.firstSyncFailed(device, error) };
      return { text: sentences.commitsFetched(device, forwarded) };
    }

    const run = taskId ? await prepareRun(projectGit, projectId, taskId) : null;
    if (run && 'folder' in run) {
      return { git: run, text: sentences.worksOnBranch(device, run.branch, run.base) };
    }
    if (!syncedAt) {
      return this.status(projectId)?.outdated ? { block: sentences.outdatedDevice(device) } : { wait: true };
    }
    return { text: sentences.worksOnLastState(device, syncedAt, run?.error ?? null) };
  }

  /** Brings a run's changes to the device. Returns a sentence for the task's chat, or null. */
  async afterRun(projectId: string, taskId?: string): Promise<string | null> {
    const project = this.#project(projectId);
    if (!project) return null;
    const result = await this.sync(projectId, 'full', { except: taskId });
    const device = this.#engine.projects.deviceName(project.deviceId);
    return sentences.writtenBack(device, result, this.#state(projectId).pending);
  }

  /** Tells the device which project folders to watch now. */
  refreshWatch(deviceId: string): void {
    for (const projectId of this.#states.keys()) {
      if (!this.#project(projectId)) this.#forget(projectId);
    }
    const node = this.#engine.computer?.node(deviceId);
    if (!node?.hello.mirror) return;
    const folders = this.#projectsOn(deviceId).map(({ path }) => path);
    node.watch(folders).catch(() => {});
  }

  /** Tells clients that the projects of a device can no longer be synced, after its connection has ended. */
  nodeGone(deviceId: string): void {
    for (const { id } of this.#projectsOn(deviceId)) this.#announce(id);
  }

  /** Syncs the projects of a device that has signed in, and starts the tasks that waited for their folder. */
  async nodeConnected(node: NodeConnection): Promise<void> {
    const projects = this.#projectsOn(node.deviceId);
    if (!node.hello.mirror || projects.length === 0) return;
    this.refreshWatch(node.deviceId);
    for (const { id } of projects) await this.#syncAndStartTasks(id, node);
  }

  /** Files in a watched folder have changed. `path` is the folder as `refreshWatch` named it. */
  macChanged(deviceId: string, path: string): void {
    for (const project of this.#projectsOn(deviceId)) {
      if (project.path !== path) continue;
      clearTimeout(this.#changeTimers.get(project.id));
      const timer = setTimeout(() => {
        this.#changeTimers.delete(project.id);
        void this.sync(project.id);
      }, CHANGE_DELAY_MS);
      this.#changeTimers.set(project.id, timer);
    }
  }

  /**
   * The project is about to continue in another folder, or on another device. Call before this is stored. Until the
   * first sync there has succeeded, the project counts as never mirrored.
   */
  projectMoves(projectId: string): void {
    this.#engine.store.writeSetting(MOVED_KEY + projectId);
  }

  /** Watches the folder of a new or moved project and mirrors it, in the background. */
  projectAdded(projectId: string): void {
    const project = this.#project(projectId);
    if (!project) return;
    this.refreshWatch(project.deviceId);
    const node = this.#connection(project);
    if (node && !this.#state(projectId).syncedAt) void this.#syncAndStartTasks(projectId, node);
  }

  stop(): void {
    for (const timer of this.#changeTimers.values()) clearTimeout(timer);
    this.#changeTimers.clear();
  }

  /** Syncs a project, and then starts the tasks that waited for its folder. */
  async #syncAndStartTasks(projectId: string, node: NodeConnection): Promise<void> {
    const { store, tasks } = this.#engine;
    await this.sync(projectId);
    for (const task of store.waitingTasks('folder')) {
      if (task.projectId !== projectId) continue;
      const text = `Dein Ordner auf ${node.hello.name} ist jetzt gespiegelt. Leg mit dem Auftrag los.`;
      tasks.start(task.id, text, { onlyIfWaitingFor: 'folder' });
    }
  }

  async #sync(projectId: string, requested: SyncMode, options: SyncOptions): Promise<SyncResult> {
    const result: SyncResult = {
      offline: false,
      pulled: 0,
      pushed: 0,
      deleted: 0,
      conflicts: [],
      forwarded: 0,
      error: null,
    };
    const project = this.#project(projectId);
    if (!project) return result;
    const mode = requested === 'full' && this.busyFor(projectId, options.except) ? 'pull' : requested;
    const home = this.#home(projectId);
    const mirror = this.#engine.projects.folder(project);
    const staging = join(home, STAGING_DIR);
    const hasMoved = this.#hasMoved(projectId);
    let before = this.#state(projectId);
    const node = this.#connection(project);
    if (node) this.#syncing.add(projectId);
    try {
      before = await this.#prepare(project, mirror, staging, node, hasMoved);
      if (!node) {
        result.offline = true;
        const files: FileList = await listMirror({ mirror, home }, before.git, before.base).catch(
          () => new Map(),
        );
        await this.#save(projectId, { ...before, pending: pendingCount(files, before.base) });
        return result;
      }
      this.#announce(projectId);
      const { forward = false, allowDeletes = false } = options;
      const job = { node, folder: project.path, home, mirror, staging, mode, forward, allowDeletes };
      await this.#save(projectId, await syncWithDevice(job, before, result));
      if (hasMoved) skipDuringOutage(() => this.#engine.store.deleteSetting(MOVED_KEY + projectId));
    } catch (error) {
      result.error = errorText(error);
      const errorCode = error instanceof TooManyDeletes ? 'too_many_deletes' : null;
      await this.#save(projectId, { ...before, error: result.error, errorCode }).catch((cause) =>
        console.warn('[norvd] Stand des Spiegels nicht gespeichert:', cause),
      );
    } finally {
      if (this.#syncing.delete(projectId)) this.#announce(projectId);
    }
    return result;
  }

  /** Makes sure that the mirror's folder exists, and returns the state from which a sync starts. */
  async #prepare(
    { id, path }: DeviceProject,
    mirror: string,
    staging: string,
    node: NodeConnection | null,
    hasMoved: boolean,
  ): Promise<MirrorState> {
    const isFirst = !this.#prepared.has(id);
    this.#prepared.add(id);
    if (isFirst) await rm(staging, { recursive: true, force: true });
    if (mkdirSync(mirror, { recursive: true })) await grantTree(mirror);
    if (!statusOf(join(this.#home(id), STATE_FILE))) this.#states.delete(id);
    const state = this.#state(id);
    // While the device is away, its folder cannot be compared. A later sync does that.
    const mustCompare = hasMoved && node !== null && state.deviceFolder !== null;
    const device = mustCompare ? (await node.mirrorManifest(path)).identity : state.deviceFolder;
    const now = { mirror: folderIdentity(mirror), device };
    const base = await countingBaseline(state, mirror, now, hasMoved);
    // After a restore, and in mirrors that an earlier release has filled, all files belong to root.
    if (isFirst) await giveToAgents(mirror, base.keys());
    return { ...state, inode: now.mirror ?? null, base };
  }

  /** The result of the last sync. */
  #state(projectId: string): MirrorState {
    const state = this.#states.get(projectId) ?? readState(join(this.#home(projectId), STATE_FILE));
    this.#states.set(projectId, state);
    return this.#hasMoved(projectId) ? { ...state, syncedAt: null, git: null } : state;
  }

  #hasMoved(projectId: string): boolean {
    return this.#engine.store.readSetting(MOVED_KEY + projectId) !== null;
  }

  async #save(projectId: string, state: MirrorState): Promise<void> {
    this.#states.set(projectId, state);
    try {
      await writeState(join(this.#home(projectId), STATE_FILE), state);
    } finally {
      this.#announce(projectId);
    }
  }

  #announce(projectId: string): void {
    const mirror = this.status(projectId);
    if (mirror) this.#engine.emit({ type: 'project.mirror', projectId, mirror });
  }

  #forget(projectId: string): void {
    this.#states.delete(projectId);
    forgetHashes(join(this.#home(projectId), 'mirror'));
  }

  /** The connection over which the project can be mirrored now. */
  #connection({ deviceId }: DeviceProject): NodeConnection | null {
    const node = this.#engine.computer?.node(deviceId);
    return node?.hello.mirror && !node.closed ? node : null;
  }

  #home(projectId: string): string {
    return join(this.#engine.projects.deviceRoot, projectId);
  }

  #project(projectId: string): DeviceProject | null {
    return this.#deviceProjects().find(({ id }) => id === projectId) ?? null;
  }

  #projectsOn(deviceId: string): DeviceProject[] {
    return this.#deviceProjects().filter((project) => project.deviceId === deviceId);
  }

  #deviceProjects(): DeviceProject[] {
    return this.#engine.store.projectPlaces('external').filter(isOnDevice);
  }
}
