import type { Department } from '../records/project.ts';
import type { Done } from './answers.ts';

/** Departments, in the order in which people see them. */
export interface DepartmentRoutes {
  'GET /api/departments': { answer: Department[] };
  'POST /api/departments': { body: NewDepartment; answer: Department };
  /** Sorts the departments. Those that `ids` doesn't name follow in their old order. */
  'POST /api/departments/order': { body: { ids: string[] }; answer: Department[] };
  'PATCH /api/departments/:id': { body: DepartmentChanges; answer: Department };
  /** Moves the department's agents and projects to its parent. */
  'DELETE /api/departments/:id': { answer: RemovedDepartment };
}

export type NewDepartment = Pick<Department, 'name'> & Partial<Pick<Department, 'symbol' | 'parentId'>>;

export type DepartmentChanges = Partial<Omit<Department, 'id'>>;

export interface RemovedDepartment extends Done {
  /** How many agents and projects were moved. */
  agents: number;
  projects: number;
  /** Each agent or project that could not be moved, with the reason. */
  skipped: string[];
}
