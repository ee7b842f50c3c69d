/*
 * Creates, changes, deletes and orders departments. The order is sent as one list of ids instead
 * of a position for each department.
 */
import type { DepartmentChanges, NewDepartment } from '@norv/shared/api/departments';
import { patch, post, remove } from './requests.ts';

export const departments = {
  createDepartment: (department: NewDepartment) => post('/api/departments', department),
  updateDepartment: (id: string, changes: DepartmentChanges) =>
    patch('/api/departments/:id', { id }, changes),
  deleteDepartment: (id: string) => remove('/api/departments/:id', { id }),
  reorderDepartments: (ids: string[]) => post('/api/departments/order', { ids }),
};
