import type { Department } from '@norv/shared/records/project';

export interface DepartmentBadgeProps {
  departmentId: string | null | undefined;
  departments: readonly Department[];
  className?: string;
}

/** A department with its symbol; nothing for one that is unknown. */
export function DepartmentBadge(_: DepartmentBadgeProps): null {
  return null;
}
