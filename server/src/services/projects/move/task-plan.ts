/** Checks whether a task can move to another project, and plans which files move with it. */

import { join, posix } from 'node:path';
import type { Project } from '@norv/shared/records/project';
import type { Task, TaskMoveFile } from '@norv/shared/records/task';
import { uniqueName } from '#base/files/free-names.ts';
import { HttpError } from '#base/http-error.ts';
import { foldName } from '#base/safe-fs/index.ts';
import type { ResultFiles } from '#db/store/projects.ts';
import type { Projects } from '../index.ts';
import { activeProject, ownFolderText } from '../lookup.ts';
import { hasEntry, isInTree, PROJECT_MD, repositoryPlace } from '../paths.ts';
import { MOVE_COPY_MAX, type TaskMovePlan } from '../types.ts';
import { cardPath, entryKind, fold, hasGitPart, pathOf } from './entries.ts';
import { assertNotMerging } from './merge-end.ts';
import type { Names } from './staged-move.ts';

const NOTHING_MOVED = 'nichts verschoben';

export function planTaskMove(projects: Projects, taskId: string, targetId: string): TaskMovePlan {
  const { store } = projects.engine;
  // Folders may have been renamed by hand since the last sync.
  projects.sync({ commitAs: null });
  const task = store.task(taskId);
  if (!task) throw new HttpError(404, 'Auftrag nicht gefunden');
  const source = mustMove(projects, task);
  const target = activeProject(projects, targetId);
  if (!target) throw new HttpError(404, 'Zielprojekt nicht gefunden');
  if (source.id === target.id) refuse(`„${task.title}“ liegt schon in „${target.name}“.`);
  for (const project of [source, target]) assertInDataFolder(projects, project);
  assertNotMerging(projects, target);

  return { taskId, fromId: source.id, toId: target.id, files: planFiles(projects, taskId, source, target) };
}

/** Whether the task's run folder has this entry. Run folders lie outside the projects and never move with a task. */
export function isInRunFolder({ engine: { store, tasks } }: Projects, taskId: string, entry: Names): boolean {
  const agentId = store.taskHead(taskId)?.agentId;
  return Boolean(agentId && hasEntry(join(tasks.folder(agentId, taskId), ...entry)));
}

/** Returns the task's project. Refuses a task that has to stay where it is. */
function mustMove(projects: Projects, { id, title, status, chatId, projectId }: Task): Project {
  const { store, tasks } = projects.engine;
  if (store.isRound(chatId)) {
    refuse(`„${title}“ gehört zu einer Runde — Aufträge aus Runden bleiben, wo sie sind.`);
  }
  if (status === 'new' || status === 'running' || tasks.busy(id)) {
    refuse(`„${title}“ läuft gerade — erst anhalten oder fertig werden lassen.`);
  }
  const source = projectId ? activeProject(projects, projectId) : null;
  return (
    source ?? refuse(`„${title}“ liegt in keinem Projekt — verschieben geht nur von Projekt zu Projekt.`)
  );
}

function assertInDataFolder(projects: Projects, project: Project): void {
  if (project.location === 'norv') return;
  refuse(
    `${ownFolderText(projects, project)} — Aufträge verschiebt Norvd nur zwischen Projekten im Norvd-Ordner.`,
  );
}

/**
 * Returns the files on the task's result cards, in their order. A file that other tasks also use is copied instead of
 * moved.
 */
function planFiles(projects: Projects, taskId: string, source: Project, target: Project): TaskMoveFile[] {
  const [from, to] = [source.path.split('/'), target.path.split('/')];
  const { own, shared } = resultFiles(projects, taskId, source);
  const seen = new Set<string>();
  const taken = new Set<string>();
  const files: TaskMoveFile[] = [];
  for (const raw of own) {
    const path = cardPath(raw);
    if (!path || hasGitPart(path) || path.some((name) => foldName(name) === '.norv')) continue;
    const folded = fold(path);
    if (seen.has(folded)) continue;
    seen.add(folded);
    // Older cards contain paths relative to the run folder, which stays where it is.
    if (isInRunFolder(projects, taskId, path)) continue;
    const found = entryKind(projects, [...from, ...path]);
    const shown = path.join('/');
    if (found.kind === 'link') {
      refuse(
        `„${shown}“ aus dem Ergebnis ist eine Verknüpfung (oder liegt hinter einer) — Norvd folgt ihr nicht, ${NOTHING_MOVED}.`,
      );
    }
    if (found.kind !== 'file') continue;

    const copy = shared.has(fold([...from, ...path])) || isManagementFile(projects, from, path);
    if (copy && found.size > MOVE_COPY_MAX) {
      const limit = `${MOVE_COPY_MAX / 1024 ** 2} MB`;
      refuse(`„${shown}“ ist zum Kopieren zu groß (über ${limit}) — ${NOTHING_MOVED}.`);
    }
    const folder = path.slice(0, -1);
    const name = uniqueName(path.at(-1) ?? '', (name) => {
      // Do not copy a `PROJECT.md`, because the copy would have the id of the source project.
      if (foldName(name) === 'project.md') return true;
      const at = [...folder, name];
      return taken.has(fold(at)) || hasEntry(join(projects.root, ...to, ...at));
    });
    const arrival = [...folder, name];
    if (entryKind(projects, [...to, ...arrival]).kind === 'link') {
      refuse(`Im Ziel liegt eine Verknüpfung auf dem Weg zu „${arrival.join('/')}“ — ${NOTHING_MOVED}.`);
    }
    taken.add(fold(arrival));
    files.push({ from: shown, to: arrival.join('/'), copy });
  }
  return files;
}

/** The paths on the task's cards, and the folded paths that other tasks in the same repository name. */
function resultFiles(
  { engine: { store } }: Projects,
  taskId: string,
  source: Project,
): { own: unknown[]; shared: ReadonlySet<string> } {
  const { rootSlug } = repositoryPlace(source.path);
  const tree = store.projectPlaces('norv').filter(({ path }) => isInTree(rootSlug, path));
  const folders = new Map(tree.map(({ id, path }) => [id, path.split('/')]));
  const own: unknown[] = [];
  const shared = new Set<string>();
  for (const card of store.resultCardsInProjects([...folders.keys()])) {
    if (card.taskId === taskId) own.push(...card.files.map(pathOf));
    else for (const entry of entriesOf(card, folders.get(card.projectId) ?? [])) shared.add(fold(entry));
  }
  return { own, shared };
}

function entriesOf({ files }: ResultFiles, folder: Names): Names[] {
  return files.flatMap((file) => {
    const path = cardPath(pathOf(file));
    return path ? [[...folder, ...path]] : [];
  });
}

/** Whether the project needs the file: its meta files, and the `.gitignore` in its top folder. */
function isManagementFile({ root }: Projects, project: Names, path: Names): boolean {
  if (path.length === 1 && path[0] === '.gitignore') return true;
  const name = foldName(path.at(-1) ?? '');
  return (
    (name === 'project.md' || name === 'memory.md') &&
    hasEntry(join(root, ...project, posix.join(...path.slice(0, -1), PROJECT_MD)))
  );
}

function refuse(message: string): never {
  throw new HttpError(409, message);
}
