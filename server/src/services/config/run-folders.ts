import { join, relative } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { readDirSafely, realPath, rmdirSafely, statusOf } from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import type { Engine } from '#engine/index.ts';
import { isRoundKey, keyUser } from '#services/computers/keys.ts';
import { freePlace } from './archive.ts';
import { type AnchoredPath, moveEntry } from './work-migration.ts';

/*
 * Moves the run folders of tasks out of the projects, where older versions kept them, to the work folders of their
 * people. Everybody's agents can read a project, so nothing private may lie there.
 *
 * Runs at every start and before each run of a task, because a project's disk may be missing at a start. Every entry
 * moves on its own, so an interrupted move simply continues the next time.
 */

type WithProjects = Pick<Engine, 'store' | 'config' | 'projects' | 'workKey'>;

/** The clone of a device project, which stays where it is. It contains only the project's files. */
const CLONE = 'repo';

/** Moves the run folders of all projects. Returns how many have left their project. */
export function moveRunFolders(
  engine: WithProjects,
  log = (message: string) => console.log(`[norvd] ${message}`),
): number {
  const { store, projects } = engine;
  let moved = 0;
  for (const place of store.projectPlaces()) {
    const folder = projects.tasksFolder(place);
    if (!statusOf(folder)) continue;
    try {
      const entries = listed({ path: folder, anchor: projects.anchorOf(folder) });
      for (const { name, kind } of entries ?? []) {
        if (kind === 'other') log(`Laufordner: ${join(folder, name)} ist kein Ordner und bleibt, wo er ist`);
        else if (moveRunFolder(engine, place, name, log)) moved++;
      }
      if (!entries) log(`Laufordner: ${folder} ist eine Verknüpfung und bleibt, wo er ist`);
      else if (!place.deviceId) removeEmpty({ path: folder, anchor: projects.anchorOf(folder) });
    } catch (error) {
      log(`Laufordner: ${folder} übersprungen (${errorText(error)})`);
    }
  }
  if (moved > 0) log(`Laufordner: ${moved} aus Projekten in die Arbeitsordner ihrer Menschen umgezogen`);
  return moved;
}

/** Whether a project still has a run folder of this task from an older version. */
export function hasEarlierRunFolder(
  { projects }: Pick<Engine, 'projects'>,
  place: ProjectPlace,
  taskId: string,
): boolean {
  const path = join(projects.tasksFolder(place), taskId);
  if (!statusOf(path)?.isDirectory()) return false;
  return !place.deviceId || (listed({ path, anchor: projects.anchorOf(path) }) ?? []).some(isNoClone);
}

/** Moves what a project has of a task's run folder. Returns false if there is nothing to move. */
export function moveRunFolder(
  engine: WithProjects,
  place: ProjectPlace,
  taskId: string,
  log = (message: string) => console.log(`[norvd] ${message}`),
): boolean {
  const { config, projects } = engine;
  const path = join(projects.tasksFolder(place), taskId);
  const from = { path, anchor: projects.anchorOf(path) };
  const isFolder = statusOf(path)?.isDirectory() === true;
  if (isFolder && !hasEarlierRunFolder(engine, place, taskId)) return false;

  const isWanted = place.deviceId ? isNoClone : () => true;
  const home = homeOf(engine, taskId);
  if (home && isFolder) {
    const isWhole = !statusOf(home.path) && !place.deviceId;
    if (isWhole && moveEntry(engine, from, home)) return true;
    merge(engine, from, home, isWanted);
    if (!hasEarlierRunFolder(engine, place, taskId)) return true;
    log(`Laufordner: Was in ${path} schon woanders liegt, kommt ins Archiv`);
  }
  const archive = { path: freePlace(config, taskId), anchor: config.root };
  if (isFolder) merge(engine, from, archive, isWanted);
  else moveEntry(engine, from, archive);
  return true;
}

/** The place of a task's run folder; null if nobody is left to whom the task belongs. */
function homeOf(engine: WithProjects, taskId: string): AnchoredPath | null {
  const { store, config } = engine;
  const task = store.taskHead(taskId);
  if (!task?.agentId) return null;
  const key = engine.workKey(task.agentId, task.chatId, taskId);
  if (!isRoundKey(key) && !store.user(keyUser(key))) return null;
  const path = join(config.keyWorkDir(key), 'tasks', taskId);
  const anchor = config.workAnchor(path)?.folder;
  return anchor ? { path, anchor } : null;
}

/** Moves all entries of a folder that the target does not have yet, and removes the folder if it is empty then. */
function merge(
  engine: WithProjects,
  from: AnchoredPath,
  to: AnchoredPath,
  isWanted: (entry: { name: string }) => boolean = () => true,
): void {
  const below = ({ path, anchor }: AnchoredPath, name: string) => ({ path: join(path, name), anchor });
  for (const { name } of (listed(from) ?? []).filter(isWanted)) {
    const [source, target] = [below(from, name), below(to, name)];
    const there = statusOf(target.path);
    if (!there) moveEntry(engine, source, target);
    else if (there.isDirectory() && statusOf(source.path)?.isDirectory()) merge(engine, source, target);
  }
  removeEmpty(from);
}

function isNoClone({ name }: { name: string }): boolean {
  return name !== CLONE;
}

/** The entries of a folder; null if it is a link or lies behind one. */
function listed({ path, anchor }: AnchoredPath) {
  return readDirSafely(realPath(anchor), names(relative(anchor, path)));
}

function removeEmpty({ path, anchor }: AnchoredPath): void {
  rmdirSafely(realPath(anchor), names(relative(anchor, path)));
}
