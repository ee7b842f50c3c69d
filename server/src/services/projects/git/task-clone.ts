/**
 * The clone in which a task works, `tasks/<task>/repo` of the data home.
 *
 * Agents can replace everything in there, so the daemon runs no git in it, follows no link to it, and copies its files
 * before git reads them.
 */

import { lstatSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { NorvBranch } from '@norv/shared/records/project';
import {
  mkdirSafely,
  placeSafely,
  readDirSafely,
  readInside,
  realPath,
  removeInside,
  statusOf,
  symlinkOnPath,
} from '#base/safe-fs/index.ts';
import { shortTimeText } from '#base/time/berlin-time.ts';
import { trashDir } from '#services/config/layout.ts';
import { isPlainFile } from '../mirror/transfer.ts';
import { cardPath, pathOf } from '../move/entries.ts';
import type { GitRun } from '../types.ts';
import type { ProjectGit } from './index.ts';
import type { GitConfig } from './settings.ts';

/** The entries of a repository that name commits. Where git keeps them in `reftable` instead, none can be read. */
const REFERENCES: ReadonlySet<string> = new Set(['HEAD', 'packed-refs', 'refs']);
const REFERENCES_MAX = 1000;
const REFERENCES_MAX_BYTES = 1_000_000;
const HASH_OF_LINE = /^[0-9a-f]{40}(?:[0-9a-f]{24})?\b/gm;

/** The names of the clone below the folder `tasks`, which no container can replace. */
export function cloneNames(taskId: string): [string, string] {
  return [taskId, 'repo'];
}

export function tasksFolder(git: ProjectGit, projectId: string): string {
  return join(git.home(projectId), 'tasks');
}

/** The path of a task's clone; null when it is missing, or when a link stands at its place or on the way there. */
export function safeTaskRepo(git: ProjectGit, projectId: string, taskId: string): string | null {
  const steps = [projectId, 'tasks', ...cloneNames(taskId)];
  const root = git.engine.projects.deviceRoot;
  const path = join(root, ...steps);
  try {
    const isReal = [2, 3, 4].every((count) => lstatSync(join(root, ...steps.slice(0, count))).isDirectory());
    return isReal && realPath(path) === join(realPath(root), ...steps) ? path : null;
  } catch {
    return null;
  }
}

/** Whether the clone no longer exists. Anything but a folder in its place, or a link on the way, has no work either. */
export function isCloneGone(git: ProjectGit, projectId: string, taskId: string): boolean {
  const tasks = tasksFolder(git, projectId);
  const clone = join(tasks, ...cloneNames(taskId));
  return symlinkOnPath(clone, tasks) || !statusOf(clone)?.isDirectory();
}

/**
 * Returns the branch for which the task's clone was made, which is always the newest one. Null if that branch is done.
 */
export function branchOfClone({ branches }: GitConfig, taskId: string): NorvBranch | null {
  const newest = branches.findLast((record) => record.taskId === taskId);
  return newest && !newest.done ? newest : null;
}

export function resume(git: ProjectGit, projectId: string, taskId: string): GitRun | null {
  const record = branchOfClone(git.settings.load(projectId), taskId);
  if (!record || !git.deviceProject(projectId)) return null;
  const folder = safeTaskRepo(git, projectId, taskId);
  return folder === null ? null : gitRun(folder, record);
}

/** Describes a run in the clone of a branch. The task may go on weeks after the branch was created. */
export function gitRun(
  folder: string,
  { name: branch, base = 'main', created }: Pick<NorvBranch, 'name' | 'base' | 'created'>,
): GitRun {
  const note = `Du arbeitest in ${folder}, einem eigenen Git-Klon, auf Branch ${branch}. Er beginnt beim Stand von origin/${base} vom ${shortTimeText(new Date(created))}, weil der Rechner des Nutzers da offline und origin weiter war; was seitdem dazukam, fehlt hier. Nichts davon landet direkt in seiner Arbeitskopie: Norvd übernimmt nach dem Lauf den Stand deiner Dateien als Commit auf ${branch}, pusht ihn und der Nutzer bekommt einen PR-Link. Du kannst nicht pushen; eigene Commits sind möglich, zählen aber nicht — maßgeblich ist der Dateistand am Ende.`;
  return { folder, branch, base, note };
}

/** Removes the task's clone; true when it is gone or never was there. Never touches what a link leads to. */
export function removeTaskClone(git: ProjectGit, projectId: string, taskId: string): boolean {
  const anchor = tasksFolder(git, projectId);
  try {
    const path = join(anchor, ...cloneNames(taskId));
    const { status } = removeInside(path, anchor, trashDir(git.engine.projects.dataDir));
    return status === 'removed' || status === 'missing';
  } catch {
    return false;
  }
}

/** Replaces the task's earlier clone with the prepared one. Synchronous, and follows no link. */
export function placeClone(git: ProjectGit, projectId: string, taskId: string, prepared: string): string {
  const anchor = tasksFolder(git, projectId);
  mkdirSync(anchor, { recursive: true });
  if (!mkdirSafely(anchor, [taskId])) throw new Error('Laufordner des Auftrags ist kein echter Ordner');
  if (!removeTaskClone(git, projectId, taskId)) {
    throw new Error(
      'Alter Auftragsklon ließ sich nicht wegräumen (arbeitet darin noch etwas, oder ist dort ein Link?)',
    );
  }
  placeSafely(prepared, anchor, cloneNames(taskId));
  const folder = safeTaskRepo(git, projectId, taskId);
  if (!folder) throw new Error('Auftragsklon liegt nicht, wo er soll');
  return folder;
}

/**
 * Whether the git host has every commit to which the clone's branches, tags and stash lead. `pushed` is the newest
 * commit of the task's branch on the git host. The clone's branches `ignored` don't count.
 */
export async function hasOnlyPushedCommits(
  git: ProjectGit,
  projectId: string,
  taskId: string,
  pushed: string,
  ignored: readonly string[] = [],
): Promise<boolean> {
  const tips = tipsOfClone(git, projectId, taskId);
  if (!tips) return false;
  const tasks = tasksFolder(git, projectId);
  for (const branch of ignored) {
    const file = join(tasks, ...cloneNames(taskId), '.git/refs/heads', branch);
    tips.delete(String(readInside(file, tasks, tasks, REFERENCES_MAX_BYTES)).trim());
  }
  // Git fails if the private clone lacks one of the commits.
  const args = ['rev-list', '--max-count=1', ...tips, '--not', pushed, '--branches'];
  const { ok, out } = await git.privateClone(projectId).run({ args });
  return ok && out === '';
}

/**
 * Whether the clone of a pushed branch has a stash or commits on other branches that exist nowhere else. Commits on the
 * branch itself don't count, because the files to which they lead were pushed.
 */
export async function hasOwnCommits(
  git: ProjectGit,
  projectId: string,
  record: NorvBranch,
): Promise<boolean> {
  const { name, taskId, emptied, pushed, pushedSha } = record;
  const config = git.settings.load(projectId);
  const hasClone = branchOfClone(config, taskId)?.name === name && !emptied;
  if (!hasClone || !pushed || !pushedSha || isCloneGone(git, projectId, taskId)) return false;
  // In the clone, the branch keeps its first name if the task had to go on under another one on origin.
  const names = config.branches.filter((branch) => branch.taskId === taskId).map((branch) => branch.name);
  return !(await hasOnlyPushedCommits(git, projectId, taskId, pushedSha, names));
}

/** Returns the files that the task's result cards name, as paths in its clone. */
export function pathsOnCards({ engine: { store } }: ProjectGit, projectId: string, taskId: string): string[] {
  const cards = store.resultCardsInProjects([projectId]).filter((card) => card.taskId === taskId);
  return cards.flatMap(({ files }) => files.flatMap((file) => cardPath(pathOf(file))?.join('/') ?? []));
}

/** Returns the files of the task's result cards that exist only in the clone, because git ignores them. */
export async function filesOnlyInClone(
  git: ProjectGit,
  projectId: string,
  { name, taskId, commitSha }: NorvBranch,
): Promise<string[]> {
  const clone = safeTaskRepo(git, projectId, taskId);
  if (!clone || !commitSha || branchOfClone(git.settings.load(projectId), taskId)?.name !== name) return [];
  const files = pathsOnCards(git, projectId, taskId).filter((path) => isPlainFile(clone, path));
  if (files.length === 0) return [];
  const args = ['ls-tree', '-r', '-z', '--name-only', commitSha, '--', ...files];
  const { out } = await git.privateClone(projectId).run({ args });
  const committed = new Set(out.split('\0'));
  return [...new Set(files)].filter((path) => !committed.has(path));
}

/** The commits that the clone's branches, tags and stash name. Null if they can't be read or are too many. */
function tipsOfClone(git: ProjectGit, projectId: string, taskId: string): Set<string> | null {
  const tasks = tasksFolder(git, projectId);
  const repository = [...cloneNames(taskId), '.git'];
  const entriesIn = (folder: string[]) =>
    readDirSafely(tasks, folder)?.map(({ name, kind }) => ({ path: [...folder, name], kind }));
  const waiting = entriesIn(repository)?.filter(({ path }) => REFERENCES.has(path.at(-1) ?? ''));
  const tips = new Set<string>();
  for (let entry = waiting?.pop(); waiting && entry; entry = waiting.pop()) {
    const { path, kind } = entry;
    if (kind === 'dir') {
      waiting.push(...(entriesIn(path) ?? []));
      if (waiting.length + tips.size > REFERENCES_MAX) return null;
      continue;
    }
    const text = readInside(join(tasks, ...path), tasks, tasks, REFERENCES_MAX_BYTES);
    if (!text) return null;
    for (const [hash] of text.toString().matchAll(HASH_OF_LINE)) tips.add(hash);
  }
  return tips.size > 0 && tips.size <= REFERENCES_MAX ? tips : null;
}
