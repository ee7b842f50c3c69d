import { ToggleGroup as Radix } from 'radix-ui';
import type { ReactNode } from 'react';
import { cx } from './cx.ts';
import { Tooltip } from './tooltip.tsx';

export interface ToggleOption<Value extends string> {
  value: Value;
  /** The accessible name, and the tooltip when there is only an icon. */
  label: string;
  icon?: ReactNode;
  disabled?: boolean;
}

export interface ToggleGroupProps<Value extends string> {
  label: string;
  /** Those that are pressed. */
  value: readonly Value[];
  onChange: (value: Value[]) => void;
  options: readonly ToggleOption<Value>[];
  /** Icons alone, with the names as tooltips. */
  iconsOnly?: boolean;
  /** Pressed ones stand out, where it matters which they are. */
  inverted?: boolean;
  disabled?: boolean;
  className?: string;
}

/** Several buttons that stay pressed, each for itself. For one of several there is `SegmentedChoice`. */
export function ToggleGroup<Value extends string>(props: ToggleGroupProps<Value>) {
  return (
    <Radix.Root
      type="multiple"
      aria-label={props.label}
      value={[...props.value]}
      onValueChange={(next) => props.onChange(next as Value[])}
      disabled={props.disabled}
      data-inverted={props.inverted || undefined}
      className={cx('ui-toggles', props.className)}
    >
      {props.options.map((option) => (
        <Tooltip key={option.value} text={props.iconsOnly ? option.label : null}>
          <Radix.Item
            value={option.value}
            disabled={option.disabled}
            aria-label={props.iconsOnly ? option.label : undefined}
            className="ui-toggle"
          >
            {option.icon}
            {!props.iconsOnly && option.label}
          </Radix.Item>
        </Tooltip>
      ))}
    </Radix.Root>
  );
}
