/*
 * Lets a person pick, search or create the department of an agent or project and saves it at once.
 * The shown value comes from the caller's `value`, not from local state, so a choice appears only
 * when the caller passes the new id. Picking goes straight to `putIntoDepartment`; creating goes
 * through `createFor`, which makes the department first and then assigns it. Both report errors as
 * toasts.
 */
import type { Department } from '@norv/shared/records/project';
import { departmentOptions, departmentPath } from '@norv/shared/team/departments';
import { useMemo } from 'react';
import { api } from '../../client/api/index.ts';
import { byId } from '../../client/lookup.ts';
import { useIsMultiUser } from '../../client/selectors.ts';
import { Combobox, type ComboboxOption } from '../../ui/controls/combobox.tsx';
import { toastError } from '../toast-error.ts';
import { type DepartmentTarget, putIntoDepartment, useInheritedDepartment } from './department-target.ts';
import {
  DepartmentIcon,
  INHERIT_VALUE,
  NO_DEPARTMENT_VALUE,
  NoDepartmentIcon,
  useDepartments,
} from './departments.tsx';

export interface DepartmentPickerProps {
  target: DepartmentTarget;
  /** The id of the current department. */
  value: string | null | undefined;
  disabled?: boolean;
  /** The id of the button, for a label element that refers to it. */
  id?: string;
  /** The accessible name, needed when neither a `Field` nor a label element gives one. */
  label?: string;
  className?: string;
}

/** Chooses or creates the department of an agent or project. Each choice is saved immediately. */
export function DepartmentPicker({ target, value, ...control }: DepartmentPickerProps) {
  const departments = useDepartments();
  const isMultiUser = useIsMultiUser();
  // Called for agents too, because hooks must not be conditional; its label is used only for
  // projects.
  const inherited = useInheritedDepartment(target);
  const isProject = 'projectId' in target;
  const fallback = isProject ? inherited.label : 'Ohne Abteilung';
  // Stands for "no department of its own" inside the combobox. It is turned back into null before
  // saving.
  const none = isProject ? INHERIT_VALUE : NO_DEPARTMENT_VALUE;
  // An id that isn't in the list counts as no department, so the fallback entry appears as chosen.
  const current = byId(departments, value);

  // Depends on the derived `fallback` and `none` instead of `target`, since a caller may build a
  // new target object on each render.
  const options = useMemo((): ComboboxOption[] => {
    const fallbackOption: ComboboxOption = {
      value: none,
      keywords: fallback,
      label: fallback,
      icon: <NoDepartmentIcon aria-hidden />,
    };
    // The path in the keywords lets a search for the parent find its children too: "Arbeit" also
    // finds "Einkauf" under it. The id follows the path, so departments with the same path still
    // have different keywords.
    const own = departmentOptions(departments).map(
      (department): ComboboxOption => ({
        value: department.id,
        keywords: `${departmentPath(department.id, departments)} ${department.id}`,
        label: department.name,
        icon: <DepartmentIcon department={department} />,
        level: byId(departments, department.parentId) ? 1 : 0,
      }),
    );
    // Inheriting comes first for a project; "Ohne Abteilung" comes last for an agent.
    return none === INHERIT_VALUE ? [fallbackOption, ...own] : [...own, fallbackOption];
  }, [departments, fallback, none]);

  return (
    <Combobox
      {...control}
      value={current?.id ?? none}
      onChange={(id) => void putIntoDepartment(target, id === none ? null : id)}
      options={options}
      search="Abteilung suchen oder anlegen…"
      noMatch="Keine Abteilung gefunden."
      isEmpty={!current}
      creation={{
        // A name that exists already gives null instead of a label. In a team, the label adds that
        // the new department is there for everyone.
        label: (text) =>
          hasName(departments, text)
            ? null
            : `Neue Abteilung „${text}“${isMultiUser ? ' für alle im Team' : ''}`,
        create: (name) => createFor(target, name),
      }}
      display={
        <>
          {current ? (
            <DepartmentIcon department={current} className="flex-none" />
          ) : (
            <NoDepartmentIcon aria-hidden className="flex-none text-text-3" />
          )}
          <span className="truncate">{current ? departmentPath(current.id, departments) : fallback}</span>
        </>
      }
    />
  );
}

/**
 * Compares whole names without regard to case, at any level of the tree: "einkauf" matches
 * "Einkauf", but "Arbeit / Einkauf" doesn't, as paths aren't compared.
 */
function hasName(departments: readonly Department[], text: string): boolean {
  const wanted = text.toLocaleLowerCase('de');
  return departments.some(({ name }) => name.toLocaleLowerCase('de') === wanted);
}

/**
 * Resolves to true only if both steps worked. The order matters, because the assignment needs the
 * id that the creation returns. The new department gets no parent here.
 */
async function createFor(target: DepartmentTarget, name: string): Promise<boolean> {
  try {
    const department = await api.createDepartment({ name });
    // This call catches its own errors and shows them, so the catch below handles a failed
    // creation and no error is shown twice. If only the assignment fails, the new department
    // remains.
    return await putIntoDepartment(target, department.id);
  } catch (error) {
    toastError(error);
    return false;
  }
}
