/*
 * Draws a Radix checkbox, alone or in a row with its label and hint, and leaves the state to the
 * caller.
 */
import { Checkbox as Radix } from 'radix-ui';
import { type ReactNode, useId } from 'react';
import { cx } from './cx.ts';
import { CheckIcon, MinusIcon } from './icons.ts';

export interface CheckboxProps {
  checked: boolean | 'indeterminate';
  /**
   * Never gets `indeterminate`: a click on a box in that state reports true. The box changes only
   * when the caller passes the new `checked` back.
   */
  onChange: (checked: boolean) => void;
  /** Stands beside the box and can be clicked too. */
  children?: ReactNode;
  /** A second, quieter line. */
  text?: ReactNode;
  /** The accessible name of a box without words beside it. */
  label?: string;
  disabled?: boolean;
  /**
   * Goes to the outermost element: the row if there are children, otherwise the box.
   */
  className?: string;
}

export function Checkbox({ checked, onChange, children, text, label, disabled, className }: CheckboxProps) {
  // Ties the label to the box; the hint's id is this one with `t` appended.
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
