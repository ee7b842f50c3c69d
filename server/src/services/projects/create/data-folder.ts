/** Creates a project in the data folder, as a root project or as a sub-project. */

import { dirname, join } from 'node:path';
import { PROJECT_DEPTH_MAX, type Project } from '@norv/shared/records/project';
import { projectSlug } from '@norv/shared/slug';
import { unsafeName } from '@norv/shared/text';
import { firstFree } from '#base/files/free-names.ts';
import { HttpError } from '#base/http-error.ts';
import { realPath, removeSafely } from '#base/safe-fs/index.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { id as newId } from '#db/store/core.ts';
import { endNewFolder, interruptedFolders, noteNewFolder } from '#services/new-folders.ts';
import type { Projects } from '../index.ts';
import { ownFolderText } from '../lookup.ts';
import { makeFolder, writeMeta } from '../meta-files.ts';
import { hasEntry, MEMORY_MD, NO_SUBPROJECTS, PROJECT_MD } from '../paths.ts';
import { PROJECT_NAME_MAX, UNSAFE_NAME_TEXT } from '../project-file.ts';
import { briefingTemplate, memoryTemplate, PROJECT_GITIGNORE } from '../templates.ts';
import type { NewProject } from '../types.ts';
import { NAME_TOO_LONG, newProjectFile } from './new-file.ts';

/**
 * Checks the request first, then writes the folder's files, lets `sync` index them and looks the
 * finished project up by its id. Nothing is on disk until the name, the parent and the slug are
 * settled, so a refused request leaves no trace.
 */
export function createInDataFolder(projects: Projects, values: NewProject, author: string): Project {
  const name = (values.name ?? '').trim();
  if (!name) throw new HttpError(400, 'Name fehlt');
  if (name.length > PROJECT_NAME_MAX) throw new HttpError(400, NAME_TOO_LONG);
  if (unsafeName(name)) throw new HttpError(400, UNSAFE_NAME_TEXT);
  const parent = values.parentId ? projects.mustProject(values.parentId) : null;
  if (parent) assertCanBeParent(projects, parent);

  const id = values.id ?? newId('prj');
  const file = newProjectFile(projects, id, name, values, briefingTemplate);
  const slug = freeSlug(parent ? projects.folder(parent) : projects.root, name);
  // Relative to `projects.root` and joined with `/`, because the clean-up splits it there again: a
  // parent at `a` and the slug `b` give `a/b`, then `['a', 'b']`.
  const path = parent ? `${parent.path}/${slug}` : slug;
  // The order of the keys is the order of writing, and the same keys name the files to commit.
  const files: Record<string, string> = {
    'files/.gitkeep': '',
    'results/.gitkeep': '',
    [MEMORY_MD]: memoryTemplate(name),
    ...(!parent && { '.gitignore': PROJECT_GITIGNORE }),
    // Written last, because this file makes the folder a project.
    [PROJECT_MD]: file.text,
  };
  const { store } = projects.engine;
  // Noted before the first write, so that `removeUnfinished` can find the folder if the process
  // stops halfway.
  noteNewFolder(store, 'projects', path);
  try {
    for (const [name, text] of Object.entries(files)) {
      const file = { path: join(projects.root, path, name), anchor: projects.root };
      makeFolder({ ...file, path: dirname(file.path) });
      writeMeta(file, text);
    }
    // Indexes the new folder, which the lookup by id below relies on. The commit follows
    // separately, under the author's name.
    projects.sync({ commitAs: null });
    endNewFolder(store, 'projects', path);
  } catch (error) {
    // Remove the folder. Otherwise the next sync would add a project whose creation was reported as failed.
    removeSafely(realPath(projects.root), path.split('/'));
    skipDuringOutage(() => endNewFolder(store, 'projects', path));
    throw error;
  }
  const project = projects.mustProject(id);
  const message = `${parent ? 'Unterprojekt' : 'Projekt'} „${name}“ angelegt`;
  // Not awaited, and outside the `try`: the project is already indexed, so a failure from here on
  // must not delete its folder.
  void projects.commit(id, author, message, Object.keys(files));
  skipDuringOutage(() => store.audit(author, 'project.created', id, { name, parent: parent?.id ?? null }));
  return project;
}

/** Removes the folders of projects whose creation was interrupted before they had a `PROJECT.md`. */
export function removeUnfinished(projects: Projects): void {
  const { store } = projects.engine;
  for (const path of interruptedFolders(store, 'projects')) {
    // A folder with `PROJECT.md` was fully written and stays, even if the process stopped before
    // its note was cleared. The note goes in both cases.
    if (!hasEntry(join(projects.root, path, PROJECT_MD))) {
      removeSafely(realPath(projects.root), path.split('/'));
    }
    endNewFolder(store, 'projects', path);
  }
}

function assertCanBeParent(projects: Projects, parent: Project): void {
  const { name, location, depth, configError } = parent;
  if (location !== 'norv') {
    throw new HttpError(400, `${ownFolderText(projects, parent)} — dort gibt es keine Unterprojekte.`);
  }
  // A child lies one level below its parent, and its depth must stay under the limit: with a limit
  // of 3, a parent at depth 1 passes and one at depth 2 is refused.
  if (depth + 1 >= PROJECT_DEPTH_MAX) {
    throw new HttpError(400, `Höchstens ${PROJECT_DEPTH_MAX} Ebenen — „${name}“ ist schon ganz unten.`);
  }
  if (configError) throw new HttpError(409, `PROJECT.md von „${name}“ ist fehlerhaft — erst reparieren.`);
}

/**
 * Looks at the disk and not at the index, so a folder that is no project also blocks its name.
 * Reserved names are skipped for root projects too.
 */
function freeSlug(folder: string, name: string): string {
  return firstFree(
    projectSlug(name),
    (slug) => NO_SUBPROJECTS.includes(slug) || hasEntry(join(folder, slug)),
  );
}
