/**
 * Projects: folders with a briefing (`PROJECT.md`) and a memory (`MEMORY.md`) that every run in them reads.
 *
 * The files are the truth and the `projects` table is their index. A change is written to the file, taken into the
 * index by a sync, and then committed in the root project's git repository. A poll does the last two steps for changes
 * made with other programs. Checks and writes are synchronous; git runs in one queue per root project.
 *
 * Agents' containers can write the project folders, so their files are only ever reached without following links.
 *
 * Keep in mind:
 * - A change writes the file, calls `projects.sync` and queues a commit, with no `await` in between; a poll every five
 *   seconds does the same for edits in other programs.
 * - A sync announces a project only when its texts, place, roles or error changed, and archives one only when its
 *   folder or file is gone, never because it could not be read.
 * - Git for a root project and its sub-projects runs in one queue (`repositories.ts`) and in a private copy under
 *   `project-git/`.
 * - Use `projects.commit`, which never rejects, or `projects.repositories.use` for other commands, and never open the
 *   repository yourself.
 * - Code that runs per tool call or file asks `store.projectPlaces`, because `store.projects` sums costs.
 * - `AGENT.md` and `PROJECT.md` share their parser and patcher in `base/files/front-matter.ts`.
 */

import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { ArchivedProject } from '@norv/shared/api/projects';
import type { Agent } from '@norv/shared/records/agent';
import type { Project, ProjectFolderCheck, ProjectMergePreview } from '@norv/shared/records/project';
import type { Principal } from '@norv/shared/team/people';
import { truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { mode } from '#base/mode.ts';
import { attempt } from '#db/attempt.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import type { Engine } from '#engine/index.ts';
import type { ProjectContext } from '#prompts/project-context.ts';
import { moveRunFolders } from '#services/config/run-folders.ts';
import { archive } from './archive.ts';
import { change, writeProjectFile } from './change.ts';
import { context } from './context.ts';
import { createInDataFolder, removeUnfinished } from './create/data-folder.ts';
import { previewDeviceFolder } from './create/device-folder.ts';
import { createExternal, previewOwnFolder } from './create/own-folder.ts';
import * as lookup from './lookup.ts';
import { readMeta, tryWriteMeta, writeMeta } from './meta-files.ts';
import { merge } from './move/merge.ts';
import { planMerge, previewOf } from './move/merge-plan.ts';
import { moveTask } from './move/task.ts';
import { planTaskMove } from './move/task-plan.ts';
import { addToMemory, noteTool } from './note.ts';
import * as paths from './paths.ts';
import { protectedReason } from './protected.ts';
import { type CommitOptions, Repositories } from './repositories.ts';
import { createHooksFolders } from './repository-parts.ts';
import { logSyncFailure, ProjectSync } from './sync.ts';
import {
  type ChangeOptions,
  type GitRun,
  MERGE_COPY_MAX,
  MERGE_ENTRIES_MAX,
  type MergeResult,
  type NewProject,
  type ProjectMergePlan,
  type ProjectPatch,
  type TaskMovePlan,
} from './types.ts';
import { briefing, hideMetaFolders, metaText } from './valid-texts.ts';

type ProjectsEngine = Pick<
  Engine,
  | 'daemonOptions'
  | 'computer'
  | 'config'
  | 'departments'
  | 'devices'
  | 'emit'
  | 'emitProject'
  | 'memory'
  | 'mirror'
  | 'now'
  | 'ownFolders'
  | 'projectGit'
  | 'store'
  | 'tasks'
  | 'workKey'
  | 'workspaceId'
>;

export class Projects {
  readonly engine: ProjectsEngine;
  readonly dataDir: string;
  /** The folder of the projects in the data folder. Its sub-folders are the root projects. */
  readonly root: string;
  /** The folder that holds the data home of each project on another device. */
  readonly deviceRoot: string;
  readonly repositories = new Repositories(this);
  readonly mergeLimits = { bytes: MERGE_COPY_MAX, entries: MERGE_ENTRIES_MAX };
  readonly #sync = new ProjectSync(this);
  #pollTimer: NodeJS.Timeout | undefined;

  constructor(engine: ProjectsEngine) {
    this.engine = engine;
    this.dataDir = resolve(engine.daemonOptions.dataDir);
    this.root = join(this.dataDir, 'projects');
    this.deviceRoot = join(this.dataDir, 'device-projects');
  }

  // The index.

  /** Creates the projects folder and syncs without running git. A failure is logged and left to the poll. */
  init(): void {
    try {
      mkdirSync(this.root, { recursive: true });
      attempt('Unfertige Projektordner entfernen', () => removeUnfinished(this));
      this.#sync.start();
    } catch (error) {
      logSyncFailure(error);
    }
  }

  /**
   * Updates the index from the project files, and returns the ids of the projects that changed. Files edited outside
   * the daemon are then committed in the background as `commitAs`, unless that is null.
   */
  sync({ commitAs = 'editor' }: { commitAs?: string | null } = {}): { changed: string[] } {
    return { changed: this.#sync.run(commitAs) };
  }

  /** Moves run folders that an older version left in projects to the work folders of their people. */
  moveRunFolders(): void {
    const { engine } = this;
    const { store, config } = engine;
    moveRunFolders({ store, config, projects: this, workKey: (...run) => engine.workKey(...run) });
  }

  /** Starts the poll that syncs when project files have changed. */
  watch(intervalMs = 5_000): void {
    hideMetaFolders(this).catch(logSyncFailure);
    clearInterval(this.#pollTimer);
    this.#pollTimer = setInterval(() => this.poll(), intervalMs).unref();
  }

  /** One tick of the poll. Never throws. */
  poll(): void {
    this.#sync.poll();
  }

  stop(): void {
    clearInterval(this.#pollTimer);
    this.repositories.stop();
  }

  /** The project. Throws `HttpError` 404 when it is unknown or archived. */
  mustProject(projectId: string): Project {
    const project = lookup.activeProject(this, projectId);
    if (!project) throw new HttpError(404, 'Projekt nicht gefunden');
    return project;
  }

  /** The projects from the root down to this one, archived ones included. */
  chain(projectId: string): Project[] {
    return lookup.chain(this, projectId);
  }

  /** The name of a device, for messages. */
  deviceName(deviceId: string): string {
    return lookup.deviceName(this, deviceId);
  }

  // Folders and files.

  /** The absolute folder in which runs work. For a device project this is the mirror. */
  folder(project: ProjectPlace): string {
    return paths.folder(this, project);
  }

  /**
   * The folder in which older versions kept the run folders of a project's tasks. For a device project it still has the
   * clones in which tasks work while the device is off.
   */
  tasksFolder(project: ProjectPlace): string {
    return paths.tasksFolder(this, project);
  }

  /** The existing folders outside `root` that containers mount, sorted. Creates those of device projects. */
  externalFolders(): string[] {
    return paths.externalFolders(this);
  }

  /** Call before containers mount own folders: creates the folders for git hooks that only people may create. */
  createHooksFolders(): void {
    for (const folder of this.externalFolders()) {
      attempt('Ordner für Git-Hooks anlegen', () => createHooksFolders(folder));
    }
  }

  /** The deepest folder at or above a path that no container can replace; outside all projects, the path's parent. */
  anchorOf(path: string): string {
    return paths.anchorOf(this, path);
  }

  /** The text of a meta file. Null when it is missing, a link, behind a link, too large or unreadable. */
  readMeta(path: string): string | null {
    return readMeta({ path, anchor: this.anchorOf(path) });
  }

  /** Writes a meta file without following links. Throws `HttpError` when that fails. */
  writeMeta(path: string, text: string): void {
    writeMeta({ path, anchor: this.anchorOf(path) }, text);
  }

  /** Like `writeMeta`, but returns false instead of throwing. */
  tryWriteMeta(path: string, text: string): boolean {
    return tryWriteMeta({ path, anchor: this.anchorOf(path) }, text);
  }

  /**
   * Queues a commit of all changes in the root project's repository, or only of those `files` (relative to the project
   * folder) that git sees as changed. Resolves to the hash, or to null if nothing was committed, as always for own
   * folders and device projects. Never rejects.
   */
  async commit(
    projectId: string,
    author: string,
    message: string,
    files?: readonly string[],
    options?: CommitOptions,
  ): Promise<string | null> {
    const project = lookup.activeProject(this, projectId);
    return project?.location === 'norv'
      ? this.repositories.commit(project.path, author, message, files, options)
      : null;
  }

  /** Whether a task is busy in the repository that holds the project. */
  hasBusyTask(projectId: string): boolean {
    const [root] = lookup.chain(this, projectId);
    return root !== undefined && lookup.busyProject(this, lookup.descendants(this, root.id)) !== undefined;
  }

  // Runs in a project.

  /**
   * The prompt text and the folder for a run in the project, whose answer `reader` gets. Null without a project or for
   * an archived project.
   */
  context(
    projectId: string | null | undefined,
    reader: Principal,
    run?: GitRun | null,
  ): ProjectContext | null {
    return context(this, projectId, reader, run);
  }

  /** The body of the project's `PROJECT.md`. While the file is missing or broken, that of the last valid one. */
  briefing(project: ProjectPlace): string {
    return briefing(this, project);
  }

  /** The whole text of the project's memory. While the file is missing, the last one. */
  memory(projectId: string): string {
    return metaText(this, this.mustProject(projectId), paths.MEMORY_MD);
  }

  /** Adds a fact that a person chose to the project's memory, unless the memory already contains it. */
  addToMemory(projectId: string, fact: string): void {
    addToMemory(this, projectId, fact);
  }

  /** The tool `project_note` for one agent in one project. `requester` returns the person who asks for the work. */
  noteTool(projectId: string, agent: Agent, requester?: () => string | null): McpToolDef {
    return noteTool(this, projectId, agent, requester);
  }

  /** The German reason why an agent may not write this absolute path, or null. */
  protected(path: string): string | null {
    return protectedReason(this, path);
  }

  // The project's page. Each operation throws `HttpError` 404 for an unknown or archived project.

  /** Changes header fields, the briefing or the pin. */
  change(projectId: string, patch: ProjectPatch, author = 'human', options: ChangeOptions = {}): Project {
    return change(this, projectId, patch, author, options);
  }

  /** Replaces a whole meta file. */
  writeFile(projectId: string, file: paths.MetaFileName, text: string, author?: string): Project {
    return writeProjectFile(this, projectId, file, text, author);
  }

  /** Archives the project with its sub-projects, after its queued commits. Refuses while a task in them is busy. */
  archive(projectId: string, author = 'human'): Promise<ArchivedProject> {
    // The next poll has to sync in any case. Otherwise a folder that somebody moves back before it would stay archived.
    return archive(this, projectId, author).finally(() => this.#sync.invalidate());
  }

  // Creating projects.

  /** Creates a project in the data folder, or with `macFolder` on an own folder of this machine. */
  create(values: NewProject, author = 'human'): Project {
    const { departmentId, macFolder } = values;
    if (departmentId && !this.engine.departments.has(departmentId)) {
      throw new HttpError(400, `Abteilung „${truncate(departmentId, 200)}“ gibt es nicht`);
    }
    return macFolder
      ? createExternal(this, { ...values, macFolder }, author)
      : createInDataFolder(this, values, author);
  }

  /** Whether a proposal may ask for an own folder on this machine. */
  macFolderPossible(): boolean {
    return process.platform === 'darwin' && mode() === 'local';
  }

  /** Checks a folder before it is chosen for a project. Without a device, the folder is on this machine. */
  folderInfo(path: string, deviceId: string | null): Promise<ProjectFolderCheck> {
    return deviceId ? previewDeviceFolder(this, path, deviceId) : previewOwnFolder(this, path);
  }

  // Moving and merging. Nothing waits between a plan's checks and the end of the move itself.

  /** Checks the move of a task to another project. */
  movePlan(taskId: string, targetId: string): TaskMovePlan {
    return planTaskMove(this, taskId, targetId);
  }

  /**
   * Carries out a plan. Call it directly after `movePlan`, without an `await` in between. `stored` runs in the
   * transaction of the move, so that its rows are stored with the move or not at all.
   */
  moveTask(plan: TaskMovePlan, author: string, stored?: () => void): Promise<{ commit: string | null }> {
    return moveTask(this, plan, author, stored);
  }

  /** Checks the merge of one project into another. */
  mergePlan(sourceId: string, targetId: string): Promise<ProjectMergePlan> {
    return planMerge(this, sourceId, targetId);
  }

  /** Returns the parts of a plan that its card shows. */
  mergePreview(plan: ProjectMergePlan): ProjectMergePreview {
    return previewOf(this, plan);
  }

  /** Carries out a plan. Call it as soon as `mergePlan` has resolved, without another `await`. `stored`: see `moveTask`. */
  merge(plan: ProjectMergePlan, author: string, stored?: () => void): Promise<MergeResult> {
    return merge(this, plan, author, stored);
  }
}
