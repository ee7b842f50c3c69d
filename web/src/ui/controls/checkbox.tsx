import { Checkbox as Radix } from 'radix-ui';
import { type ReactNode, useId } from 'react';
import { cx } from '../cx.ts';
import { CheckIcon, MinusIcon } from '../icons.ts';

export interface CheckboxProps {
  checked: boolean | 'indeterminate';
  onChange: (checked: boolean) => void;
  /** The label beside the box. A click on it toggles the box. */
  children?: ReactNode;
  /** A second line in a lighter colour. */
  text?: ReactNode;
  /** The accessible name of a checkbox without a visible label. */
  label?: string;
  disabled?: boolean;
  className?: string;
}

export function Checkbox({ checked, onChange, children, text, label, disabled, className }: CheckboxProps) {
  const id = useId();
  const box = (
    <Radix.Root
      id={id}
      checked={checked}
      onCheckedChange={(next) => onChange(next === true)}
      aria-label={label}
      aria-describedby={text ? `${id}t` : undefined}
      disabled={disabled}
      className={cx('ui-checkbox', !children && className)}
    >
      <Radix.Indicator>{checked === 'indeterminate' ? <MinusIcon /> : <CheckIcon />}</Radix.Indicator>
    </Radix.Root>
  );
  if (!children) return box;
  return (
    <div className={cx('ui-check-row', className)}>
      {box}
      <div>
        <label htmlFor={id}>{children}</label>
        {text && (
          <p id={`${id}t`} className="ui-field-hint">
            {text}
          </p>
        )}
      </div>
    </div>
  );
}
