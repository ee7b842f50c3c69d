/**
 * Commits the files of a task's clone in the daemon's own repository, as one commit, and pushes it to the task's
 * branch.
 *
 * Only the files count, never the agent's own commits or anything else in the clone's `.git`. The main branch is never
 * pushed, and there is no forced push.
 */

import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { staysText } from '@norv/shared/mirror-answer';
import type { NorvBranch } from '@norv/shared/records/project';
import { makeTempFolder } from '#base/files/temp-folder.ts';
import { type Identity, identityOf, SYSTEM } from '#base/git/authors.ts';
import { copyWorkTree, removeTree } from '#base/git/work-files.ts';
import { foldName } from '#base/safe-fs/index.ts';
import { NORV_BRANCH } from '#services/node/project-folders/device-git.ts';
import { changedSince, isInstalled, LIST_IGNORED } from '../mirror/stays.ts';
import { auth } from './access.ts';
import type { DeviceProject, ProjectGit } from './index.ts';
import { freeBranchName } from './prepare.ts';
import type { PrivateClone } from './private-clone.ts';
import { compareUrl, parseRemote } from './remote.ts';
import { askOrigin, type GitAccess, must } from './runner.ts';
import {
  branchOfClone,
  cloneNames,
  hasOnlyPushedCommits,
  isCloneGone,
  removeTaskClone,
  safeTaskRepo,
  tasksFolder,
} from './task-clone.ts';

const PUSH_TIMEOUT_MS = 300_000;

/** The files to commit. Installed dependencies are left out, unless the repository itself tracks them. */
const TAKEN_OVER = ['.', ':(exclude,glob)**/node_modules', ':(exclude,glob)**/node_modules/**'];

const WORKFLOWS_REFUSED =
  'GitHub lehnt Änderungen an .github/workflows über die GitHub-Verbindung ab — in den Git-Einstellungen beim Zugang „Deploy-Key“ wählen, dann „Erneut pushen“.';

/** The clone is missing or was replaced, so there is nothing to commit. */
class CloneMissing extends Error {
  constructor() {
    super('Arbeitsordner des Auftrags fehlt oder wurde durch einen Link ersetzt — nichts übernommen.');
  }
}

export async function finishRun(git: ProjectGit, projectId: string, taskId: string): Promise<string | null> {
  const project = git.deviceProject(projectId);
  if (!project) return null;
  return git.settings.exclusive(projectId, () => {
    const record = branchOfClone(git.settings.load(projectId), taskId);
    return record && commitAndPush(git, project, record);
  });
}

/**
 * Commits the clone and pushes the branch. Call it within the project's lock. Git failures do not reject: they are
 * stored with the branch and described in the returned sentence. `again` is for a retry by a person, which may push an
 * earlier commit without the clone. Returns null for a branch without a known start.
 */
export async function commitAndPush(
  git: ProjectGit,
  project: DeviceProject,
  record: NorvBranch,
  { again = false }: { again?: boolean } = {},
): Promise<string | null> {
  const { name, taskId, baseSha } = record;
  if (!baseSha) return null;
  const { settings } = git;
  try {
    let commit = record.commitSha ?? null;
    let ignored: string[] = [];
    const hasClone = branchOfClone(settings.load(project.id), taskId)?.name === name;
    // An emptied clone has only a few of the files, and the commit would delete all others.
    const onlyPush = !hasClone || record.emptied || (again && isCloneGone(git, project.id, taskId));
    if (!commit || !onlyPush) {
      if (!hasClone || !safeTaskRepo(git, project.id, taskId)) {
        settings.mutateBranch(project.id, name, { pushed: null });
        throw new CloneMissing();
      }
      ({ commit, ignored } = await commitClone(git, project, record, commit ?? baseSha));
    }
    if (commit === baseSha) {
      if (!(await hasOnlyPushedCommits(git, project.id, taskId, baseSha))) {
        return `Keine Änderungen an den Dateien, also kein Push. Im Klon auf dem Server liegt aber noch ein Stash oder ein eigener Commit — der Auftrag kann damit weiterarbeiten.`;
      }
      if (ignored.length > 0) {
        return `Keine Änderungen an Dateien, die Git aufnimmt, also kein Push. ${staysText(ignored)}.`;
      }
      settings.mutateBranch(project.id, name, { done: true });
      await cleanup(git, project.id, record);
      return `Keine Änderungen — Branch ${name} wurde nicht angelegt.`;
    }
    return await push(git, project, record, commit);
  } catch (error) {
    const message = errorText(error);
    const isAboutWorkflows = /workflow/i.test(message) && /refusing|scope/i.test(message);
    const reason = isAboutWorkflows ? WORKFLOWS_REFUSED : message;
    settings.mutateBranch(project.id, name, { error: reason });
    const sentence = `Branch ${name} konnte nicht gepusht werden: ${reason}`;
    if (error instanceof CloneMissing) return sentence;
    return `${sentence} Die Arbeit liegt auf dem Server — „Erneut pushen“ auf der Projektseite.`;
  }
}

