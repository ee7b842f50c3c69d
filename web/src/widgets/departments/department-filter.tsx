/*
 * Offers a select that narrows a list to one department, to entries without one, or to all. The
 * caller holds the value and does the filtering; this code only reports the choice through
 * `onChange`. The departments themselves come from `useDepartments`.
 */
import { ALL_DEPARTMENTS, departmentPath, NO_DEPARTMENT } from '@norv/shared/team/departments';
import { Select, SelectItem, SelectSeparator } from '../../ui/controls/select.tsx';
import { DepartmentItems } from './department-items.tsx';
import { DepartmentIcon, NoDepartmentIcon, useDepartments } from './departments.tsx';

export interface DepartmentFilterProps {
  /** `all`, `none` or a department's id. */
  value: string;
  onChange: (value: string) => void;
  /** For narrow places: the closed select shows only the department's name. */
  compact?: boolean;
  className?: string;
}

export function DepartmentFilter({ value, onChange, compact, className }: DepartmentFilterProps) {
  const departments = useDepartments();
  // Without departments there is nothing to choose, so the filter disappears. The caller's value
  // isn't reset by that.
  if (departments.length === 0) return null;
  // Undefined for the two special values, and also for an id that is no longer in the list. Both
  // `ALL_DEPARTMENTS` and such an id therefore end at "Abteilungen" below.
  const chosen = departments.find(({ id }) => id === value);
  const short =
    value === NO_DEPARTMENT ? (
      'Ohne Abteilung'
    ) : chosen ? (
      <span className="ui-select-entry">
        <DepartmentIcon department={chosen} />
        <span>{chosen.name}</span>
      </span>
    ) : (
      'Abteilungen'
    );
  return (
    <Select
      value={value}
      onChange={onChange}
      label="Nach Abteilung filtern"
      title={chosen && departmentPath(chosen.id, departments)}
      size="sm"
      display={compact ? short : undefined}
      className={className}
    >
      <SelectItem value={ALL_DEPARTMENTS} label="Alle Abteilungen" />
      <SelectSeparator />
      <DepartmentItems departments={departments} />
      <SelectSeparator />
      <SelectItem value={NO_DEPARTMENT} icon={<NoDepartmentIcon aria-hidden />} label="Ohne Abteilung" />
    </Select>
  );
}
