import type { Department } from '@norv/shared/records/project';
import { patch, post, remove } from './untyped-requests.ts';

export type NewDepartment = Pick<Department, 'name'> & Partial<Pick<Department, 'symbol' | 'parentId'>>;

export const departments = {
  createDepartment: (department: NewDepartment) => post<Department>('/api/departments', department),
  updateDepartment: (departmentId: string, changes: Partial<Omit<Department, 'id'>>) =>
    patch<Department>(`/api/departments/${departmentId}`, changes),
  /** Returns how many agents and projects moved to the parent department, and which ones could not be moved. */
  deleteDepartment: (departmentId: string) =>
    remove<{ ok: true; agents: number; projects: number; skipped: string[] }>(
      `/api/departments/${departmentId}`,
    ),
  reorderDepartments: (ids: string[]) => post<Department[]>('/api/departments/order', { ids }),
};
