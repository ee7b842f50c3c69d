/**
 * Archives a project with its sub-projects. Their chats and tasks stay in the database. A folder that is moved back
 * into the projects folder returns at the next sync, under its id.
 */

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ArchivedProject } from '@norv/shared/api/projects';
import type { Project } from '@norv/shared/records/project';
import { firstFree } from '#base/files/free-names.ts';
import { HttpError } from '#base/http-error.ts';
import { moveOutSafely, placeSafely, realPath } from '#base/safe-fs/index.ts';
import { guardFileWrite } from '#db/outage.ts';
import { ARCHIVE, ARCHIVED_PROJECTS } from '#services/config/layout.ts';
import type { Projects } from './index.ts';
import { busyProject, descendants } from './lookup.ts';
import { hasEntry, repositoryPlace } from './paths.ts';

export async function archive(
  projects: Projects,
  projectId: string,
  author: string,
): Promise<ArchivedProject> {
  const project = projects.mustProject(projectId);
  if (project.location === 'external') return archiveExternal(projects, project, author);
  const archived = await projects.repositories.afterCommits(repositoryPlace(project.path).rootSlug, () => {
    const current = projects.mustProject(projectId);
    return current.path === project.path ? moveToArchive(projects, current, author) : null;
  });
  // If the folder was moved during the wait, start again: commits may be queued in another repository now.
  return archived ?? archive(projects, projectId, author);
}

/**
 * Archives a project on an own folder or a device. Only the row is marked. The files stay, so that choosing the folder
 * again restores the project.
 */
function archiveExternal(projects: Projects, project: Project, author: string): ArchivedProject {
  const { engine } = projects;
  const { store } = engine;
  assertNoBusyTask(projects, [project]);
  store.transaction(() => {
    store.archiveProject(project.id);
    store.audit(author, 'project.archived', project.id, { macFolder: project.path });
  });
  engine.emit({ type: 'project.removed', projectIds: [project.id] });
  return { ok: true, archive: project.path, projectIds: [project.id] };
}

function moveToArchive(projects: Projects, project: Project, author: string): ArchivedProject {
  const { engine, repositories } = projects;
  const { store } = engine;
  const tree = descendants(projects, project.id);
  assertNoBusyTask(projects, tree);
  const projectIds = tree.map(({ id }) => id);
  const target = freeArchivePath(projects, project.slug);
  const [root, path] = [realPath(projects.root), project.path.split('/')];
  let isMoved = false;
  try {
    // The move comes last, so that its failure rolls the rows back. If the daemon dies after it, a sync archives them.
    store.transaction(() => {
      for (const id of projectIds) store.archiveProject(id);
      store.audit(author, 'project.archived', project.id, { archive: target, projects: projectIds });
      isMoved = moveOutSafely(root, path, target);
      if (!isMoved) {
        throw new HttpError(409, `Der Ordner von „${project.name}“ ließ sich nicht ins Archiv verschieben.`);
      }
    });
  } catch (error) {
    // On a full disk, the rows can't be stored. Without its folder, the project would be gone after the next sync.
    if (isMoved) placeSafely(target, root, path);
    throw error;
  }

  const { rootSlug, subPath } = repositoryPlace(project.path);
  if (subPath) {
    const message = `Unterprojekt „${project.name}“ archiviert`;
    void repositories.commit(rootSlug, author, message, [subPath]);
  } else {
    repositories.forget(rootSlug);
  }
  engine.emit({ type: 'project.removed', projectIds });
  return { ok: true, archive: target, projectIds };
}

/**
 * Refuses archiving while a task of these projects is busy. That does not depend on the status: a task that waits for
 * an approval continues in its folder after the click.
 */
function assertNoBusyTask(projects: Projects, tree: readonly Project[]): void {
  const busy = busyProject(projects, tree);
  if (busy) throw new HttpError(409, `In „${busy.name}“ läuft gerade ein Auftrag — erst anhalten.`);
}

function freeArchivePath({ dataDir, engine }: Projects, slug: string): string {
  const folder = join(dataDir, ARCHIVE, ARCHIVED_PROJECTS);
  guardFileWrite(() => mkdirSync(folder, { recursive: true }));
  const time = engine.now().toISOString().slice(0, 16).replace(/[T:]/g, '-');
  return firstFree(join(folder, `${slug}-${time}`), hasEntry);
}
