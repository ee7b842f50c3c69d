import type { Project } from '@norv/shared/records/project';
import type { Route } from '../../client/router.ts';
import { projectSums } from '../../client/rules/project-tree.ts';
import { selectChat } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';

/** The id of the open project, or of the open chat's project. */
export function useOpenProjectId({ section, id }: Route): string | null {
  return useAppStore((state) => {
    if (section === 'projects') return id ?? null;
    return section === 'chats' ? (selectChat(state, id)?.projectId ?? null) : null;
  });
}

/** The number of running and waiting tasks in a project and its subprojects. */
export function projectActiveCount(projects: readonly Project[], project: Project): number {
  const { running, waiting } = projectSums(projects, project.id);
  return running + waiting;
}
