import type { Project } from '@norv/shared/records/project';
import { newestFirst } from './chats.ts';
import { byId } from './lookup.ts';

const MAX_ANCESTORS = 6;

/** A project with those above it, the topmost first. */
export function projectAncestors(
  projects: readonly Project[],
  projectId: string | null | undefined,
): Project[] {
  const chain: Project[] = [];
  for (
    let next = byId(projects, projectId);
    next && !chain.includes(next) && chain.length < MAX_ANCESTORS;
    next = byId(projects, next.parentId)
  ) {
    chain.unshift(next);
  }
  return chain;
}

/** The projects right below one, or without an id the topmost. */
export function childProjects(projects: readonly Project[], parentId?: string | null): Project[] {
  return projects.filter((project) => (project.parentId ?? null) === (parentId ?? null));
}

/** A project and all that lie below it. */
export function projectSubtree(projects: readonly Project[], projectId: string): Project[] {
  const top = byId(projects, projectId);
  return top ? projects.filter((project) => project === top || project.path.startsWith(`${top.path}/`)) : [];
}

/** Pinned projects first, then the last used. */
export function sortProjects(projects: readonly Project[]): Project[] {
  return [...projects].sort(
    (a, b) =>
      Number(b.pinned) - Number(a.pinned) ||
      newestFirst(a.lastUsed ?? a.created, b.lastUsed ?? b.created) ||
      a.name.localeCompare(b.name, 'de'),
  );
}

/** What goes on in a project and below it. */
export function projectSubtreeState(
  projects: readonly Project[],
  project: Project,
): 'error' | 'waiting' | 'working' | undefined {
  if (project.configError) return 'error';
  const subtree = projectSubtree(projects, project.id);
  if (subtree.some(({ waiting }) => waiting > 0)) return 'waiting';
  return subtree.some(({ running }) => running > 0) ? 'working' : undefined;
}
