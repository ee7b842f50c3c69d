/** People's actions on the branches of tasks: check out, push again, mark as done. */

import type { BranchAction } from '@norv/shared/api/projects';
import { listed } from '@norv/shared/mirror-answer';
import type { NorvBranch, ProjectGitInfo } from '@norv/shared/records/project';
import { HttpError } from '#base/http-error.ts';
import { cleanup, commitAndPush } from './commit.ts';
import type { DeviceProject, ProjectGit } from './index.ts';
import { info } from './info.ts';
import { filesOnlyInClone, hasOwnCommits } from './task-clone.ts';

export async function branchAction(
  git: ProjectGit,
  project: DeviceProject,
  name: string,
  action: BranchAction,
  discard: boolean,
): Promise<{ info: ProjectGitInfo; message: string }> {
  return git.settings.exclusive(project.id, async () => {
    const { branches } = git.settings.load(project.id);
    const record = branches.find((branch) => branch.name === name && !branch.done);
    if (!record) throw new HttpError(404, 'Branch nicht gefunden');
    const message = await carryOut(git, project, record, action, discard);
    return { info: info(git, project.id), message };
  });
}

async function carryOut(
  git: ProjectGit,
  project: DeviceProject,
  record: NorvBranch,
  action: BranchAction,
  discard: boolean,
): Promise<string> {
  if (action === 'checkout') return checkout(git, project, record);
  // Look into the clone first. Nothing may take time between the check for a busy task and the removal of the clone.
  const loses = action === 'done' && !discard;
  const losesCommits = loses && (await hasOwnCommits(git, project.id, record));
  const lostFiles = loses ? await filesOnlyInClone(git, project.id, record) : [];
  // The clone belongs to the running task.
  if (git.engine.tasks.busy(record.taskId)) {
    throw new HttpError(409, 'Der Auftrag läuft gerade — erst danach.');
  }
  if (action === 'push') return (await commitAndPush(git, project, record, { again: true })) ?? '';
  if (losesCommits) {
    throw new HttpError(
      409,
      'Im Klon auf dem Server liegt noch ein Stash oder ein eigener Commit, den es sonst nirgends gibt — „Erledigt“ würde ihn verwerfen.',
    );
  }
  if (lostFiles.length > 0) {
    throw new HttpError(
      409,
      `Nur im Klon auf dem Server liegt, weil Git es ignoriert: ${listed(lostFiles)} — „Erledigt“ würde es verwerfen.`,
    );
  }
  return markDone(git, project, record, discard);
}

async function checkout(git: ProjectGit, project: DeviceProject, record: NorvBranch): Promise<string> {
  const { computer, projects, store } = git.engine;
  const { name, pushed } = record;
  if (!pushed) throw new HttpError(409, 'Der Branch ist noch nicht gepusht.');
  const node = computer?.node(project.deviceId);
  if (!node?.hello.mirror || node.closed) {
    throw new HttpError(409, `${projects.deviceName(project.deviceId)} ist gerade nicht verbunden.`);
  }
  const { ok, reason } = await node.gitCheckout(project.path, name);
  if (!ok) throw new HttpError(409, `Am Mac nicht ausgecheckt: ${reason}`);
  store.audit('human', 'project.git.checkout', project.id, { branch: name });
  return `${name} ist am Mac ausgecheckt.`;
}

async function markDone(
  git: ProjectGit,
  project: DeviceProject,
  record: NorvBranch,
  discard: boolean,
): Promise<string> {
  const { name, pushed } = record;
  if (!pushed && !discard) {
    throw new HttpError(409, 'Der Branch ist nicht gepusht — „Erledigt“ würde die Arbeit verwerfen.');
  }
  // Stay synchronous until the clone is removed. Otherwise the task could start in it again.
  git.settings.mutateBranch(project.id, name, { done: true });
  await cleanup(git, project.id, record);
  git.engine.store.audit('human', 'project.git.done', project.id, { branch: name, discarded: !pushed });
  return pushed ? `${name} abgehakt.` : `${name} verworfen.`;
}
