/*
 * Turns the departments into select entries, in the order that `departmentOptions` gives them.
 */
import type { Department } from '@norv/shared/records/project';
import { departmentOptions, departmentPath } from '@norv/shared/team/departments';
import { SelectItem } from '../../ui/controls/select.tsx';
import { DepartmentIcon } from './departments.tsx';

/** Renders all departments as entries of a `Select`, each below its parent. */
export function DepartmentItems({ departments }: { departments: readonly Department[] }) {
  // The indentation knows two levels only: any department with a parent gets 1, however deep it
  // lies. The label carries the full path.
  return departmentOptions(departments).map((department) => (
    <SelectItem
      key={department.id}
      value={department.id}
      icon={<DepartmentIcon department={department} />}
      label={departmentPath(department.id, departments)}
      level={department.parentId ? 1 : 0}
    />
  ));
}
