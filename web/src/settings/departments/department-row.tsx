/*
 * Renders one editable department and saves every edit on its own as soon as it is made. Symbol,
 * name, parent and lead go through `change`, which sends only the changed property and turns a
 * failure into a toast. Deleting has its own request, and moving is left to the parent component,
 * which knows the whole order. The row keeps no copy of the department: apart from the text being
 * typed, it shows what its props and the store hold. The name limit, the value for "none" and the
 * parent options are shared with the form for new departments.
 */
import type { DepartmentChanges } from '@norv/shared/api/departments';
import type { Department } from '@norv/shared/records/project';
import { departmentLead, departmentLeadCandidates } from '@norv/shared/team/departments';
import { api } from '../../client/api/index.ts';
import { byId } from '../../client/lookup.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { Select } from '../../ui/controls/select.tsx';
import { cx } from '../../ui/cx.ts';
import { ChevronDownIcon, ChevronUpIcon, Trash2Icon } from '../../ui/icons.ts';
import { isEnter } from '../../ui/keys.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { MoveButton } from '../../widgets/forms/move-button.tsx';
import { useSavedText } from '../../widgets/forms/use-saved-text.ts';
import { toastError } from '../../widgets/toast-error.ts';
import { SymbolPicker } from './symbol-picker.tsx';
import { deleteImpactText, siblingsOf } from './tree.ts';

/**
 * Counted by the input's `maxLength` while typing, so before the name is trimmed.
 */
export const DEPARTMENT_NAME_MAX = 40;

/** The value for "no parent" or "no lead", because the entries of a select can't have an empty value. */
export const NONE = '__none';

export interface DepartmentRowProps {
  /**
   * Should be the object from `departments` itself, since the ends of the order are found by
   * comparing references.
   */
  department: Department;
  departments: readonly Department[];
  /**
   * Step -1 moves the department up and 1 moves it down. The clicked button is passed along so
   * that the caller can keep the focus on it after the rows have changed places.
   */
  onMove: (step: 1 | -1, button: HTMLElement) => void;
}

/** One department with its symbol, name, parent and lead. Each is saved individually. */
export function DepartmentRow({ department, departments, onMove }: DepartmentRowProps) {
  const { id, name, symbol, parentId } = department;
  // Moves stay within this group. The first sibling can't go up and the last can't go down, even
  // if rows of other groups stand above or below.
  const siblings = siblingsOf(department, departments);

  // Resolves to the department as the server returned it, or to null after the error was shown. It
  // doesn't reject on a failed request, so the selects can ignore the promise.
  async function change(changes: DepartmentChanges): Promise<Department | null> {
    try {
      return await api.updateDepartment(id, changes);
    } catch (error) {
      toastError(error);
      return null;
    }
  }

  // A department with a parent is indented. The name field gets the name from the server's answer,
  // which may differ from the typed one, or the old name if saving failed.
  return (
    <div className={cx('grid gap-2 px-3 py-3', parentId && 'pl-8 sm:pl-12')}>
      <div className="ui-row items-center gap-2">
        <div className="ui-row-field ui-row items-center gap-2">
          <SymbolPicker value={symbol} of={name} onChange={(next) => void change({ symbol: next })} />
          <NameField name={name} onSave={async (text) => (await change({ name: text }))?.name ?? name} />
        </div>
        <div className="flex max-w-full flex-none flex-wrap items-center gap-2 max-xs:gap-0">
          <Counts departmentId={id} />
          <MoveButton
            label="Nach oben"
            of={name}
            isAtEnd={siblings[0] === department}
            onMove={(button) => onMove(-1, button)}
          >
            <ChevronUpIcon aria-hidden />
          </MoveButton>
          <MoveButton
            label="Nach unten"
            of={name}
            isAtEnd={siblings.at(-1) === department}
            onMove={(button) => onMove(1, button)}
          >
            <ChevronDownIcon aria-hidden />
          </MoveButton>
          <DeleteButton department={department} departments={departments} />
        </div>
      </div>
      <div className="ui-row gap-2">
        <ParentSelect
          department={department}
          departments={departments}
          onChange={(next) => void change({ parentId: next })}
        />
        <LeadSelect department={department} onChange={(next) => void change({ leadId: next })} />
      </div>
    </div>
  );
}

/**
 * Enter only blurs the field, so saving has a single path through `onBlur` and one edit isn't sent
 * twice.
 */
function NameField({ name, onSave }: { name: string; onSave: (text: string) => Promise<string> }) {
  const field = useSavedText(name, (text) => onSave(text.trim()));
  return (
    <Input
      size="sm"
      aria-label={`Name: ${name}`}
      maxLength={DEPARTMENT_NAME_MAX}
      value={field.text}
      onChange={(event) => field.type(event.target.value)}
      onKeyDown={(event) => isEnter(event) && event.currentTarget.blur()}
      onBlur={() => {
        // "  Arbeit " is compared as "Arbeit". An empty or unchanged name sends no request, and
        // the reset also removes the extra spaces from the field.
        const text = field.text.trim();
        if (text && text !== name) void field.save();
        else field.reset();
      }}
      className="ui-row-text"
    />
  );
}

