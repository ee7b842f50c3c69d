import { readAmount } from '@norv/shared/amounts';
import { amountText } from '../../client/rules/amount.ts';
import { Input } from '../../ui/controls/field.tsx';
import { isEnter } from '../../ui/keys.ts';
import { useSavedText } from '../../widgets/forms/use-saved-text.ts';

const MIN_EUR = 0.01;

export interface EuroAmountFieldProps {
  label: string;
  value: number;
  /** The amount is being saved, and the text can't be changed. */
  busy?: boolean;
  /** Called on blur if the amount has changed. Resolves to whether it was stored. */
  onSave: (amount: number) => Promise<boolean>;
}

/**
 * A field for an amount in euros. It is a text field, because number fields parse commas and points in the browser's
 * language: an English browser turns "12,5" into 125.
 */
export function EuroAmountField({ label, value, busy, onSave }: EuroAmountFieldProps) {
  const field = useSavedText(amountText(value), async (text) => {
    const amount = typedEur(text);
    return amount !== null && (await onSave(amount)) ? amountText(amount) : null;
  });

  function leave(): void {
    const amount = typedEur(field.text);
    if (amount === null || amount < MIN_EUR || amount === value) field.reset();
    else void field.save();
  }

  return (
    <span className="inline-flex items-center gap-2">
      <Input
        code
        inputMode="decimal"
        autoComplete="off"
        aria-label={label}
        className="w-28 text-right"
        value={field.text}
        readOnly={busy}
        onChange={(event) => field.type(event.target.value)}
        onBlur={leave}
        onKeyDown={(event) => {
          if (isEnter(event)) event.currentTarget.blur();
        }}
      />
      €
    </span>
  );
}

/** Reads typed euros. Null for other texts and currencies, and for "1,000", which could be a thousand euros or one. */
function typedEur(text: string): number | null {
  const { size = null, unclearMark, currency = '€' } = readAmount(text) ?? {};
  return unclearMark !== ',' && currency === '€' ? size : null;
}
