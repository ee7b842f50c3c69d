import { useState } from 'react';
import { Input } from '../../ui/field.tsx';
import { isEnter } from '../../ui/keys.ts';
import { amountText, parseAmount } from './amount.ts';

const MIN_EUR = 0.01;

export interface EuroAmountFieldProps {
  label: string;
  value: number;
  /** Saving: the text can't be changed meanwhile. */
  busy?: boolean;
  /** Called when the person leaves the field with another amount. */
  onSave: (amount: number) => void;
}

/**
 * An amount in euros. The field is a text field, since number fields read commas and points in the browser's language:
 * an English one turns "12,5" into 125.
 */
export function EuroAmountField({ label, value, busy, onSave }: EuroAmountFieldProps) {
  const [text, setText] = useState(() => amountText(value));
  const [shownValue, setShownValue] = useState(value);
  if (value !== shownValue) {
    setShownValue(value);
    setText(amountText(value));
  }

  function leave(): void {
    if (text === amountText(value)) return;
    const amount = parseAmount(text);
    if (amount === null || amount < MIN_EUR || amount === value) setText(amountText(value));
    else onSave(amount);
  }

  return (
    <span className="inline-flex items-center gap-2">
      <Input
        code
        inputMode="decimal"
        autoComplete="off"
        aria-label={label}
        className="w-28 text-right"
        value={text}
        readOnly={busy}
        onChange={(event) => setText(event.target.value)}
        onBlur={leave}
        onKeyDown={(event) => {
          if (isEnter(event)) event.currentTarget.blur();
        }}
      />
      €
    </span>
  );
}