/**
 * Commits the clone's files on top of `parent`. Returns `parent` itself when nothing has changed, with the files that
 * git ignores.
 */
async function commitClone(
  git: ProjectGit,
  project: DeviceProject,
  record: NorvBranch,
  parent: string,
): Promise<{ commit: string; ignored: string[] }> {
  const { settings } = git;
  const clone = git.privateClone(project.id);
  const folder = settings.workFolder(project.id, 'snapshot');
  try {
    await copyClone(git, project.id, record.taskId, folder);
    const { tree, ignored } = await treeOfFiles(clone, folder, parent);
    if (tree === (await must(clone.run({ args: ['rev-parse', `${parent}^{tree}`] })))) {
      return { commit: parent, ignored: await changedSince(folder, ignored, record.created) };
    }

    const author = authorOf(git, record.taskId);
    // Other people read the remote repository, so the page adds the title for those who may see it.
    const input = `${author.name} · ${record.taskId}\n\nAuftrag ${record.taskId}`;
    const args = ['commit-tree', tree, '-p', parent, '-F', '-'];
    const commit = await must(clone.run({ args, input, author }), 'commit');
    await clone.keep(record.name, commit);
    settings.mutateBranch(project.id, record.name, { commitSha: commit, pushed: null });
    return { commit, ignored: [] };
  } catch (error) {
    // Mark the branch as not pushed. Otherwise the person could mark it as done, and work that exists only in the clone
    // would be deleted.
    settings.mutateBranch(project.id, record.name, { pushed: null });
    throw error;
  } finally {
    await removeTree(folder);
  }
}

/**
 * Stores the files of a folder in the private clone, as the next state after `parent`. Returns their tree, and the files
 * and folders that git ignores.
 */
export async function treeOfFiles(
  clone: PrivateClone,
  folder: string,
  parent: string,
): Promise<{ tree: string; ignored: string[] }> {
  const indexFolder = makeTempFolder('index');
  const files = { folder, index: join(indexFolder, 'index') };
  try {
    await must(clone.run({ args: ['read-tree', parent], files }), 'read-tree');
    await must(clone.run({ args: ['add', '-A', '--', ...TAKEN_OVER], files }), 'add');
    const tree = await must(clone.run({ args: ['write-tree'], files }), 'write-tree');
    const listed = await must(clone.run({ args: [...LIST_IGNORED], files }), 'ls-files');
    return { tree, ignored: listed.split('\0').filter((path) => path && !isInstalled(path)) };
  } finally {
    rmSync(indexFolder, { recursive: true, force: true });
  }
}

/** Copies the clone's files to a new folder of the daemon's, without repositories and installed dependencies. */
export async function copyClone(
  git: ProjectGit,
  projectId: string,
  taskId: string,
  folder: string,
): Promise<void> {
  const isLeftOut = (name: string) => name === 'node_modules' || foldName(name) === '.git';
  try {
    await copyWorkTree(tasksFolder(git, projectId), cloneNames(taskId), folder, isLeftOut);
  } catch (error) {
    throw new Error(
      `Arbeitsordner des Auftrags ließ sich nicht sicher übernehmen (${errorText(error)}) — nichts übernommen`,
    );
  }
}

/** Returns the task's agent as the author, or the system if the agent no longer exists. */
function authorOf({ engine: { store } }: ProjectGit, taskId: string): Identity {
  const task = store.task(taskId);
  const agent = task?.agentId ? store.agent(task.agentId) : null;
  return agent ? identityOf(agent.name.replaceAll('\0', ' ')) : SYSTEM;
}

