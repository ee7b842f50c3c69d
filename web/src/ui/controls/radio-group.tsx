import { RadioGroup as Radix } from 'radix-ui';
import type { ReactNode } from 'react';
import { cx } from '../cx.ts';

interface RadioOption<Value extends string> {
  value: Value;
  label: ReactNode;
  /** The consequence of choosing this option. */
  text?: ReactNode;
  icon?: ReactNode;
  disabled?: boolean;
}

export interface RadioGroupProps<Value extends string> {
  label: string;
  value: Value | null;
  onChange: (value: Value) => void;
  options: readonly RadioOption<Value>[];
  disabled?: boolean;
  /** For a choice with consequences: arrow keys only move the focus, and the space bar chooses. */
  chooseBySpace?: boolean;
  /** Classes for the grid of options, such as `sm:grid-cols-3`. */
  className?: string;
}

/** A choice between a few options, each with an icon, a name and an explanation. */
export function RadioGroup<Value extends string>(props: RadioGroupProps<Value>) {
  return (
    <Radix.Root
      aria-label={props.label}
      value={props.value}
      onValueChange={(next) => props.onChange(next as Value)}
      disabled={props.disabled}
      className={cx('ui-radios', props.className)}
    >
      {props.options.map((option) => (
        <Radix.Item
          key={option.value}
          value={option.value}
          disabled={option.disabled}
          className="ui-radio"
          // Radix chooses an item that an arrow key has focused, unless the event's default is prevented.
          onFocus={props.chooseBySpace ? (event) => event.preventDefault() : undefined}
        >
          <span className="ui-radio-mark" aria-hidden />
          <span className="ui-radio-words">
            <span className="ui-radio-label">
              {option.icon}
              {option.label}
            </span>
            {option.text && <span className="ui-field-hint">{option.text}</span>}
          </span>
        </Radix.Item>
      ))}
    </Radix.Root>
  );
}
