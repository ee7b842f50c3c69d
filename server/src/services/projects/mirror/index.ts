/**
 * Mirrors of project folders that lie on a person's own computer.
 *
 * Agents work in the mirror on the daemon's machine, also while the device is away. A sync compares device, mirror and
 * the baseline, which holds the versions of the last sync: each side's changes go to the other one. Where both changed
 * a file, the person's version stays and the agent's lies beside it. Syncs run before and after each task, before an
 * answer in a chat if the device may have newer files and after one whose agent has a shell, when the device connects
 * or reports a change, and on request; one at a time for each project. A failed sync keeps the baseline, except for the
 * files that it has already made equal, and the next sync starts from there. While another task works in the mirror, or
 * git is busy on the device, files only travel towards the mirror.
 *
 * Keep in mind:
 * - Only `mirrorAnswer` (`@norv/shared/mirror-answer`) says whether a mirror is up to date and what waits. A task whose
 *   changes have to wait reads the outcome in its chat (`waitingTasks`), also if they will never arrive.
 * - `decide.ts` has the table of all cases, and `baseline.ts` says what counts after a restore or a move. The device's
 *   side, which keeps a version that exists nowhere else before it replaces it, is in `services/node/project-folders/`.
 * - Both sides list files with the same `mirror-files.ts`, because a file that only one of them lists looks deleted to
 *   the other.
 * - Call `agreeOn` for each path that a sync has made equal on both sides, or the next sync takes what the person does
 *   there for a conflict, or for an agent's change.
 * - Agents write the mirror during a sync: replace or remove a file there only after `hasHash`, without an `await` in
 *   between.
 * - On the device, git runs with the person's configuration only in `device-git.ts`.
 * - An agent's change of a `.gitignore` that would reveal files to the mirror is stored beside it as a conflict.
 * - `test/fakes/device.ts` is a device that answers with the real functions and can go offline between two requests.
 */

import { mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode, errorText } from '@norv/shared/errors';
import { type MirrorAnswer, mirrorAnswer } from '@norv/shared/mirror-answer';
import type { MirrorStatus, SyncResult } from '@norv/shared/records/project';
import { KeyedQueue } from '#base/async/keyed-queue.ts';
import { withTimeout } from '#base/async/with-timeout.ts';
import { grantTree } from '#base/files/container-access.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { messageTimeText, shortTimeText } from '#base/time/berlin-time.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { tellPeople, tellPerson } from '#services/announce.ts';
import { isWithin } from '#services/approval/policy/paths.ts';
import { chatsOfOrder } from '#services/approval/work-chats.ts';
import { folderIdentity } from '#services/node/folders/index.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { noteForAgent } from '#services/node/hub/run-files.ts';
import { forgetHashes } from '#services/node/project-folders/mirror-files.ts';
import type { MirrorManifest } from '#services/node/project-folders/types.ts';
import { continueRun } from '../git/emptied-clones.ts';
import { prepareRun } from '../git/prepare.ts';
import { isOnDevice } from '../paths.ts';
import type { GitRun } from '../types.ts';
import { countingBaseline } from './baseline.ts';
import { hashOfVersion, type SyncMode } from './decide.ts';
import { setAsideSince } from './repository.ts';
import * as sentences from './sentences.ts';
import { type MirrorState, readState, STATE_FILE, writeState } from './state.ts';
import { changedSince, stayingEntries } from './stays.ts';
import { syncWithDevice, TooManyDeletes, withPending } from './sync.ts';
import { giveToAgents } from './transfer.ts';
import { keepPutAside } from './waiting-commit.ts';

const STAGING_DIR = '.pull';
const CHANGE_DELAY_MS = 1_000;
/** How long to wait before trying again to bring changes to a folder in which a task or git was busy. */
const BUSY_RETRY_MS = 60_000;
const WAITING_TASKS_MAX = 50;
/** How long an answer in a chat waits for newer files. */
const TURN_WAIT_MS = 5_000;
/** How long an approval waits for newer files. After five seconds without an answer, the page says that norvd is gone. */
const SENDING_WAIT_MS = 3_000;

