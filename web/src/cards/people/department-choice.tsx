/*
 * Offers a select with up to three groups: no department, those that would be created with the
 * agent, and the existing ones. The select needs a string for every entry, so "no department" has
 * a placeholder value inside, which is turned into null on the way out and back on the way in.
 */
import type { DepartmentProposal } from '@norv/shared/records/agent';
import { departmentPath } from '@norv/shared/team/departments';
import { byId } from '../../client/lookup.ts';
import { Select, SelectItem, SelectSeparator } from '../../ui/controls/select.tsx';
import { PlusIcon } from '../../ui/icons.ts';
import {
  DepartmentIcon,
  NO_DEPARTMENT_VALUE,
  NoDepartmentIcon,
  useDepartments,
} from '../../widgets/departments/departments.tsx';

export interface ProposalDepartmentSelectProps {
  /** A department's id, or the key of one of `proposed`. */
  value: string | null | undefined;
  /**
   * Gets null for "Ohne Abteilung", never the placeholder value.
   */
  onChange: (value: string | null) => void;
  /** Departments that would be created together with the agent. */
  proposed?: readonly DepartmentProposal[];
  size?: 'sm' | 'md';
  disabled?: boolean;
  className?: string;
}

/** Chooses the department of a proposed agent. */
export function ProposalDepartmentSelect(props: ProposalDepartmentSelectProps) {
  const { value, onChange, proposed = [], size = 'sm', disabled, className } = props;
  const departments = useDepartments();
  // Looks among the existing departments first, then among the proposed ones. A value found in
  // neither, such as "new:3" when only "new:1" and "new:2" are proposed, shows as "Ohne
  // Abteilung". The parent isn't told, so it keeps the old value until the person chooses.
  const known = byId(departments, value) ?? proposed.find(({ key }) => key === value);
  return (
    <Select
      label="Abteilung"
      size={size}
      value={known && value ? value : NO_DEPARTMENT_VALUE}
      onChange={(next) => onChange(next === NO_DEPARTMENT_VALUE ? null : next)}
      disabled={disabled}
      className={className}
    >
      <SelectItem
        value={NO_DEPARTMENT_VALUE}
        icon={<NoDepartmentIcon aria-hidden />}
        label="Ohne Abteilung"
      />
      {proposed.length > 0 && <SelectSeparator />}
      {proposed.map(({ key, name }) => (
        <SelectItem
          key={key}
          value={key}
          icon={<PlusIcon aria-hidden />}
          label={
            <>
              {name.trim() || 'Neue Abteilung'}
              <span className="text-text-3"> · neu</span>
            </>
          }
        />
      ))}
      {departments.length > 0 && <SelectSeparator />}
      {departments.map((department) => (
        <SelectItem
          key={department.id}
          value={department.id}
          icon={<DepartmentIcon department={department} />}
          label={departmentPath(department.id, departments)}
        />
      ))}
    </Select>
  );
}
