import { departmentPath } from '@norv/shared/team/departments';
import { byId } from '../../client/lookup.ts';
import { Select, SelectItem, SelectSeparator } from '../../ui/controls/select.tsx';
import { CornerDownRightIcon } from '../../ui/icons.ts';
import { DepartmentItems } from '../../widgets/departments/department-items.tsx';
import { INHERIT_VALUE, useDepartments } from '../../widgets/departments/departments.tsx';

export interface ProjectDepartmentSelectProps {
  /** Null to inherit the department. */
  value: string | null;
  onChange: (departmentId: string | null) => void;
  /** The id of the department that would be inherited. */
  inherited: string | null;
  size?: 'sm' | 'md';
  className?: string;
}

/** Chooses the department of a new project: its own, or the one inherited from its parent or lead. */
export function ProjectDepartmentSelect(props: ProjectDepartmentSelectProps) {
  const { value, onChange, inherited, size = 'sm', className } = props;
  const departments = useDepartments();
  const from = byId(departments, inherited);
  return (
    <Select
      label="Abteilung des Projekts"
      size={size}
      value={byId(departments, value)?.id ?? INHERIT_VALUE}
      onChange={(next) => onChange(next === INHERIT_VALUE ? null : next)}
      className={className}
    >
      <SelectItem
        value={INHERIT_VALUE}
        icon={<CornerDownRightIcon aria-hidden />}
        label={`Erben (${from ? departmentPath(from.id, departments) : 'ohne Abteilung'})`}
      />
      <SelectSeparator />
      <DepartmentItems departments={departments} />
    </Select>
  );
}