/**
 * Counts direct members only: an agent in a subdepartment doesn't count for its parent. The
 * counter in the row and the delete warning both use this, so they show the same numbers.
 */
function useMembers(departmentId: string): { agents: number; projects: number } {
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  // A missing or null `departmentId` matches no department, so agents and projects without one are
  // left out.
  const isIn = (item: { departmentId?: string | null }) => item.departmentId === departmentId;
  return { agents: agents.filter(isIn).length, projects: projects.filter(isIn).length };
}

function Counts({ departmentId }: { departmentId: string }) {
  const { agents, projects } = useMembers(departmentId);
  return (
    <span
      title="Agenten · Projekte mit genau dieser Abteilung"
      className="flex-none px-1 text-label tabular-nums text-text-3 max-sm:hidden"
    >
      {agents} · {projects}
    </span>
  );
}

/**
 * The confirmation text is built from the current members, the parent's name and whether
 * subdepartments exist, so that the person sees the effects before agreeing. For a top-level
 * department the parent's name is null.
 */
function DeleteButton({ department, departments }: Pick<DepartmentRowProps, 'department' | 'departments'>) {
  const { id, name, parentId } = department;
  const members = useMembers(id);

  async function remove(): Promise<void> {
    try {
      // A deletion can succeed and still leave some items unchanged. They are listed in the
      // success toast. If there are none, spreading `false` adds no description.
      const { skipped } = await api.deleteDepartment(id);
      toast.success(`Abteilung „${name}“ gelöscht`, {
        ...(skipped.length > 0 && { description: `Nicht geändert: ${skipped.join('; ')}` }),
      });
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <ConfirmButton
      title={`Abteilung „${name}“ löschen?`}
      text={deleteImpactText({
        ...members,
        parentName: byId(departments, parentId)?.name ?? null,
        hasChildren: departments.some((other) => other.parentId === id),
      })}
      confirmLabel="Löschen"
      destructive
      onConfirm={() => void remove()}
    >
      <IconButton label="Löschen" of={name} size="sm">
        <Trash2Icon aria-hidden />
      </IconButton>
    </ConfirmButton>
  );
}

/**
 * The callback gets null for the top level. `NONE` stays inside the select and must not reach the
 * server as an id.
 */
interface ParentSelectProps extends Pick<DepartmentRowProps, 'department' | 'departments'> {
  onChange: (parentId: string | null) => void;
}

function ParentSelect({ department, departments, onChange }: ParentSelectProps) {
  // A department with children can't get a parent, because its children would then be on a third
  // level. The select is therefore disabled, and its title tells why.
  const hasChildren = departments.some(({ parentId }) => parentId === department.id);
  // The department itself is removed from the options, so it can't become its own parent.
  return (
    <Select
      size="sm"
      label={`Elternabteilung: ${department.name}`}
      title={
        hasChildren ? 'Hat Unterabteilungen — kann selbst keine Unterabteilung werden' : 'Elternabteilung'
      }
      disabled={hasChildren}
      value={department.parentId ?? NONE}
      onChange={(next) => onChange(next === NONE ? null : next)}
      options={[
        { value: NONE, label: 'Oberste Ebene' },
        ...parentOptions(departments.filter(({ id }) => id !== department.id)),
      ]}
      className="ui-row-field"
    />
  );
}

/** The departments that can be a parent, as options of a select. */
export function parentOptions(departments: readonly Department[]): { value: string; label: string }[] {
  // Only top-level departments qualify, which keeps the tree at two levels.
  return departments
    .filter(({ parentId }) => parentId === null)
    .map(({ id, name }) => ({ value: id, label: `unter ${name}` }));
}

interface LeadSelectProps {
  department: Department;
  onChange: (leadId: string | null) => void;
}

function LeadSelect({ department, onChange }: LeadSelectProps) {
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  // The same candidates fill the options and limit the lookup of the current lead. If that lookup
  // finds nobody, the select shows "Keine Leitung".
  const candidates = departmentLeadCandidates(department.id, agents);
  const isEmpty = candidates.length === 0;
  return (
    <Select
      size="sm"
      label={`Leitung: ${department.name}`}
      title={
        isEmpty
          ? 'Noch keine Agenten in dieser Abteilung'
          : 'Leitung — steht im Organigramm über den anderen der Abteilung'
      }
      disabled={isEmpty}
      value={departmentLead(department, candidates)?.id ?? NONE}
      onChange={(next) => onChange(next === NONE ? null : next)}
      options={[
        { value: NONE, label: 'Keine Leitung' },
        ...candidates.map(({ id, name }) => ({ value: id, label: `Leitung: ${name}` })),
      ]}
      className="ui-row-field"
    />
  );
}
