/*
 * Renders options as a group of radio buttons and reports the wanted value through `onChange`. It
 * keeps no state: the chosen option follows from `value`, so a click or arrow key changes nothing
 * on screen until the parent passes the new value. The group has a single tab stop, and the arrow
 * keys move within it.
 */
import type { KeyboardEvent, ReactNode } from 'react';
import { cx } from '../../ui/cx.ts';

export interface SegmentedChoiceProps<Value extends string> {
  label: string;
  value: Value;
  options: readonly { value: Value; label: ReactNode; title?: string; disabled?: boolean }[];
  /** Called for each click, even on the option that is already chosen. */
  onChange: (value: Value) => void;
  size?: 'default' | 'sm';
  disabled?: boolean;
  className?: string;
}

const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/** A row of options of which one is chosen. */
export function SegmentedChoice<Value extends string>(props: SegmentedChoiceProps<Value>) {
  const { label, value, options, onChange, size = 'default', disabled, className } = props;
  const chosen = options.findIndex((option) => option.value === value);

  function move(event: KeyboardEvent<HTMLElement>): void {
    // Other keys give undefined, so Tab, Enter and Space keep their normal effect.
    const step = STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    const count = options.length;
    // Lists the indexes in the order they are tried, wrapping at the ends. Of three options with
    // the first chosen, ArrowLeft gives 2, 1, 0. Adding `count` keeps the sum from going negative,
    // and the starting option comes last.
    const others = options.map((_, index) => (Math.max(chosen, 0) + step * (index + 1) + count) % count);
    const next = others.find((index) => !options[index]?.disabled);
    const option = next !== undefined && options[next];
    if (!option) return;
    onChange(option.value);
    // Counts buttons in the group, so an option's label must not contain a button itself.
    event.currentTarget.querySelectorAll('button')[next]?.focus();
  }

  return (
    <div
      role="radiogroup"
      aria-label={label}
      data-size={size}
      onKeyDown={move}
      className={cx('ui-segments', className)}
    >
      {options.map((option, index) => (
        // biome-ignore lint/a11y/useSemanticElements: a radio button that reports a click on what is chosen already
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={index === chosen}
          tabIndex={index === Math.max(chosen, 0) ? 0 : -1}
          disabled={disabled || option.disabled}
          title={option.title}
          onClick={() => onChange(option.value)}
          className="ui-segment"
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
