import type { Department } from '@norv/shared/records/project';
import { missing, notFound } from './missing.ts';

/** The list of departments, kept in `departments.yaml`. The rules over it are in `@norv/shared/departments`. */
export interface Departments {
  /** Reads the file anew; true when the list changed. */
  load(): boolean;
  /** In the order of the file. */
  all(): Department[];
  has(id: string | null | undefined): boolean;
  /** The id where the department exists, else null with a warning that names the place. */
  resolve(id: string | null | undefined, where: string): string | null;
  /** The values come as they were sent, here and in the next two. */
  create(values: { name?: unknown; symbol?: unknown; parentId?: unknown }, author?: string): Department;
  update(
    id: string,
    patch: { name?: unknown; symbol?: unknown; parentId?: unknown; leadId?: unknown },
    author?: string,
  ): Department;
  reorder(ids: unknown, author?: string): Department[];
  /** What was in it moves up; `skipped` says what could not. */
  remove(id: string, author?: string): { ok: true; agents: number; projects: number; skipped: string[] };
}

export const noDepartments = (): Departments => ({
  load: () => false,
  all: () => [],
  has: () => false,
  resolve: () => null,
  create: () => missing('Abteilungen'),
  update: () => notFound(NO_DEPARTMENT),
  reorder: () => missing('Abteilungen'),
  remove: () => notFound(NO_DEPARTMENT),
});

const NO_DEPARTMENT = 'Abteilung nicht gefunden';
