import type { Agent } from '@norv/shared/records/agent';
import type { Department, Project } from '@norv/shared/records/project';
import { departmentPath, inheritedDepartmentId } from '@norv/shared/team/departments';
import { api } from '../../client/api/index.ts';
import { byId } from '../../client/lookup.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { toastError } from '../toast-error.ts';
import { useDepartments } from './departments.tsx';

/** The agent or project to assign. Without a department, a project inherits its parent's and an agent has none. */
export type DepartmentTarget = { agentId: string } | { projectId: string };

/** Assigns an agent or project to a department. Resolves to whether it worked; an error is shown as a toast. */
export async function putIntoDepartment(
  target: DepartmentTarget,
  departmentId: string | null,
): Promise<boolean> {
  try {
    if ('agentId' in target) await api.updateAgent(target.agentId, { departmentId });
    else await api.updateProject(target.projectId, { departmentId });
    return true;
  } catch (error) {
    toastError(error);
    return false;
  }
}

export interface InheritedDepartment {
  department: Department | undefined;
  /** The label of the picker's entry, such as "Erben (Arbeit / Einkauf)". */
  label: string;
}

/** Returns the department that a project inherits from its parent or its lead. Agents inherit none. */
export function useInheritedDepartment(target: DepartmentTarget): InheritedDepartment {
  const departments = useDepartments();
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const project = 'projectId' in target ? byId(projects, target.projectId) : undefined;
  const department = byId(departments, project && inheritedDepartmentId(project, projects, agents));
  return {
    department,
    label: department ? `Erben (${departmentPath(department.id, departments)})` : 'Erben',
  };
}
