import { departmentPath, inheritedDepartmentId } from '@norv/shared/departments';
import type { Agent } from '@norv/shared/records/agent';
import type { Department, Project } from '@norv/shared/records/project';
import { api } from '../client/api/index.ts';
import { byId } from '../client/lookup.ts';
import { emptyList, useAppStore } from '../client/store.ts';
import { useDepartments } from './departments.tsx';
import { toastError } from './toast-error.ts';

/** The agent or project to assign. Without a department, a project inherits its parent's and an agent has none. */
export type DepartmentTarget = { agentId: string } | { projectId: string };

/** Resolves to whether the daemon took it. A refusal is shown. */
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
  /** What the entry for it says: "Erben (Arbeit / Einkauf)". */
  label: string;
}

/** The department that a project takes from its parent or its lead; an agent inherits none. */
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
