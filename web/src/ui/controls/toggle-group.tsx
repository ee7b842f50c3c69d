import { ToggleGroup as Radix } from 'radix-ui';
import type { ReactNode } from 'react';
import { cx } from '../cx.ts';
import { Tooltip } from '../layers/tooltip.tsx';

interface ToggleOption<Value extends string> {
  value: Value;
  /** The accessible name, and the tooltip if only the icon is shown. */
  label: string;
  icon?: ReactNode;
  disabled?: boolean;
}

export interface ToggleGroupProps<Value extends string> {
  label: string;
  /** The options that are switched on. */
  value: readonly Value[];
  onChange: (value: Value[]) => void;
  options: readonly ToggleOption<Value>[];
  /** Shows only icons, with the labels as tooltips. */
  iconsOnly?: boolean;
  /** Gives the options that are switched on a strong contrast. */
  inverted?: boolean;
  disabled?: boolean;
  className?: string;
}

/** A row of buttons that are switched on and off independently. Use `SegmentedChoice` for choosing one of several. */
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
