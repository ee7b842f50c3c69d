/**
 * Prepares a separate clone for a run. That needs a device that is off, whose folder was clean at the last sync, and
 * new commits on origin. Otherwise the run works in the mirror.
 */

import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import type { NorvBranch } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { grantTree } from '#base/files/container-access.ts';
import { HASH } from '#base/git/shared-repository.ts';
import { removeTree } from '#base/git/work-files.ts';
import { slugify } from '#services/config/slug.ts';
import { NORV_BRANCH } from '#services/node/project-folders/device-git.ts';
import type { GitRun } from '../types.ts';
import { accessKind, auth } from './access.ts';
import type { ProjectGit } from './index.ts';
import { baseBranch, isAccessProven } from './info.ts';
import { askOrigin, type GitAccess, must, run } from './runner.ts';
import { gitRun, placeClone, resume } from './task-clone.ts';

const NAMES_MAX = 19;

/**
 * Prepares a clone for a run that starts while the device is off. Null means that the run works in the mirror. Never
 * rejects.
 */
export async function prepareRun(
  git: ProjectGit,
  projectId: string,
  taskId: string,
): Promise<GitRun | { error: string } | null> {
  const started = resume(git, projectId, taskId);
  if (started) return started;
  const { store } = git.engine;
  const head = git.deviceProject(projectId) && cleanHead(git, projectId, taskId);
  const task = store.task(taskId);
  const agent = task?.agentId ? store.agent(task.agentId) : null;
  if (!head || !task || !agent) return null;
  try {
    return await git.settings.exclusive(projectId, () => prepareClone(git, projectId, { task, agent, head }));
  } catch (error) {
    return { error: errorText(error) };
  }
}

/**
 * Returns the device's commit if neither its folder nor the mirror has changes that are missing on origin; otherwise
 * null.
 */
function cleanHead({ engine }: ProjectGit, projectId: string, taskId: string): string | null {
  const status = engine.mirror.status(projectId);
  if (!status?.git || status.pending > 0 || engine.mirror.busyFor(projectId, taskId)) return null;
  const { head, dirty, ahead } = status.git;
  return head && HASH.test(head) && !dirty && ahead === 0 ? head : null;
}

async function prepareClone(
  git: ProjectGit,
  projectId: string,
  { task, agent, head }: { task: Task; agent: Agent; head: string },
): Promise<GitRun | null> {
  const config = git.settings.load(projectId);
  const { remote, offlineGit } = config;
  if (!offlineGit || !remote) return null;
  if (!isAccessProven(config, accessKind(git, projectId, config, remote))) return null;
  const base = baseBranch(git, projectId, config);
  if (!(await isBranchName(base))) return null;

  const access = await auth(git, projectId, config, remote);
  const prepared = git.settings.workFolder(projectId, 'prepare');
  try {
    const clone = git.privateClone(projectId);
    const baseSha = await clone.fetch(access, base);
    if (baseSha === head || !(await clone.isAncestor(head, baseSha))) return null;
    const taken = new Set(config.branches.map(({ name }) => name));
    const branch = await freeBranchName(access, branchStem(agent.slug, task.id), taken);
    if (!branch) return null;

    const options = ['--no-local', '--no-hardlinks', '--single-branch', `--branch=${base}`];
    const args = ['clone', '-q', ...options, clone.folder, prepared];
    await must(run({ folder: git.home(projectId) }, { args, fromFolder: true }), 'clone');
    await must(run({ folder: prepared }, { args: ['remote', 'remove', 'origin'] }), 'clone');
    await must(run({ folder: prepared }, { args: ['switch', '-q', '-c', branch] }), 'clone');
    // Grant the rights before the move, so that replacing the old clone is synchronous.
    await grantTree(prepared);
    await clone.keep(branch, baseSha);
    const folder = placeClone(git, projectId, task.id, prepared);
    const record: NorvBranch = {
      name: branch,
      taskId: task.id,
      agent: agent.name,
      title: task.title,
      created: git.engine.now().toISOString(),
      pushed: null,
      done: false,
      error: null,
      base,
      baseSha,
      commitSha: null,
      remote,
    };
    git.settings.mutate(projectId, (saved) => {
      saved.branches = [...saved.branches.filter(({ name }) => name !== branch), record];
    });
    return gitRun(folder, record);
  } finally {
    access.remove();
    await removeTree(prepared);
  }
}

/**
 * Whether git accepts the name for a branch. The name comes from the device, and git would treat some names as an
 * option or a pattern.
 */
async function isBranchName(name: string): Promise<boolean> {
  const { ok, out } = await run({ folder: '/' }, { args: ['check-ref-format', '--branch', name] });
  return ok && out === name;
}

function branchStem(agentSlug: string, taskId: string): string {
  const agentPart = slugify(agentSlug).replace(/[^a-z0-9-]/g, '') || 'agent';
  const taskPart = taskId.replace(/^tsk_/, '').slice(-6).toLowerCase();
  return `norv/${agentPart}-${taskPart}`;
}

/** The first name that neither the project nor origin has used; null when there is none. */
export async function freeBranchName(
  access: GitAccess,
  stem: string,
  taken: ReadonlySet<string>,
): Promise<string | null> {
  if (!NORV_BRANCH.test(stem)) return null;
  for (let number = 1; number <= NAMES_MAX; number++) {
    const name = number === 1 ? stem : `${stem}-${number}`;
    if (!taken.has(name) && !(await askOrigin(access, name)).out) return name;
  }
  return null;
}
