/*
 * Shows the departments in their order and lets the person move them, and offers a form for a new
 * one. Moving computes the new order of ids and sends it to the server, while the rows keep their
 * places until the store changes. The form holds its own draft and clears parts of it only after
 * the server has created the department. Both use the same `actions`, under the keys `move` and
 * `create`.
 */
import type { Department } from '@norv/shared/records/project';
import { type DepartmentSymbol, departmentOptions } from '@norv/shared/team/departments';
import { type FormEvent, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { Select } from '../../ui/controls/select.tsx';
import { PlusIcon } from '../../ui/icons.ts';
import { useDepartments } from '../../widgets/departments/departments.tsx';
import { useFocusAfterMove } from '../../widgets/forms/move-button.tsx';
import { type Actions, useActions } from '../../widgets/forms/use-actions.ts';
import { ReadersLine } from '../../widgets/records/readers.tsx';
import { SettingsGroup, SettingsList } from '../../widgets/records/settings.tsx';
import { DashedNote } from '../../widgets/records/tools.tsx';
import { DEPARTMENT_NAME_MAX, DepartmentRow, NONE, parentOptions } from './department-row.tsx';
import { SymbolPicker } from './symbol-picker.tsx';
import { movedIds } from './tree.ts';

/** The settings page about departments. The list is only updated through the daemon's events. */
export function DepartmentsSection() {
  const departments = useDepartments();
  const actions = useActions();
  // The joined ids are a string that changes with the order, for example from "a,b,c" to "b,a,c".
  // This tells the hook when a move has reached the list. An array would be a new value at each
  // render.
  const keepFocus = useFocusAfterMove(departments.map(({ id }) => id).join());

  function move(department: Department, step: 1 | -1, button: HTMLElement): void {
    const ids = movedIds(department, step, departments);
    // No new order means that there is nothing to move, so neither the focus nor the server is
    // touched.
    if (!ids) return;
    // Handed over before the request, while the clicked button is still in its old place.
    keepFocus(button);
    void actions.run('move', () => api.reorderDepartments(ids));
  }

  return (
    <>
      <SettingsGroup
        title="Abteilungen"
        description="Höchstens zwei Ebenen. Gespeichert in departments.yaml im Norvd-Ordner."
      >
        {departments.length === 0 ? (
          <DashedNote>
            Noch keine Abteilungen. Ohne Abteilungen sieht die Chatliste aus wie bisher.
          </DashedNote>
        ) : (
          <SettingsList>
            {departmentOptions(departments).map((department) => (
              <DepartmentRow
                key={department.id}
                department={department}
                departments={departments}
                onMove={(step, button) => move(department, step, button)}
              />
            ))}
          </SettingsList>
        )}
      </SettingsGroup>
      <SettingsGroup title="Neue Abteilung">
        <div className="grid grid-cols-[minmax(0,1fr)] gap-2">
          <NewDepartment departments={departments} actions={actions} />
          <ReadersLine of={{ type: 'department' }} />
        </div>
      </SettingsGroup>
    </>
  );
}

/**
 * The draft lives here and not in the section, so typing doesn't render the list of departments
 * again.
 */
function NewDepartment({ departments, actions }: { departments: readonly Department[]; actions: Actions }) {
  const [name, setName] = useState('');
  const [symbol, setSymbol] = useState<DepartmentSymbol>('folder');
  // Holds `NONE` instead of null, because it is used as the value of the select. It is translated
  // to null only when the request is made.
  const [parentId, setParentId] = useState(NONE);
  const parents = parentOptions(departments);
  // The chosen parent may have been deleted or may have become a subdepartment meanwhile.
  const parent = parents.some(({ value }) => value === parentId) ? parentId : NONE;

  async function create(event: FormEvent): Promise<void> {
    // Without this, the browser would submit the form itself and reload the page.
    event.preventDefault();
    const typed = name.trim();
    // Enter can submit the form as well, so a name of spaces alone is also turned away here.
    if (!typed) return;
    const created = await actions.run('create', () =>
      api.createDepartment({ name: typed, symbol, parentId: parent === NONE ? null : parent }),
    );
    // After a failure the draft stays as it is and can be sent again.
    if (!created) return;
    // Clears the name only if it is still the one that was sent. If "Arbeit" was sent and the
    // field now says "Arbeit 2", the newer text stays. The function form reads the current name,
    // since `name` is the one from before the request.
    setName((now) => (now.trim() === typed ? '' : now));
    setParentId(NONE);
  }

  // In the button, `disabled` comes after the spread and replaces the value from `actions`, so it
  // has to include that value again. Otherwise the button could be pressed while it should be
  // blocked.
  return (
    <form className="ui-row items-center gap-2" onSubmit={(event) => void create(event)}>
      <SymbolPicker value={symbol} of="neue Abteilung" onChange={setSymbol} />
      <Input
        aria-label="Name"
        placeholder="Name, z. B. Arbeit"
        maxLength={DEPARTMENT_NAME_MAX}
        value={name}
        onChange={(event) => setName(event.target.value)}
        className="ui-row-field"
      />
      <Select
        label="Elternabteilung"
        value={parent}
        onChange={setParentId}
        options={[{ value: NONE, label: 'Keine Elternabteilung' }, ...parents]}
        className="w-auto max-w-full min-w-[min(10rem,100%)]"
      />
      <Button
        type="submit"
        aria-label="Anlegen: neue Abteilung"
        {...actions.button('create')}
        disabled={!name.trim() || actions.button('create').disabled}
      >
        <PlusIcon aria-hidden />
        Anlegen
      </Button>
    </form>
  );
}