export interface SyncOptions {
  /** Whether the person has confirmed that many files are deleted. */
  allowDeletes?: boolean;
  /** Whether the person wants the missing files back instead. */
  undoDeletes?: boolean;
  /** Whether to fast-forward the device's working copy to its upstream first, if it is clean. */
  forward?: boolean;
  /**
   * The task whose run is about to begin or has ended, which does not count as working in the mirror, or the chat in
   * which an agent has just answered.
   */
  run?: { taskId?: string | undefined; chatId?: string; hasEnded: boolean };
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

type MirrorEngine = Pick<
  Engine,
  | 'computer'
  | 'devices'
  | 'emit'
  | 'emitMessage'
  | 'machineState'
  | 'projectGit'
  | 'projects'
  | 'push'
  | 'store'
  | 'tasks'
>;
type DeviceProject = ProjectPlace & { deviceId: string };

export class Mirror {
  readonly #engine: MirrorEngine;
  /** The parsed state files, because the status is read in every turn. */
  readonly #states = new Map<string, MirrorState>();
  /** The syncs, by project id. */
  readonly #queues = new KeyedQueue();
  /** The syncs of `beforeSending` that have not begun, by project. They also bring what is saved until then. */
  readonly #fetches = new Map<string, Promise<unknown>>();
  readonly #syncing = new Set<string>();
  readonly #changeTimers = new Map<string, NodeJS.Timeout>();
  /** The projects that were synced since their device connected, and since it last reported a change. */
  readonly #upToDate = new Set<string>();
  /** The projects in whose folders files are changing, so that a sync may have missed the latest changes. */
  readonly #writing = new Set<string>();
  /** How many changes the devices have reported, by project. */
  readonly #reported = new Map<string, number>();
  /** The projects that were synced since the start. */
  readonly #prepared = new Set<string>();

  constructor(engine: MirrorEngine) {
    this.#engine = engine;
  }

  /** Returns the mirror's status. Null for a project whose folder is not on another device. */
  status(projectId: string): MirrorStatus | null {
    const project = this.#project(projectId);
    if (!project) return null;
    return this.#statusOf(project);
  }

  /** Says whether the mirror is up to date and what waits. Null for a project whose folder is not on another device. */
  answer(projectId: string): MirrorAnswer | null {
    const project = this.#project(projectId);
    return project && this.#answer(project);
  }

  /**
   * Whether the project was last synced with the device's folder of this identity (`folderIdentity`), which may have
   * another name now. Also answers for archived projects.
   */
  isFolderOf(projectId: string, identity: string | undefined): boolean {
    return identity !== undefined && this.#state(projectId).deviceFolder === identity;
  }

