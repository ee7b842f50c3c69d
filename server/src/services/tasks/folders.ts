/**
 * A task's computer key and its folders.
 *
 * The run folder is the harness's working directory. Relative paths start from the work folder: the project folder if
 * the task belongs to a project, else the run folder. The run folder is always in the work folder of the computer key,
 * which only the containers of the same person or round mount. The key changes when people join or leave a round.
 */

import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import type { Project } from '@norv/shared/records/project';
import { isOwner, type Principal } from '@norv/shared/team/people';
import { foldName, statusOf, symlinkOnPath } from '#base/safe-fs/index.ts';
import { attempt } from '#db/attempt.ts';
import type { Engine } from '#engine/index.ts';
import type { ReadFolder } from '#prompts/task.ts';
import { rootAbove } from '#runtime/adapter.ts';
import { FILES_ON_DISK } from '#services/approval/policy/paths.ts';
import {
  computerKey,
  isRoundKey,
  keyUser,
  OUTSIDE_DIR,
  outsideComputerKey,
  ownerKey,
  roundComputerKey,
} from '#services/computers/keys.ts';
import { hasEarlierRunFolder, moveRunFolder } from '#services/config/run-folders.ts';
import { moveWorkFolder } from '#services/config/work-migration.ts';
import { norvTaskIn } from '#services/projects/paths.ts';
import { externalOrigin } from './markers.ts';

type WorkFoldersEngine = Pick<Engine, 'store' | 'config' | 'projects' | 'projectGit' | 'workKey'>;

export const RUN_DIR_TAMPERED =
  'Der Arbeitsordner dieses Auftrags ist eine Verknüpfung. Norvd arbeitet darin nicht weiter, der Lauf ist gestoppt.';

const FOREIGN_TASK =
  'Das ist der Laufordner eines Auftrags aus einem anderen Chat — darin liest und schreibst du nicht.';

export function taskKey(engine: WorkFoldersEngine, agentId: string, taskId: string): string {
  return engine.workKey(agentId, engine.store.taskChat(taskId), taskId);
}

/** Returns the computer key under which the task runs. For an external task this is the outside form of `key`. */
export function taskRunKey(engine: WorkFoldersEngine, agentId: string, taskId: string): string {
  const key = taskKey(engine, agentId, taskId);
  return externalOrigin(engine.store, taskId) ? outsideComputerKey(key) : key;
}

export function projectOf({ store }: Pick<Engine, 'store'>, taskId: string): Project | null {
  const projectId = store.task(taskId)?.projectId;
  return projectId && !store.projectArchived(projectId) ? store.project(projectId) : null;
}

/** Whether the project's folder lies on another device, so that tasks work in a mirror of it. */
export function isMirrored(project: Project): boolean {
  return project.location === 'external' && Boolean(project.deviceId);
}

export function runFolder(engine: WorkFoldersEngine, agentId: string, taskId: string): string {
  const keyed = keyedFolder(engine, taskRunKey(engine, agentId, taskId), taskId);
  return folderToMove(engine, agentId, taskId, keyed) ?? keyed;
}

export function workFolder(engine: WorkFoldersEngine, agentId: string, taskId: string): string {
  const project = externalOrigin(engine.store, taskId) ? null : projectOf(engine, taskId);
  const clone = project && isMirrored(project) ? engine.projectGit.resume(project.id, taskId)?.folder : null;
  return clone ?? (project && engine.projects.folder(project)) ?? runFolder(engine, agentId, taskId);
}

/** Moves the run folder to the location for the task's current key. Returns that location, even if the move failed. */
export function followKey(engine: WorkFoldersEngine, agentId: string, taskId: string): string {
  const project = projectOf(engine, taskId);
  if (project) attempt('Laufordner umziehen', () => moveRunFolder(engine, project, taskId));
  const target = keyedFolder(engine, taskRunKey(engine, agentId, taskId), taskId);
  const earlier = folderToMove(engine, agentId, taskId, target);
  if (!earlier) return target;
  try {
    if (moveWorkFolder(engine, earlier, target)) return target;
  } catch (error) {
    console.warn('[norvd] Laufordner umziehen', error);
  }
  console.warn(
    `[norvd] Laufordner ${earlier} ließ sich nicht nach ${target} umziehen — der Auftrag beginnt dort neu`,
  );
  return target;
}

export function keyedFolder({ config }: Pick<Engine, 'config'>, key: string, taskId: string): string {
  return join(config.keyWorkDir(key), 'tasks', taskId);
}