async function push(
  git: ProjectGit,
  project: DeviceProject,
  record: NorvBranch,
  commit: string,
): Promise<string> {
  const { engine, settings } = git;
  const { name, taskId } = record;
  const config = settings.load(project.id);
  const remote = record.remote ?? config.remote;
  if (!remote || !NORV_BRANCH.test(name)) throw new Error('Remote oder Branch ungültig');
  const access = await auth(git, project.id, config, remote);
  let branch: string;
  try {
    branch = await pushTo(git, project.id, access, record, commit);
  } finally {
    access.remove();
  }
  const pushed = engine.now().toISOString();
  const outcome = { pushed, pushedSha: commit, error: null };
  if (branch === name) settings.mutateBranch(project.id, name, outcome);
  else await addBranch(git, project.id, record, { ...outcome, name: branch, commitSha: commit });
  const actor = engine.store.task(taskId)?.agentId ?? 'system';
  engine.store.audit(actor, 'project.git.push', project.id, { branch, taskId, commit });

  const isOnline = engine.mirror.status(project.id)?.online === true;
  const start = isOnline ? '' : `${engine.projects.deviceName(project.deviceId)} ist offline — `;
  const reason = branch === name ? '' : `, weil auf ${name} inzwischen andere Commits liegen`;
  const url = compareUrl(parseRemote(remote), record.base ?? 'main', branch, git.github);
  return `${start}Ergebnis liegt auf Branch ${branch} (gepusht)${reason}.${url ? ` PR anlegen: ${url}` : ''}`;
}

/**
 * Pushes a commit to the task's branch, or to a new one if somebody else has added commits there. Returns the name of
 * the branch that has the commit now.
 */
async function pushTo(
  git: ProjectGit,
  projectId: string,
  access: GitAccess,
  { name, pushedSha }: NorvBranch,
  commit: string,
): Promise<string> {
  const clone = git.privateClone(projectId);
  const pushAs = async (branch: string) => {
    const args = ['push', '-q', access.url, `${commit}:refs/heads/${branch}`];
    await must(clone.run({ args, timeout: PUSH_TIMEOUT_MS }, access), 'push');
    return branch;
  };
  try {
    return await pushAs(name);
  } catch (error) {
    const [theirs] = (await askOrigin(access, name)).out.split('\t');
    if (!theirs || (await clone.isAncestor(theirs, commit))) throw error;
    // The branch had this commit before, and somebody has worked on from there.
    if (pushedSha === commit) return name;
    const taken = new Set(git.settings.load(projectId).branches.map((branch) => branch.name));
    const free = await freeBranchName(access, name, taken);
    if (!free) throw error;
    return await pushAs(free);
  }
}

/**
 * Adds the branch on which a task goes on, with the changed fields of its record. The earlier branch stays in the list
 * with the task's commits that it has.
 */
async function addBranch(
  git: ProjectGit,
  projectId: string,
  { name, pushed, pushedSha }: NorvBranch,
  next: Pick<NorvBranch, 'name' | 'pushed' | 'pushedSha' | 'commitSha' | 'error'> & { commitSha: string },
): Promise<void> {
  await git.privateClone(projectId).keep(next.name, next.commitSha);
  git.settings.mutate(projectId, ({ branches }) => {
    const index = branches.findIndex((branch) => branch.name === name);
    const record = branches[index];
    if (!record) return;
    const earlier = { ...record, pushed: pushed ?? next.pushed, commitSha: pushedSha, error: null };
    // The next record belongs right behind it, because the task's clone belongs to the last record of the task.
    branches.splice(index, 1, ...(pushedSha ? [earlier] : []), { ...record, ...next });
  });
}

/** Removes what the daemon keeps of a branch that is done. The branch on origin stays. */
export async function cleanup(git: ProjectGit, projectId: string, record: NorvBranch): Promise<void> {
  const { taskId, name } = record;
  const newest = git.settings.load(projectId).branches.findLast((branch) => branch.taskId === taskId);
  // The clone may have been made for a later branch of the task.
  if (newest?.name === name && !removeTaskClone(git, projectId, taskId)) {
    console.warn(
      `[norvd] Auftragsklon ${taskId} nicht weggeräumt — arbeitet darin noch etwas, oder liegt dort ein Link (nicht angefasst)`,
    );
  }
  await git.privateClone(projectId).forget(name);
}
