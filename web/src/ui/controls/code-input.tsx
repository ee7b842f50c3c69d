import { type Ref, useState } from 'react';
import { cx } from '../cx.ts';
import { useFieldProps } from './field.tsx';

const SLOTS = [0, 1, 2, 3, 4, 5];

export interface CodeInputProps {
  value: string;
  /** Called for each change, including the one that completes the six digits. */
  onChange: (value: string) => void;
  label?: string;
  disabled?: boolean;
  autoFocus?: boolean;
  className?: string;
  ref?: Ref<HTMLInputElement>;
}

/**
 * Six digits from another device. One real field lies over the drawn slots: paste, the phone's suggestion from a
 * message and screen readers work as in any other field.
 */
export function CodeInput({ value, onChange, label, disabled, autoFocus, className, ref }: CodeInputProps) {
  const [focused, setFocused] = useState(false);
  const current = Math.min(value.length, SLOTS.length - 1);
  return (
    <div className={cx('ui-code', className)} data-disabled={disabled || undefined}>
      <input
        {...useFieldProps({})}
        ref={ref}
        type="text"
        inputMode="numeric"
        autoComplete="one-time-code"
        aria-label={label}
        disabled={disabled}
        // biome-ignore lint/a11y/noAutofocus: the caller asks for it where the code is all there is to do
        autoFocus={autoFocus}
        value={value}
        onChange={(event) => {
          const digits = event.target.value.replace(/\D/g, '').slice(0, SLOTS.length);
          if (digits !== value) onChange(digits);
        }}
        // Typed digits are always appended, because a cursor between the drawn slots would be invisible.
        onSelect={({ currentTarget: field }) => {
          if (field.selectionStart === field.selectionEnd)
            field.setSelectionRange(value.length, value.length);
        }}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
      />
      {SLOTS.map((slot) => (
        <span
          key={slot}
          aria-hidden
          className="ui-code-slot"
          data-current={(focused && slot === current) || undefined}
        >
          {value[slot]}
        </span>
      ))}
    </div>
  );
}