  /** Whether more than half of the files of the last sync are unchanged in this list of a device's files. */
  hasMostFiles(projectId: string, files: MirrorManifest): boolean {
    const versions = [...this.#state(projectId).base];
    const same = versions.filter(([path, version]) => files[path]?.[2] === hashOfVersion(version));
    return same.length > versions.length / 2;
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

  /**
   * Fetches the device's newer files before an agent answers in a chat of the project, because it reads the mirror. On
   * another disk, a colleague may have changed files without a report. While the sync takes longer than the answer can
   * wait, the mirror does not count as current.
   */
  async beforeTurn(projectId: string | null | undefined): Promise<void> {
    const project = projectId ? this.#project(projectId) : null;
    if (!project || !this.#connection(project)) return;
    const { id } = project;
    if (this.#state(id).onOtherDisk || this.#writing.has(id)) this.#upToDate.delete(id);
    if (this.#upToDate.has(id)) return;
    // Further syncs of a large folder on a slow drive would queue up, and tasks wait for them.
    await withTimeout<unknown>(TURN_WAIT_MS, this.#queues.has(id) ? this.#queues.ended(id) : this.sync(id));
  }

  /**
   * Fetches newer versions of files that a person is about to send. The person may have corrected one on the device a
   * moment ago, which the device reports only after some seconds. The agents' own changes go to the device at the end of
   * their run, because its chat then reads where they are.
   */
  async beforeSending(files: readonly string[]): Promise<void> {
    const projects = this.#deviceProjects().filter((project) => {
      const mirror = this.#engine.projects.folder(project);
      return this.#connection(project) !== null && files.some((file) => isWithin(mirror, file));
    });
    await Promise.all(projects.map(({ id }) => withTimeout(SENDING_WAIT_MS, this.#fetch(id))));
  }

  /** Pulls after the syncs that are running. Further calls wait for the same one until it begins. */
  #fetch(projectId: string): Promise<unknown> {
    const waiting = this.#fetches.get(projectId);
    if (waiting) return waiting;
    const fetch = this.#queues.run(projectId, () => {
      this.#fetches.delete(projectId);
      return this.#sync(projectId, 'pull', {});
    });
    this.#fetches.set(projectId, fetch);
    return fetch;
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
      run: { taskId, hasEnded: false },
    });
    const { syncedAt } = this.#state(projectId);
    const { isCurrent, state } = this.#answer(project);
    if (!offline) {
      if (error !== null && !syncedAt) return { block: sentences.firstSyncFailed(device, error) };
      return { text: error === null || isCurrent ? sentences.commitsFetched(device, forwarded) : state };
    }
    const isGone = this.#engine.machineState(project.deviceId) === 'gone';
    if (isGone) return syncedAt ? { text: state } : { block: sentences.deviceGone(device) };

    const run = taskId ? await prepareRun(projectGit, projectId, taskId) : null;
    if (run && 'folder' in run) {
      return { git: run, text: sentences.worksOnBranch(device, run.branch, run.base) };
    }
    if (!syncedAt) {
      return this.status(projectId)?.outdated ? { block: sentences.outdatedDevice(device) } : { wait: true };
    }
    return { text: sentences.worksOnLastState(device, syncedAt, run?.error ?? null) };
  }

  /**
   * Brings the changes of a run that began at `since` to the device. Returns a text for the task's chat that says where
   * they are now, or null if there were none.
   */
  async afterRun(projectId: string, taskId?: string, since?: string): Promise<string | null> {
    const project = this.#project(projectId);
    if (!project) return null;
    const result = await this.sync(projectId, 'full', { run: { taskId, hasEnded: true } });
    const { projects } = this.#engine;
    const mirror = projects.folder(project);
    const staying = since ? await changedSince(mirror, await stayingEntries(mirror), since) : [];
    const device = projects.deviceName(project.deviceId);
    return sentences.writtenBack(device, result, this.#answer(project), staying);
  }

  /**
   * Brings the changes to the device that an agent has made with its shell in a chat, although it was told to create a
   * task for them. Returns a text for the chat like `afterRun`.
   */
  async afterTurn(projectId: string, chatId: string): Promise<string | null> {
    const project = this.#project(projectId);
    // The end of a task that works there brings all changes.
    if (!project || this.busyFor(projectId)) return null;
    const { waiting } = this.#state(projectId);
    const result = await this.sync(projectId, 'full', { run: { chatId, hasEnded: true } });
    const { pushed, conflicts, setAside } = result;
    const hasOutcome = pushed + conflicts.length + setAside.length > 0;
    const isChanged = hasOutcome || this.#state(projectId).waiting > waiting;
    const device = this.#engine.projects.deviceName(project.deviceId);
    return isChanged ? sentences.writtenBack(device, result, this.#answer(project), []) : null;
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
    for (const { id } of this.#projectsOn(deviceId)) {
      this.#upToDate.delete(id);
      this.#writing.delete(id);
      this.#announce(id);
    }
  }

  /** Tells the chats whose files wait for a revoked device that they will not arrive. */
  deviceRevoked(deviceId: string): void {
    const { projects, store, tasks } = this.#engine;
    const device = projects.deviceName(deviceId);
    for (const project of this.#projectsOn(deviceId)) {
      this.#announce(project.id);
      this.#tellSoon(project.id, () => {
        const { waiting } = this.#answer(project);
        return waiting && `${device} ist nicht mehr gekoppelt: ${waiting}`;
      });
      for (const task of store.waitingTasks('folder')) {
        if (task.projectId !== project.id) continue;
        tasks.start(task.id, sentences.deviceGone(device), { onlyIfWaitingFor: 'folder' });
      }
    }
  }

  /** Brings waiting changes to the device, if it is there, because the project is about to be archived. */
  async beforeArchive(projectId: string): Promise<void> {
    const project = this.#project(projectId);
    if (project && this.#connection(project) && this.#state(projectId).pending > 0)
      await this.sync(projectId);
  }

  /** Tells the chats whose files wait that their project was archived. */
  projectArchived(projectId: string): void {
    this.#tellSoon(projectId, () => {
      const { waiting } = this.#state(projectId);
      const mirror = join(this.#home(projectId), 'mirror');
      return waiting > 0 ? sentences.archivedWithChanges(waiting, mirror) : null;
    });
  }

  /** The tasks stay in `waitingTasks`, because their files arrive if the person chooses the folder again. */
  #tellSoon(projectId: string, text: () => string | null): void {
    this.#queues
      .run(projectId, async () => this.#tellWaitingTasks(projectId, text()))
      .catch((error) => console.warn('[norvd] Wartende Dateien nicht gemeldet:', errorText(error)));
  }

  /** Syncs the projects of a device that has signed in, and starts the tasks that waited for their folder. */
  async nodeConnected(node: NodeConnection): Promise<void> {
    const projects = this.#projectsOn(node.deviceId);
    if (!node.hello.mirror || projects.length === 0) return;
    this.refreshWatch(node.deviceId);
    for (const { id } of projects) await this.#syncAndStartTasks(id, node);
  }

  /**
   * Files in a watched folder have changed. `path` is the folder as `refreshWatch` named it. While the changes are
   * ongoing, the sync waits for the next report.
   */
  macChanged(deviceId: string, path: string, isOngoing = false): void {
    for (const project of this.#projectsOn(deviceId)) {
      if (project.path !== path) continue;
      if (isOngoing) {
        this.#writing.add(project.id);
        continue;
      }
      this.#writing.delete(project.id);
      this.#reported.set(project.id, (this.#reported.get(project.id) ?? 0) + 1);
      this.#upToDate.delete(project.id);
      this.#later(project.id, CHANGE_DELAY_MS, () => this.sync(project.id));
    }
  }

  /**
   * Syncs once neither a task nor git is busy in the folder any more. Nothing else may lead to a sync then: of
   * `.git`, a device reports only new commits, and a task that was cancelled has no changes to bring back.
   */
  #retryLater(projectId: string): void {
    if (this.#changeTimers.has(projectId)) return;
    this.#later(projectId, BUSY_RETRY_MS, () =>
      this.busyFor(projectId) ? this.#retryLater(projectId) : this.sync(projectId),
    );
  }

  #later(projectId: string, delayMs: number, work: () => unknown): void {
    clearTimeout(this.#changeTimers.get(projectId));
    const timer = setTimeout(() => {
      this.#changeTimers.delete(projectId);
      void work();
    }, delayMs);
    this.#changeTimers.set(projectId, timer.unref());
  }

  /** Watches the folder of a new, moved or restored project and mirrors it, in the background. */
  projectAdded(projectId: string): void {
    const project = this.#project(projectId);
    if (!project) return;
    this.#upToDate.delete(projectId);
    this.refreshWatch(project.deviceId);
    const node = this.#connection(project);
    if (node) void this.#syncAndStartTasks(projectId, node);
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
      removed: [],
      conflicts: [],
      kept: null,
      setAside: [],
      forwarded: 0,
      error: null,
    };
    const project = this.#project(projectId);
    if (!project) return result;
    const mode = requested === 'full' && this.busyFor(projectId, options.run?.taskId) ? 'pull' : requested;
    const home = this.#home(projectId);
    const mirror = this.#engine.projects.folder(project);
    const staging = join(home, STAGING_DIR);
    let before = this.#state(projectId);
    const node = this.#connection(project);
    if (node) this.#syncing.add(projectId);
    const reported = this.#reported.get(projectId);
    const save = (state: MirrorState) =>
      this.#save(projectId, withWaitingRun(state, options, before.waiting));
    const runId = idOf(options.run);
    const ended = runId && options.run?.hasEnded ? [runId] : [];
    /** The runs in whose chats people read what this sync has done. */
    let told: readonly string[] = ended;
    try {
      before = await this.#prepare(project, mirror, staging);
      const putAside = mode === 'full' ? await keepPutAside(mirror, before) : null;
      if (putAside) {
        before.waitingCommit = null;
        if (options.run?.hasEnded) result.setAside.push(putAside);
        const text = sentences.waitingPutAside(this.#engine.projects.deviceName(project.deviceId), putAside);
        this.#tellWaitingTasks(projectId, text, { run: options.run });
      }
      if (!node) {
        result.offline = true;
        // The next update of the repository no longer knows which run has put something aside.
        if (options.run?.hasEnded && mode === 'full' && before.foldersAt)
          result.setAside.push(...(await setAsideSince(mirror, before.foldersAt)));
        await save(await withPending({ mirror, home, staging, mode }, before));
        return result;
      }
      this.#announce(projectId);
      const { forward = false, allowDeletes = false, undoDeletes = false } = options;
      const places = { deviceId: project.deviceId, folder: project.path, home, mirror, staging };
      const job = { node, ...places, mode, forward, allowDeletes, undoDeletes };
      const after = await syncWithDevice(job, before, result);
      if (this.#reported.get(projectId) === reported && !node.closed) this.#upToDate.add(projectId);
      // Store the outcome first, because the sentences about it read the status.
      if (after.held === null && before.waitingTasks.length > 0) {
        await this.#save(projectId, after);
        const isComplete = after.open.length === 0;
        // While files stay open, a run that ends brings only changes of its own. Its chat gets a line anyway.
        const isOwnWork = before.open.length > 0 && options.run?.hasEnded === true;
        if (isComplete || (!isOwnWork && result.pushed + result.conflicts.length > 0)) {
          const hasArrived = after.pending === 0 && result.conflicts.length === 0 && !result.switched;
          this.#tellWaitingTasks(projectId, this.#lateText(project, result), {
            run: options.run,
            hasArrived,
          });
          told = [...ended, ...before.waitingTasks];
        }
        if (isComplete) after.waitingTasks = [];
      }
      // A fetch before sending doesn't mean that a task works in the mirror.
      if (after.held === 'task' && after.pending === 0 && !this.busyFor(projectId)) after.held = null;
      await save(after);
      if (after.held !== null && after.pending > 0) this.#retryLater(projectId);
    } catch (error) {
      const code = errorCode(error);
      if (code === 'git_busy') this.#retryLater(projectId);
      const device = this.#engine.projects.deviceName(project.deviceId);
      const isUnconfirmed = error instanceof TooManyDeletes;
      result.error = isUnconfirmed ? sentences.tooManyDeletes(device, error) : errorText(error);
      if (code === 'git_failed') result.error = sentences.gitBroken(device);
      if (code === 'not_found' && before.syncedAt) result.error += sentences.IF_RENAMED;
      // The chats have promised that the files arrive with the next connection, so they report a new error. They also
      // name the replaced versions that the device keeps, because later syncs don't know of these versions.
      const isNews = node && !node.closed && code !== 'git_busy' && result.error !== before.error;
      const late = isNews || result.kept ? this.#lateText(project, result) : null;
      this.#tellWaitingTasks(projectId, late, { run: options.run });
      if (late !== null) told = [...ended, ...before.waitingTasks];
      if (isUnconfirmed && before.errorCode === null) {
        this.#tellOfQuestion(project, result.error, [runId, ...told]);
      }
      // A lost connection leaves a question open, and the status shows anyway that the device is away.
      const state: MirrorState = node?.closed
        ? before
        : { ...before, error: result.error, errorCode: isUnconfirmed ? 'too_many_deletes' : null };
      await withPending({ mirror, home, staging, mode }, state).then(save).catch(warnOfState);
    } finally {
      if (this.#syncing.delete(projectId)) this.#announce(projectId);
    }
    this.#noteConflicts(project, result, new Set([...before.waitingTasks, ...ended]));
    const person = this.#engine.store.deviceUser(project.deviceId);
    if (person !== null && !this.#readsIn(told, person)) {
      this.#tellOfOtherVersions(project, person, result);
      if (told.length > 0) await this.#tellOfKeptFiles(project, person, result);
    }
    return result;
  }

  /** Whether a person reads what is posted in the chat of one of these runs. */
  #readsIn(runs: readonly (string | undefined)[], person: string): boolean {
    const chats = runs.map((id) => this.#chatOf(id));
    return chats.some((chat) => chat !== null && this.#engine.store.canSee(chat, person));
  }

  /**
   * Tells the folder's person that nothing is synced until they have confirmed deletions, unless they read it in the
   * chat of one of these runs. They may have tidied up the folder, and only colleagues work with it in Norvd.
   */
  #tellOfQuestion(
    { id, deviceId }: DeviceProject,
    question: string,
    runs: readonly (string | undefined)[],
  ): void {
    const { store } = this.#engine;
    const person = store.deviceUser(deviceId);
    if (person === null || this.#readsIn(runs, person)) return;
    const text = `Projekt „${store.projectName(id)}“: ${question}`;
    skipDuringOutage(() => tellPerson(this.#engine, person, text));
  }

  /** Says what has become of changes that had to wait, or why they still wait. Null if there were none. */
  #lateText(project: DeviceProject, result: SyncResult): string | null {
    const device = this.#engine.projects.deviceName(project.deviceId);
    const text = sentences.writtenBack(device, result, this.#answer(project), []);
    return text && result.error === null ? `Nachgetragen: ${text}` : text;
  }

  /**
   * Posts a line in each chat whose agents' changes wait, except in the chat of a run that has just ended, which gets a
   * line of its own. The line counts as new, unless all changes have arrived as the chat has promised.
   */
  #tellWaitingTasks(
    projectId: string,
    text: string | null,
    { run, hasArrived = false }: Pick<SyncOptions, 'run'> & { hasArrived?: boolean } = {},
  ): void {
    if (text === null) return;
    const { store } = this.#engine;
    skipDuringOutage(() => {
      const told = new Set([run?.hasEnded ? this.#chatOf(idOf(run)) : null]);
      for (const id of this.#state(projectId).waitingTasks) {
        const chatId = this.#chatOf(id);
        if (!chatId || told.has(chatId)) continue;
        told.add(chatId);
        const taskId = id === chatId ? null : id;
        if (!hasArrived) {
          tellPeople(this.#engine, chatId, text, { taskId });
          continue;
        }
        const message = store.addMessage({ chatId, taskId, author: 'system', text });
        store.afterCommit(() => this.#engine.emitMessage(message, true));
      }
    });
  }

  /**
   * Leaves a note for the agents whose changes this sync has brought, and for those that gave them the task, because
   * they may rely on the agents' versions. `runs` are tasks and chats, as in `waitingTasks`.
   */
  #noteConflicts(
    { id: projectId, deviceId }: DeviceProject,
    result: SyncResult,
    runs: ReadonlySet<string>,
  ): void {
    if (result.conflicts.length === 0) return;
    const { projects, store, tasks } = this.#engine;
    const device = projects.deviceName(deviceId);
    const versions = result.isOtherFolder
      ? sentences.otherVersions(store.projectName(projectId), device, result)
      : sentences.conflictsForAgent(device, result);
    // A chat may go on days later, when somebody has brought the versions together.
    const text = `${messageTimeText(new Date())}: ${versions}`;
    skipDuringOutage(() =>
      store.transaction(() => {
        const chats = new Set<string>();
        for (const id of runs) {
          const chatId = this.#chatOf(id);
          if (!chatId) continue;
          const task = store.task(id);
          if (task) tasks.noteForNextRun(id, inertLine(text));
          for (const chat of task ? chatsOfOrder({ store }, task) : [chatId]) chats.add(chat);
        }
        for (const chatId of chats) noteForAgent(store, chatId, text);
      }),
    );
  }

  /**
   * Tells the folder's person that the server had other versions of files, or more files. After a restored backup, these
   * are the newer ones.
   */
  #tellOfOtherVersions({ id, deviceId }: DeviceProject, person: string, result: SyncResult): void {
    const { projects, store } = this.#engine;
    const { conflicts, returned = [] } = result;
    const [project, device] = [store.projectName(id), projects.deviceName(deviceId)];
    const tell = (text: string) => skipDuringOutage(() => tellPerson(this.#engine, person, text));
    if (conflicts.length > 0) tell(sentences.otherVersions(project, device, result));
    if (returned.length > 0) tell(sentences.returnedFiles(project, device, returned));
  }

  /**
   * Tells the folder's person, once a day, that agents have replaced or deleted files there for colleagues, and where
   * the earlier versions are kept.
   */
  async #tellOfKeptFiles(
    { id, deviceId }: DeviceProject,
    person: string,
    { removed, kept }: SyncResult,
  ): Promise<void> {
    const { projects, store } = this.#engine;
    if (!kept || kept.folder === this.#state(id).toldOf) return;
    const text = sentences.replacedInFolder(
      store.projectName(id),
      projects.deviceName(deviceId),
      removed,
      kept,
    );
    skipDuringOutage(() => tellPerson(this.#engine, person, text));
    await this.#save(id, { ...this.#state(id), toldOf: kept.folder }).catch(warnOfState);
  }

  /** The chat of an entry of `waitingTasks`. */
  #chatOf(id: string | undefined): string | null {
    const { store } = this.#engine;
    if (!id) return null;
    return store.taskChat(id) ?? (store.chatOwner(id) === null ? null : id);
  }

  /** Makes sure that the mirror's folder exists, and returns the state from which a sync starts. */
  async #prepare({ id }: DeviceProject, mirror: string, staging: string): Promise<MirrorState> {
    const isFirst = !this.#prepared.has(id);
    this.#prepared.add(id);
    if (isFirst) await rm(staging, { recursive: true, force: true });
    if (mkdirSync(mirror, { recursive: true })) await grantTree(mirror);
    if (!statusOf(join(this.#home(id), STATE_FILE))) this.#states.delete(id);
    const state = this.#state(id);
    const identity = folderIdentity(mirror);
    const base = await countingBaseline(state, mirror, identity);
    // After a restore, and in mirrors that an earlier release has filled, all files belong to root.
    if (isFirst) await giveToAgents(mirror, base.keys());
    // A restored mirror may lack empty folders, too.
    const counts = (path: string) => base === state.base || statusOf(join(mirror, path)) !== undefined;
    return { ...state, inode: identity ?? null, base, folders: state.folders?.filter(counts) ?? null };
  }

  /** The result of the last sync. */
  #state(projectId: string): MirrorState {
    const known = this.#states.get(projectId);
    if (known) return known;
    const state = readState(join(this.#home(projectId), STATE_FILE));
    state.deviceId ??= this.#unchangedDevice(projectId, state);
    this.#states.set(projectId, state);
    return state;
  }

  /**
   * The device of a sync by version 0.40, which did not store it. Null if the project's device was paired after that
   * sync, or if the sync did not know the device's folder.
   */
  #unchangedDevice(projectId: string, { syncedAt, deviceFolder }: MirrorState): string | null {
    const device = this.#engine.devices.device(this.#project(projectId)?.deviceId ?? '');
    return device && syncedAt && deviceFolder && device.created < syncedAt ? device.id : null;
  }

  async #save(projectId: string, state: MirrorState): Promise<void> {
    this.#states.set(projectId, state);
    try {
      await writeState(join(this.#home(projectId), STATE_FILE), state);
    } finally {
      this.#announce(projectId);
    }
  }

  #statusOf({ id, deviceId }: DeviceProject): MirrorStatus {
    const { computer } = this.#engine;
    const {
      base: _base,
      inode: _inode,
      deviceId: _deviceId,
      deviceFolder: _deviceFolder,
      listsAll: _listsAll,
      onOtherDisk: _onOtherDisk,
      branch: _branch,
      waitingCommit: _waitingCommit,
      folders,
      foldersAt: _foldersAt,
      isBehind,
      waitingTasks: _waitingTasks,
      toldOf: _toldOf,
      ...state
    } = this.#state(id);
    const node = computer?.node(deviceId);
    return {
      ...state,
      online: this.#connection({ deviceId }) !== null,
      syncing: this.#syncing.has(id),
      changing: isBehind || !this.#upToDate.has(id),
      gone: this.#engine.machineState(deviceId) === 'gone',
      outdated: Boolean(node && !node.hello.mirror),
      lacksFolders: folders === null,
    };
  }

  #answer(project: DeviceProject): MirrorAnswer {
    const device = this.#engine.projects.deviceName(project.deviceId);
    return mirrorAnswer(this.#statusOf(project), device, (time) => shortTimeText(new Date(time)));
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
  #connection({ deviceId }: Pick<DeviceProject, 'deviceId'>): NodeConnection | null {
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

/** The task of a run, or the chat of an answer. */
function idOf(run: SyncOptions['run']): string | undefined {
  return run?.taskId ?? run?.chatId;
}

/**
 * Remembers a run that begins, or whose changes have to wait after its end. If the daemon is killed during a task's
 * run, the next sync delivers the changes, and the chat still learns of it. `waitingBefore` is how many changes waited
 * before the sync: an answer may have added none to them.
 */
function withWaitingRun(state: MirrorState, { run }: SyncOptions, waitingBefore: number): MirrorState {
  const id = idOf(run);
  if (!run || !id) return state;
  const { waiting, waitingTasks } = state;
  const others = waitingTasks.filter((other) => other !== id);
  const isChanged = run.taskId !== undefined || waiting > waitingBefore || waitingTasks.includes(id);
  const waits = !run.hasEnded || (waiting > 0 && isChanged);
  return { ...state, waitingTasks: (waits ? [...others, id] : others).slice(-WAITING_TASKS_MAX) };
}

function warnOfState(cause: unknown): void {
  console.warn('[norvd] Stand des Spiegels nicht gespeichert:', cause);
}
