/**
 * Git for projects whose folder lies on a person's own computer, so that work goes on while that computer is off.
 *
 * The owner gives the project access to its git host and switches this on. When the device is off and origin has moved on,
 * a task works in a clone of its own. After the run its files become one commit on a `norv/` branch, which is pushed.
 *
 * The main branch is never pushed and nothing is forced. Credentials reach only the daemon's own git processes. The remote
 * comes from the device or from the owner, never from a folder that agents can write.
 *
 * Keep in mind:
 * - Agents can write the clone of a task, so the daemon runs no git in it: `commitAndPush` copies the files first, and
 *   the private clone in `git/` of the data home makes the commit.
 * - Everything that changes `git.json` or uses the private clone runs in `settings.exclusive`, which is not re-entrant.
 * - Credentials come only from `auth` and are removed after each command, and an error text of git passes through
 *   `clean` before it is stored or shown.
 * - Tests use `test/fakes/services/git-host.ts`, a host that is reached over `ssh` and as GitHub.
 */

import { join } from 'node:path';
import type { BranchAction } from '@norv/shared/api/projects';
import type { NorvBranch, ProjectGitInfo } from '@norv/shared/records/project';
import { HttpError } from '#base/http-error.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import type { Engine } from '#engine/index.ts';
import { isOnDevice } from '../paths.ts';
import type { GitRun } from '../types.ts';
import { branchAction } from './branches.ts';
import { finishRun } from './commit.ts';
import { info } from './info.ts';
import { PrivateClone } from './private-clone.ts';
import { GITHUB, type GitHubOrigins } from './remote.ts';
import { GitSettings } from './settings.ts';
import { change, check, createDeployKey, type GitPatch } from './setup.ts';
import { resume } from './task-clone.ts';

type GitEngine = Pick<
  Engine,
  'apps' | 'computer' | 'emit' | 'mirror' | 'now' | 'projects' | 'store' | 'tasks' | 'vault'
>;

export type DeviceProject = ProjectPlace & { deviceId: string };

export class ProjectGit {
  readonly engine: GitEngine;
  readonly github: GitHubOrigins;
  readonly settings: GitSettings;

  constructor(engine: GitEngine, github: GitHubOrigins = GITHUB) {
    this.engine = engine;
    this.github = github;
    this.settings = new GitSettings(engine);
  }

  // Runs of tasks.

  /**
   * Returns the clone in which the task is already working, or null. Reads one small file. An old clone may have only the
   * files of the task's cards: use `continueRun` before a run.
   */
  resume(projectId: string, taskId: string): GitRun | null {
    return resume(this, projectId, taskId);
  }

  /**
   * Call after a run that worked in a clone: commits the clone and pushes its branch. Returns a sentence for the task's
   * chat, or null.
   */
  finishRun(projectId: string, taskId: string): Promise<string | null> {
    return finishRun(this, projectId, taskId);
  }

  /** The project's branches that are pushed and not yet marked as done. */
  openBranches(projectId: string): NorvBranch[] {
    return this.settings.load(projectId).branches.filter(({ pushed, done }) => pushed && !done);
  }

  // The project's page. Each operation throws `HttpError` for a project that is not on another device.

  info(projectId: string): ProjectGitInfo {
    this.#mustProject(projectId);
    return info(this, projectId);
  }

  async change(projectId: string, patch: GitPatch): Promise<ProjectGitInfo> {
    this.#mustProject(projectId);
    return change(this, projectId, patch);
  }

  /** Creates a new key pair, and stores the private key in the vault. */
  async createDeployKey(projectId: string): Promise<ProjectGitInfo> {
    return createDeployKey(this, projectId, this.#mustProject(projectId).name);
  }

  /** Tests the access and stores the result. */
  async check(projectId: string): Promise<ProjectGitInfo> {
    this.#mustProject(projectId);
    return check(this, projectId);
  }

  /** Runs a person's action on a branch. `discard` deletes the work of a branch that was never pushed. */
  async branchAction(
    projectId: string,
    branch: string,
    action: BranchAction,
    { discard = false }: { discard?: boolean } = {},
  ): Promise<{ info: ProjectGitInfo; message: string }> {
    return branchAction(this, this.#mustProject(projectId), branch, action, discard);
  }

  // For the files of this folder.

  /** The project, also an archived one. Null unless its folder lies on another device. */
  deviceProject(projectId: string): DeviceProject | null {
    const project = this.engine.store.project(projectId);
    return project && isOnDevice(project) ? project : null;
  }

  /** The data home of a project. */
  home(projectId: string): string {
    return join(this.engine.projects.deviceRoot, projectId);
  }

  privateClone(projectId: string): PrivateClone {
    return new PrivateClone(this.home(projectId));
  }

  #mustProject(projectId: string): DeviceProject & { name: string } {
    const project = this.engine.projects.mustProject(projectId);
    if (!isOnDevice(project)) {
      throw new HttpError(400, 'Git-Zugang gibt es nur für Projekte mit einem Ordner auf einem Gerät.');
    }
    return project;
  }
}