export function mountRoot(
  { config, projects }: Pick<Engine, 'config' | 'projects'>,
  agentId: string | null,
  path: string,
): string | null {
  const work = config.workAnchor(path);
  const roots = [
    ...(work && (agentId === null || work.agentId === agentId) ? [work.folder] : []),
    projects.root,
    ...projects.externalFolders(),
  ];
  const absoluteRoots = roots.map((root) => resolve(root));
  return rootAbove(resolve(path), absoluteRoots) ?? null;
}

export function runDirTampered(
  engine: Pick<Engine, 'config' | 'projects'>,
  agentId: string,
  runDir: string,
): boolean {
  const root = mountRoot(engine, agentId, runDir);
  return root !== null && symlinkOnPath(runDir, root);
}

/**
 * The project folder that an external task may read. Projects in a person's own folder are not available to external
 * tasks.
 */
export function outsideProject(engine: Pick<Engine, 'store' | 'projects'>, taskId: string): string | null {
  const project = projectOf(engine, taskId);
  const folder = project && project.location !== 'external' ? engine.projects.folder(project) : null;
  return folder && resolve(folder);
}

/** The work folders of the agent and its colleagues, for the system prompt. */
export function readFolders(
  { store, config }: Pick<Engine, 'store' | 'config'>,
  key: string,
  agentId: string,
  chatId: string | null,
): ReadFolder[] {
  const agents =
    isRoundKey(key) && chatId
      ? store.groupMembers(chatId).flatMap((member) => {
          const agent = store.archived(member.agentId) ? null : store.agent(member.agentId);
          return agent ? [agent] : [];
        })
      : store.agentsFor(store.principalOf(chatId));
  return agents.map(({ id, name }) => ({
    name,
    folder: config.keyWorkDir(computerKey(id, keyUser(key))),
    own: id === agentId,
  }));
}

export function foreignProjectTask(
  engine: Pick<Engine, 'store' | 'workPrincipal'>,
  projectFolder: string,
  taskId: string | null,
  path: string,
  principal?: Principal,
): string | null {
  const { store } = engine;
  const inProject =
    pathBelow(projectFolder, path) ?? pathBelow(FILES_ON_DISK.realpath(projectFolder) ?? projectFolder, path);
  const otherId = inProject && norvTaskIn(inProject);
  if (!otherId || (taskId !== null && otherId === foldName(taskId))) return null;
  const reader = principal ?? engine.workPrincipal(store.taskChat(taskId), taskId);
  const other = store.task(otherId);
  const mayRead = other ? store.inContext(other.chatId, reader) : isOwner(reader);
  return mayRead ? null : FOREIGN_TASK;
}

/** Returns the path relative to the folder, or null if the path is outside it. */
function pathBelow(folder: string, path: string): string | null {
  const below = relative(folder, resolve(folder, path));
  return below === '..' || below.startsWith(`..${sep}`) || isAbsolute(below) ? null : below;
}

/** Returns an existing run folder at an earlier place, unless the target already exists. */
function folderToMove(
  engine: WorkFoldersEngine,
  agentId: string,
  taskId: string,
  target: string,
): string | null {
  if (statusOf(target)) return null;
  return earlierFolders(engine, agentId, taskId).find((folder) => statusOf(folder)) ?? null;
}

/**
 * Returns the locations from which a run folder may be moved. Folders are not moved from a person's area to a round, or
 * from a round to a member, because they may contain files that the new readers must not see.
 */
function earlierFolders(engine: WorkFoldersEngine, agentId: string, taskId: string): string[] {
  const { store, config } = engine;
  const key = taskKey(engine, agentId, taskId);
  if (externalOrigin(store, taskId)) {
    // Older versions ran external tasks in the work folder of the task's person.
    const interim = join(config.keyWorkDir(key), OUTSIDE_DIR, 'tasks', taskId);
    return projectOf(engine, taskId) ? [interim] : [keyedFolder(engine, key, taskId), interim];
  }
  const chatId = store.taskChat(taskId);
  const lostItsPeople = chatId !== null && store.isRound(chatId) && ownerKey(key);
  return [
    ...(lostItsPeople ? [keyedFolder(engine, roundComputerKey(agentId, chatId), taskId)] : []),
    ...inProjectFolder(engine, taskId),
  ];
}

/** The place in its project where an older version kept the run folder, if the folder could not be moved yet. */
function inProjectFolder(engine: WorkFoldersEngine, taskId: string): string[] {
  const project = projectOf(engine, taskId);
  if (!project || !hasEarlierRunFolder(engine, project, taskId)) return [];
  return [join(engine.projects.tasksFolder(project), taskId)];
}
