/*
 * Builds the submenu that sets or clears the department of a project or an agent. Each choice goes
 * through `putIntoDepartment` with a department id or null. For a project, null is offered as the
 * inherited department at the top; for an agent it is "Ohne Abteilung" at the end.
 */
import { departmentOptions } from '@norv/shared/team/departments';
import { byId } from '../../../client/lookup.ts';
import { openSettings } from '../../../shell/settings-page.ts';
import { SettingsIcon } from '../../../ui/icons.ts';
import { MenuItem, MenuSeparator, MenuSub } from '../../../ui/layers/menu.tsx';
import {
  type DepartmentTarget,
  putIntoDepartment,
  useInheritedDepartment,
} from '../../../widgets/departments/department-target.ts';
import {
  DepartmentIcon,
  NoDepartmentIcon,
  useDepartments,
} from '../../../widgets/departments/departments.tsx';

export interface DepartmentMenuProps {
  target: DepartmentTarget;
  /** The id of the target's own department. */
  current: string | null | undefined;
}

/** A submenu that assigns a project or agent to a department. Renders nothing when there are no departments. */
export function DepartmentMenu({ target, current }: DepartmentMenuProps) {
  const departments = useDepartments();
  const inherited = useInheritedDepartment(target);
  // Both hooks above must have run before this return.
  if (departments.length === 0) return null;

  // The target has no type field; the presence of `projectId` tells a project from an agent.
  const isProject = 'projectId' in target;
  // Nothing is found when `current` is empty or names a department that isn't in the list, and the
  // entry for null is then the checked one. The items compare with `own` by identity, so
  // `departmentOptions` has to return the same objects.
  const own = byId(departments, current);
  const put = (departmentId: string | null) => void putIntoDepartment(target, departmentId);
  // A project without its own department shows the icon of the inherited one, while an agent gets
  // the icon for none. In the items, a department is indented only if its parent is in the list
  // too.
  return (
    <MenuSub
      label="Abteilung"
      icon={
        isProject || own ? <DepartmentIcon department={own ?? inherited.department} /> : <NoDepartmentIcon />
      }
    >
      {isProject && (
        <MenuItem checked={!own} onSelect={() => put(null)}>
          {inherited.label}
        </MenuItem>
      )}
      {departmentOptions(departments).map((department) => (
        <MenuItem
          key={department.id}
          icon={<DepartmentIcon department={department} />}
          level={byId(departments, department.parentId) ? 1 : 0}
          checked={department === own}
          onSelect={() => put(department.id)}
        >
          {department.name}
        </MenuItem>
      ))}
      {!isProject && (
        <MenuItem icon={<NoDepartmentIcon aria-hidden />} checked={!own} onSelect={() => put(null)}>
          Ohne Abteilung
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem icon={<SettingsIcon aria-hidden />} onSelect={() => openSettings('departments')}>
        Abteilungen verwalten…
      </MenuItem>
    </MenuSub>
  );
}
