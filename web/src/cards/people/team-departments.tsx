/*
 * Shows the new departments that come with a proposed team, as editable chips before the decision
 * and as a read-only badge after it. The editable list keeps no state: adding, renaming and moving
 * build a new array for onChange, and the caller passes the result back as props. Removal has its
 * own callback. The read-only badge works from the proposal too, but prefers the department that
 * now exists under the same id.
 */
import type { DepartmentProposal } from '@norv/shared/records/agent';
import { validParentId } from '@norv/shared/team/departments';
import { byId } from '../../client/lookup.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { Select } from '../../ui/controls/select.tsx';
import { cx } from '../../ui/cx.ts';
import { Badge } from '../../ui/display/badge.tsx';
import { PlusIcon, XIcon } from '../../ui/icons.ts';
import {
  DepartmentIcon,
  NO_DEPARTMENT_VALUE,
  useDepartments,
} from '../../widgets/departments/departments.tsx';
import { ReadersLine } from '../../widgets/records/readers.tsx';
import { newDepartment } from './proposal-rules.ts';

export interface TeamDepartmentsProps {
  departments: readonly DepartmentProposal[];
  /**
   * Receives the complete new list, not a single department, so the caller can store it as it is.
   */
  onChange: (departments: DepartmentProposal[]) => void;
  /**
   * Separate from onChange because agents may still point at the removed key. The caller has to
   * clear their department in the same step, and this component doesn't see the agents.
   */
  onRemove: (key: string) => void;
  /** Whether a selected agent belongs to the department. */
  isUsed: (key: string) => boolean;
}

/** The departments that would be created with a team. The person can rename, move and remove them. */
export function TeamDepartments({ departments, onChange, onRemove, isUsed }: TeamDepartmentsProps) {
  // A new entry gets its key from the whole list. With new:1 and new:3 left, counting starts at 2
  // + 1 = 3, which is taken, so the key becomes new:4. The key also serves as the React key, so a
  // chip keeps its focus while its name changes.
  return (
    <section className="grid gap-2">
      <header className="flex flex-wrap items-center justify-between gap-x-2">
        <h4 className="font-medium">Neue Abteilungen</h4>
        <Button
          size="xs"
          variant="ghost"
          className="-mr-2"
          onClick={() => onChange([...departments, newDepartment(departments)])}
        >
          <PlusIcon aria-hidden className="size-3.5" />
          Abteilung
        </Button>
      </header>
      {departments.length === 0 ? (
        <p className="text-text-3">Keine — die Agenten kommen in bestehende Abteilungen oder ohne.</p>
      ) : (
        <div className="flex flex-wrap gap-2">
          {departments.map((department) => (
            <EditableChip
              key={department.key}
              department={department}
              dashed={!isUsed(department.key)}
              onChange={(part) =>
                onChange(departments.map((one) => (one === department ? { ...one, ...part } : one)))
              }
              onRemove={() => onRemove(department.key)}
            />
          ))}
        </div>
      )}
      {departments.length > 0 && <ReadersLine of={{ type: 'department' }} />}
    </section>
  );
}

interface EditableChipProps {
  department: DepartmentProposal;
  /**
   * True when no selected agent belongs to the department. This is only a hint: a named department
   * is still created without agents.
   */
  dashed: boolean;
  /**
   * Takes just the changed fields. The list merges them into the matching entry.
   */
  onChange: (part: Partial<DepartmentProposal>) => void;
  onRemove: () => void;
}

/**
 * Passes the name on exactly as typed, spaces included. Trimming and dropping unnamed departments
 * happens later, when teamRequest builds the request.
 */
function EditableChip({ department, dashed, onChange, onRemove }: EditableChipProps) {
  const existing = useDepartments();
  // Only existing top-level departments are offered as parents, so a proposed department can't be
  // put under another proposed one here. Without such a parent, the select is left out.
  const roots = existing.filter(({ parentId }) => !parentId);
  // When validParentId returns nothing, the select shows the top level, but the stored parentId
  // stays as it is until the person picks something. The select has no null value, so
  // NO_DEPARTMENT_VALUE stands in and is turned back into null.
  return (
    <div
      className={cx(
        // One border around the name and the parent field, instead of nested boxes.
        'flex max-w-full items-center rounded-control border border-line-strong pr-1 has-[input:focus]:border-focus max-sm:w-full max-xs:flex-wrap *:[.ui-input]:border-0 *:[.ui-input]:bg-transparent *:[.ui-input]:focus:shadow-none',
        dashed && 'border-dashed',
      )}
    >
      <Input
        size="sm"
        // A department without a name was just added, so focus its name field.
        autoFocus={department.name === ''}
        aria-label="Name der Abteilung"
        placeholder="Name"
        maxLength={40}
        value={department.name}
        onChange={(event) => onChange({ name: event.target.value })}
        className="flex-1 max-xs:basis-full sm:w-36"
      />
      {roots.length > 0 && (
        <Select
          size="sm"
          label="Unter welcher Abteilung"
          value={validParentId(department.parentId, existing) ?? NO_DEPARTMENT_VALUE}
          onChange={(next) => onChange({ parentId: next === NO_DEPARTMENT_VALUE ? null : next })}
          options={[
            { value: NO_DEPARTMENT_VALUE, label: 'oberste Ebene' },
            ...roots.map(({ id, name }) => ({ value: id, label: `unter ${name}` })),
          ]}
          className="w-auto max-w-40 shrink max-xs:flex-1 text-text-2"
        />
      )}
      <IconButton size="xs" label="Abteilung entfernen" onClick={onRemove}>
        <XIcon aria-hidden />
      </IconButton>
    </div>
  );
}

/** A department of a decided proposal, with its current name and parent. */
export function ProposedDepartmentChip({ department }: { department: DepartmentProposal }) {
  const departments = useDepartments();
  const live = byId(departments, department.id);
  // A live department decides its own parent, even when that is null after a move to the top
  // level. One that existed before but is no longer found shows no parent. Otherwise the proposed
  // parentId is used.
  const parent = byId(departments, live ? live.parentId : department.existing ? null : department.parentId);
  return (
    <Badge outline title={department.existing ? 'Gab es schon — übernommen statt neu angelegt' : undefined}>
      <DepartmentIcon department={live} />
      <span className="truncate">
        {live?.name ?? department.name}
        <span className="font-normal text-text-3">
          {parent && ` · unter ${parent.name}`}
          {department.existing && ' · bestand schon'}
        </span>
      </span>
    </Badge>
  );
}
