/*
 * Looks up a department by its id in the list that the caller passes and draws it as an outlined
 * badge, or draws nothing.
 */
import type { Department } from '@norv/shared/records/project';
import { departmentPath } from '@norv/shared/team/departments';
import { byId } from '../../client/lookup.ts';
import { Badge } from '../../ui/display/badge.tsx';
import { DepartmentIcon } from './departments.tsx';

export interface DepartmentBadgeProps {
  departmentId: string | null | undefined;
  departments: readonly Department[];
  className?: string;
}

/** Shows a department with its symbol, or nothing if the department doesn't exist. */
export function DepartmentBadge({ departmentId, departments, className }: DepartmentBadgeProps) {
  const department = byId(departments, departmentId);
  if (!department) return null;
  // The badge shows the bare name and the title the whole path: "Einkauf" with "Arbeit / Einkauf"
  // on hover, which tells equal names under different parents apart.
  return (
    <Badge outline title={departmentPath(department.id, departments)} className={className}>
      <DepartmentIcon department={department} />
      <span className="truncate">{department.name}</span>
    </Badge>
  );
}
