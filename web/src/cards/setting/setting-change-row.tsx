/*
 * Shows one changed field of a setting card and lets the person edit its new value.
 * SettingChangeRow chooses the value to show and hands it to one of two views: LongField for the
 * fields in AGENT_FILE_FIELDS, ShortField for the others. The views hold no state: each edit goes
 * up through setValue and comes back as value, so the parent owns the text.
 */
import type { SettingChange } from '@norv/shared/records/agent';
import { settingOptions, settingValueLabel } from '@norv/shared/setting-options';
import { Input, Textarea } from '../../ui/controls/field.tsx';
import { Select } from '../../ui/controls/select.tsx';
import { ArrowRightIcon } from '../../ui/icons.ts';
import { DiffBox, DiffLine, diffWithContext, lineDiff } from '../../widgets/diff.tsx';
import { AGENT_FILE_FIELDS } from '../../widgets/records/tools.tsx';

export interface SettingChangeRowProps {
  change: SettingChange;
  editing: boolean;
  /** The new value as the person has edited it. */
  value: string;
  setValue: (value: string) => void;
  /** The card is decided, so show the new value from the card instead of the edited one. */
  done: boolean;
}

/** One changed field. Short values are shown as old and new value, long texts as a diff. */
export function SettingChangeRow({ change, editing, value, setValue, done }: SettingChangeRowProps) {
  const { field, label, old } = change;
  const shown = done ? change.new : value;
  // Both views take the same FieldProps, so one tag can draw either. They are defined at module
  // level and keep their identity between renders; a component created in here would be mounted
  // anew on each keystroke and lose the focus.
  const Row = AGENT_FILE_FIELDS.includes(field) ? LongField : ShortField;
  return (
    <div className="grid gap-1">
      <p className="text-text-3">{label}</p>
      <Row field={field} label={label} old={old} value={shown} editing={editing} setValue={setValue} />
    </div>
  );
}

interface FieldProps {
  field: string;
  label: string;
  old: string;
  value: string;
  editing: boolean;
  setValue: (value: string) => void;
}

function ShortField({ field, label, old, value, editing, setValue }: FieldProps) {
  // While editing, a field with options gets a Select and one without gets a free Input. Labels
  // are only for display, as the controls work with the raw value. An empty old value appears as a
  // dash.
  const options = settingOptions(field);
  return (
    <div className="flex flex-wrap items-center gap-2">
      <span className="max-w-full rounded-small bg-quiet px-2 py-0.5 wrap-anywhere text-text-3 line-through">
        {old ? settingValueLabel(field, old) : '—'}
      </span>
      <ArrowRightIcon aria-label="wird zu" className="size-3.5 text-text-3" />
      {!editing ? (
        <span className="max-w-full rounded-small bg-strong px-2 py-0.5 font-medium wrap-anywhere text-on-strong">
          {settingValueLabel(field, value)}
        </span>
      ) : options ? (
        <Select
          size="sm"
          label={label}
          value={value}
          onChange={setValue}
          options={options}
          className="w-auto max-w-full"
        />
      ) : (
        <Input
          size="sm"
          code
          aria-label={label}
          value={value}
          onChange={(event) => setValue(event.target.value)}
          className="w-auto min-w-[min(10rem,100%)] flex-1"
        />
      )}
    </div>
  );
}

function LongField({ label, old, value, editing, setValue }: FieldProps) {
  if (editing) {
    return (
      <Textarea
        code
        aria-label={label}
        maxRows={24}
        value={value}
        onChange={(event) => setValue(event.target.value)}
        className="min-h-40"
      />
    );
  }
  // Runs of unchanged lines arrive as a gap with their count n: 1 gives "1 unveränderte Zeile" and
  // 4 gives "4 unveränderte Zeilen". The diff compares with the edited value, so it reflects the
  // person's edits once the text field closes.
  return (
    <DiffBox>
      {diffWithContext(lineDiff(old, value)).map((line, index) =>
        line.kind === 'gap' ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines are drawn anew as a whole
          <p key={index} className="px-3 py-0.5 text-text-3">
            ⋯ {line.n} unveränderte Zeile{line.n !== 1 && 'n'}
          </p>
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines are drawn anew as a whole
          <DiffLine key={index} kind={KINDS[line.kind]} text={line.text} />
        ),
      )}
    </DiffBox>
  );
}

/**
 * Translates the line kinds of the diff into those of DiffLine. A gap needs no entry, because it
 * is handled before the lookup.
 */
const KINDS = { added: 'plus', removed: 'minus', same: 'same' } as const;
