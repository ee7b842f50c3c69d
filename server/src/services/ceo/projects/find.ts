/** Finds the projects that the CEO names by name, path or id. */

import type { Project } from '@norv/shared/records/project';
import { singleLine, truncate } from '@norv/shared/text';
import type { Store } from '#db/store/index.ts';
import { asText } from '#services/text.ts';

/** The projects that the people behind a chat see, parents before their sub-projects. */
export function visibleProjects(store: Store, chatId: string): Project[] {
  const principal = store.principalOf(chatId);
  return store.projects().filter(({ id }) => store.seesProject(id, principal));
}

/** The names from the root project down to this one: "Haus / Garten". */
export function pathName(project: Project, projects: readonly Project[]): string {
  const names = [project.name];
  let parent = parentOf(project, projects);
  // The limit ends the loop even if parents form a cycle.
  while (parent && names.length < projects.length) {
    names.unshift(parent.name);
    parent = parentOf(parent, projects);
  }
  return names.join(' / ');
}

/** The project and everything below it. `projects` has parents before their sub-projects. */
export function subtree(project: Project, projects: readonly Project[]): Project[] {
  const ids = new Set([project.id]);
  return projects.filter(({ id, parentId }) => {
    if (parentId && ids.has(parentId)) ids.add(id);
    return ids.has(id);
  });
}

/** The named project, or a German sentence for the CEO that says why there is none. */
export function findProject(given: unknown, projects: readonly Project[]): Project | string {
  const reference = singleLine(asText(given));
  const list = projects.length > 0 ? withIds(projects, projects) : '(noch keine)';
  if (!reference) return `Welches Projekt? Projekte: ${list}.`;
  const byId = projects.find(({ id }) => id === reference);
  if (byId) return byId;

  const shown = truncate(reference, 200);
  const matches = /[/›>]/.test(reference)
    ? projects.filter((project) => comparable(pathName(project, projects)) === comparable(reference))
    : projects.filter(({ name }) => name.toLowerCase() === reference.toLowerCase());
  const [match, ...others] = matches;
  if (!match) return `Kein Projekt „${shown}“. Projekte: ${list}.`;
  if (others.length === 0) return match;
  return `„${shown}“ ist mehrdeutig: ${withIds(matches, projects)}. Ruf erneut mit der id auf.`;
}

function withIds(shown: readonly Project[], projects: readonly Project[]): string {
  return shown.map((project) => `${pathName(project, projects)} (id ${project.id})`).join(', ');
}

function comparable(path: string): string {
  return singleLine(path.split(/[/›>]/).join(' / ')).toLowerCase();
}

function parentOf({ parentId }: Project, projects: readonly Project[]): Project | undefined {
  return parentId ? projects.find(({ id }) => id === parentId) : undefined;
}
