/**
 * Removes the files of tasks' clones a week after their branches were pushed, and makes a clone anew when its task goes
 * on. A clone in which the agent has made commits or a stash of its own stays as it is, so only files that the repository
 * ignores are lost. Those that the task's result cards name stay at their place.
 */

import { cpSync, mkdirSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { NorvBranch } from '@norv/shared/records/project';
import { isUnfinished } from '@norv/shared/tasks';
import { grantTree } from '#base/files/container-access.ts';
import { spareBytes } from '#base/files/free-space.ts';
import { removeTree } from '#base/git/work-files.ts';
import { run as runProgram } from '#base/processes/run-program.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import type { GitRun } from '../types.ts';
import { copyClone, treeOfFiles } from './commit.ts';
import type { ProjectGit } from './index.ts';
import { must, run } from './runner.ts';
import {
  branchOfClone,
  hasOnlyPushedCommits,
  pathsOnCards,
  placeClone,
  resume,
  safeTaskRepo,
} from './task-clone.ts';

const WEEK_MS = 7 * 24 * 3_600_000;

/** Empties the clones of all projects that nobody has needed for a week. Failures are only logged. */
export async function emptyOldClones(git: ProjectGit): Promise<void> {
  const { deviceRoot } = git.engine.projects;
  const projectIds = statusOf(deviceRoot) ? readdirSync(deviceRoot) : [];
  for (const projectId of projectIds.filter((id) => git.deviceProject(id))) {
    for (const { name } of git.settings.load(projectId).branches.filter((record) => isDue(git, record))) {
      await git.settings
        .exclusive(projectId, () => emptyClone(git, projectId, name))
        .catch((error) => console.warn(`[norvd] Auftragsklon von ${name} nicht geleert`, errorText(error)));
    }
  }
}

/**
 * Returns the clone in which the task is already working, or null. Unlike `resume`, it first restores the files of an
 * emptied clone, and rejects if that fails.
 */
export async function continueRun(
  git: ProjectGit,
  projectId: string,
  taskId: string,
): Promise<GitRun | null> {
  const isEmptied = () => Boolean(branchOfClone(git.settings.load(projectId), taskId)?.emptied);
  if (isEmptied()) {
    await git.settings.exclusive(projectId, async () => {
      const record = branchOfClone(git.settings.load(projectId), taskId);
      if (record?.emptied) await refillClone(git, projectId, record);
    });
  }
  return resume(git, projectId, taskId);
}

function isDue({ engine }: ProjectGit, { taskId, done, emptied, error, ...record }: NorvBranch): boolean {
  const { pushed, pushedSha, commitSha } = record;
  if (done || emptied || error || !pushed || !commitSha || pushedSha !== commitSha) return false;
  const task = engine.store.task(taskId);
  const isEnded = !task || !isUnfinished(task);
  return isEnded && !engine.tasks.busy(taskId) && engine.now().getTime() - Date.parse(pushed) > WEEK_MS;
}

async function emptyClone(git: ProjectGit, projectId: string, name: string): Promise<void> {
  const { settings, engine } = git;
  const find = () => settings.load(projectId).branches.find((branch) => branch.name === name);
  const record = find();
  const commit = record?.commitSha;
  if (!record || !commit || !isDue(git, record)) return;
  const { taskId } = record;
  const folder = safeTaskRepo(git, projectId, taskId);
  // The clone may belong to a later branch of the task.
  if (branchOfClone(settings.load(projectId), taskId)?.name !== name || !folder) return;

  const snapshot = settings.workFolder(projectId, 'snapshot');
  const kept = settings.workFolder(projectId, 'prepare');
  try {
    // Comparing needs a copy of the files, because agents can change the clone at any moment.
    if ((await sizeOf(folder)) > spareBytes(git.home(projectId))) return;
    await copyClone(git, projectId, taskId, snapshot);
    const clone = git.privateClone(projectId);
    const { tree } = await treeOfFiles(clone, snapshot, commit);
    if (tree !== (await must(clone.run({ args: ['rev-parse', `${commit}^{tree}`] })))) return;

    mkdirSync(kept, { mode: 0o700 });
    for (const path of pathsOnCards(git, projectId, taskId)) {
      if (!statusOf(join(snapshot, path))?.isFile()) continue;
      mkdirSync(dirname(join(kept, path)), { recursive: true });
      cpSync(join(snapshot, path), join(kept, path));
    }
    await grantTree(kept);
    if (!(await hasOnlyPushedCommits(git, projectId, taskId, commit))) return;
    const current = find();
    if (!current || !isDue(git, current)) return;
    // If the daemon ends after this line, the next run only makes a complete clone anew.
    settings.mutateBranch(projectId, name, { emptied: engine.now().toISOString() });
    placeClone(git, projectId, taskId, kept);
  } finally {
    await removeTree(snapshot);
    await removeTree(kept);
  }
}

/** Makes the clone anew from the daemon's latest commit, on the same branch, and keeps the files that are still there. */
async function refillClone(git: ProjectGit, projectId: string, record: NorvBranch): Promise<void> {
  const { name, taskId, base, baseSha } = record;
  const prepared = git.settings.workFolder(projectId, 'prepare');
  const inClone = (args: readonly string[], fromFolder = false) =>
    must(run({ folder: prepared }, { args, fromFolder }), 'clone');
  try {
    if (safeTaskRepo(git, projectId, taskId)) await copyClone(git, projectId, taskId, prepared);
    else mkdirSync(prepared, { mode: 0o700 });
    await inClone(['init', '-q']);
    const ref = `refs/${name}:refs/heads/${name}`;
    await inClone(['fetch', '-q', '--no-tags', git.privateClone(projectId).folder, ref], true);
    if (base && baseSha) await inClone(['update-ref', `refs/heads/${base}`, baseSha]);
    await inClone(['checkout', '-q', '-f', name]);
    await grantTree(prepared);
    placeClone(git, projectId, taskId, prepared);
    git.settings.mutateBranch(projectId, name, { emptied: null });
  } finally {
    await removeTree(prepared);
  }
}

/** The space that a folder takes, in bytes. */
async function sizeOf(folder: string): Promise<number> {
  const { out } = await runProgram('du', ['-sk', folder], { timeout: 10 * 60_000 });
  return Number.parseInt(out, 10) * 1024 || 0;
}
