/*
 * Renders the part of a round's form that picks its mode and, for a work round, its goal and time
 * limit. It keeps no state: values come in through the form, and each edit goes out through one
 * callback. The list of modes is exported so that another picker can offer the same choice.
 * Leaving work mode hides the goal and the hours without clearing them, so they are back when the
 * person returns to it.
 */
import { Field, Input } from '../../ui/controls/field.tsx';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import type { RoundForm } from '../../widgets/records/rounds.tsx';

/**
 * The const assertion keeps each value as a literal type. Without it they would widen to string.
 */
export const ROUND_MODES = [
  { value: 'talk', label: 'Gespräch' },
  { value: 'work', label: 'Arbeitsrunde' },
] as const;

export interface RoundModeFieldsProps {
  form: RoundForm;
  /**
   * Gets just the key that changed, such as { goal: 'x' }. The caller has to merge it into its
   * form, or the other values are lost.
   */
  onChange: (change: Partial<RoundForm>) => void;
  /** Prefix for the element ids of the fields. */
  idPrefix: string;
}

/** Fields to choose whether a round only talks or works towards a goal. */
export function RoundModeFields({ form, onChange, idPrefix }: RoundModeFieldsProps) {
  const work = form.mode === 'work';
  return (
    <>
      <div className="ui-field">
        <span className="ui-field-label">Modus</span>
        <SegmentedChoice
          label="Modus"
          value={form.mode}
          options={ROUND_MODES}
          onChange={(mode) => onChange({ mode })}
        />
        <p className="ui-field-hint">
          {work
            ? 'Arbeitet selbstständig auf das Ziel hin, bis die Leitung abschließt oder die Zeit um ist. Kosten zählen zur Kostengrenze.'
            : 'Ruht nach jedem Durchgang und wartet auf dich.'}
        </p>
      </div>
      {work && (
        <div className="grid gap-4 sm:grid-cols-[minmax(0,1fr)_8rem]">
          <Field label="Ziel" id={`${idPrefix}-goal`}>
            <Input
              maxLength={300}
              placeholder="z. B. Moodboard für die Startseite steht"
              value={form.goal}
              onChange={(event) => onChange({ goal: event.target.value })}
            />
          </Field>
          <Field label="Zeitgrenze (Std.)" id={`${idPrefix}-hours`}>
            <Input
              inputMode="decimal"
              value={form.hours}
              onChange={(event) => onChange({ hours: event.target.value })}
            />
          </Field>
        </div>
      )}
    </>
  );
}
