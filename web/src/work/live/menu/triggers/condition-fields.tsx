/*
 * Renders the path, the operator and the comparison value of a condition as controlled inputs. The
 * form belongs to the parent, and each edit is reported as a partial change for the parent to
 * merge. The value is kept as typed text and parsed here only to check it and to carry it over to
 * another operator.
 */
import type { LiveTriggerOp } from '@norv/shared/records/live';
import { Field, Input } from '../../../../ui/controls/field.tsx';
import { Select } from '../../../../ui/controls/select.tsx';
import { comparesNumbers, conditionValueText, parseConditionValue, takesValue } from './condition-value.ts';
import type { DatasetRuleForm } from './dataset-rule.ts';
import { CONDITION_OPS } from './kinds.tsx';

/**
 * Serves as the hint while the field is blank and as the error once it holds text that is not a
 * number.
 */
const NUMBER_NEEDED = 'Hier gehört eine Zahl hin, z. B. 10 oder 1,5.';

export interface ConditionFieldsProps {
  form: Pick<DatasetRuleForm, 'path' | 'op' | 'value'>;
  onChange: (change: Partial<DatasetRuleForm>) => void;
  hint: string;
}

/** The fields of a condition: the value to compare, the operator and the second value. */
export function ConditionFields({ form: { path, op, value }, onChange, hint }: ConditionFieldsProps) {
  // Also true for a blank value. With '>' the text "abc" parses to undefined and shows the error,
  // while "" shows only the hint.
  const lacksNumber = comparesNumbers(op) && parseConditionValue(value, op) === undefined;

  /**
   * Changes the operator. "1,5" is a number for some operators and a text for others, so a number is formatted again
   * for the new operator.
   */
  function changeOp(next: LiveTriggerOp): void {
    // Matters only when the two operators differ in notation. "1,5" under '>' becomes "1.5" under
    // '==', where the comma form would be read as text. In the other direction "10.000" under '=='
    // is the JSON number 10 and becomes "10"; left alone, '>' would read it as ten thousand.
    const number = comparesNumbers(op) !== comparesNumbers(next) ? parseConditionValue(value, op) : undefined;
    // Text that is not a number stays as typed. Operator and value go out in one change, so the
    // parent doesn't see the new operator with the old notation.
    onChange({ op: next, ...(typeof number === 'number' && { value: conditionValueText(number, next) }) });
  }

  return (
    <div className="grid gap-1.5">
      <div className="grid grid-cols-3 items-start gap-2 max-sm:grid-cols-1">
        <Field
          label={
            <>
              Feld <span className="font-normal text-text-3">(optional)</span>
            </>
          }
        >
          <Input
            code
            placeholder="z. B. length"
            value={path}
            onChange={(event) => onChange({ path: event.target.value })}
          />
        </Field>
        <Field label="Vergleich">
          <Select value={op} onChange={changeOp} options={CONDITION_OPS} />
        </Field>
        {takesValue(op) && (
          <Field
            label="Wert"
            error={lacksNumber && value.trim() && NUMBER_NEEDED}
            hint={lacksNumber && NUMBER_NEEDED}
          >
            <Input
              code
              placeholder="z. B. 10"
              value={value}
              onChange={(event) => onChange({ value: event.target.value })}
            />
          </Field>
        )}
      </div>
      <p className="text-label text-pretty text-text-3">{hint}</p>
    </div>
  );
}
