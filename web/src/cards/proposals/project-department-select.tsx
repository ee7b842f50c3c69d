import { departmentPath } from '@norv/shared/departments';
import { byId } from '../../client/lookup.ts';
import { CornerDownRightIcon } from '../../ui/icons.ts';
import { Select, SelectItem, SelectSeparator } from '../../ui/select.tsx';
import { INHERIT_VALUE, useDepartments } from '../../widgets/departments.tsx';
import { DepartmentItems } from '../../widgets/pickers/department-items.tsx';

export interface ProjectDepartmentSelectProps {
  /** Null inherits. */
  value: string | null;
  onChange: (departmentId: string | null) => void;
  /** What it would inherit. */
  inherited: string | null;
  size?: 'sm' | 'md';
  className?: string;
}

/** The department of a new project: one of its own, or that of its parent or its lead. */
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
