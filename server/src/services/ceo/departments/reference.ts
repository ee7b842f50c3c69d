import type { Department } from '@norv/shared/records/project';
import { departmentPath } from '@norv/shared/team/departments';
import { singleLine } from '@norv/shared/text';

/**
 * The id of the existing department that a model named by path ("Arbeit › Bücher", also with ">" or "/"), by name or by
 * id. Null when there is none, or when several fit.
 */
export function proposedDepartment(reference: string, departments: readonly Department[]): string | null {
  const wanted = comparablePath(reference);
  if (!wanted) return null;
  const byPath = departments.filter(({ id }) => comparablePath(departmentPath(id, departments)) === wanted);
  const name = singleLine(reference).toLowerCase();
  const found =
    byPath.length > 0 ? byPath : departments.filter((department) => department.name.toLowerCase() === name);
  if (found.length > 0) return found.length === 1 ? (found[0]?.id ?? null) : null;
  return departments.find(({ id }) => id === singleLine(reference))?.id ?? null;
}

function comparablePath(path: string): string {
  return singleLine(singleLine(path).split(/[›>/]/).join(' › ')).toLowerCase();
}
