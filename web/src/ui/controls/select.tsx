import { Select as Radix } from 'radix-ui';
import { type ReactNode, useState } from 'react';
import { cx } from '../cx.ts';
import { CheckIcon, ChevronDownIcon } from '../icons.ts';
import { useFieldProps } from './field.tsx';

export interface SelectProps<Value extends string> {
  value: Value;
  onChange: (value: Value) => void;
  /** `SelectItem`, `SelectGroup` and `SelectSeparator`, or just the options. */
  children?: ReactNode;
  options?: readonly SelectOption<Value>[];
  /** The accessible name, needed when no `Field` surrounds the select. */
  label?: string;
  /** The control's id, needed when the label of the surrounding `Field` belongs to another control. */
  id?: string | undefined;
  placeholder?: string;
  /** The content of the closed select, if it differs from the chosen entry. */
  display?: ReactNode;
  /** A native tooltip of the closed select. */
  title?: string;
  size?: 'sm' | 'md';
  disabled?: boolean;
  defaultOpen?: boolean;
  className?: string;
}

export interface SelectOption<Value extends string = string> {
  value: Value;
  label: ReactNode;
  /** A second line in a lighter colour. */
  text?: ReactNode;
  icon?: ReactNode;
  disabled?: boolean;
}

/** A control for choosing one of several options. Typing jumps to an entry. */
export function Select<Value extends string>({
  value,
  onChange,
  children,
  options,
  label,
  id,
  placeholder,
  display,
  title,
  size = 'md',
  disabled,
  defaultOpen,
  className,
}: SelectProps<Value>) {
  return (
    <Radix.Root
      value={value}
      onValueChange={(next) => onChange(next as Value)}
      disabled={disabled}
      defaultOpen={defaultOpen}
    >
      <Radix.Trigger
        {...useFieldProps({ id })}
        aria-label={label}
        title={title}
        data-size={size}
        className={cx('ui-input ui-select', className)}
      >
        <span className="ui-select-value">
          <Radix.Value placeholder={placeholder}>{display}</Radix.Value>
        </span>
        <ChevronDownIcon aria-hidden className="ui-select-chevron" />
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          position="popper"
          sideOffset={4}
          collisionPadding={8}
          data-region="floating"
          className="ui-layer ui-menu"
        >
          <Radix.Viewport>
            {options?.map((option) => (
              <SelectItem key={option.value} {...option} />
            ))}
            {children}
          </Radix.Viewport>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

export interface LazySelectProps<Value extends string>
  extends Omit<SelectProps<Value>, 'id' | 'children' | 'options' | 'placeholder' | 'defaultOpen'> {
  options: () => readonly SelectOption<Value>[];
  display: ReactNode;
  label: string;
}

/** A select for each row of a long list. It renders only a button with the chosen entry until it is first used. */
export function LazySelect<Value extends string>({ options, ...props }: LazySelectProps<Value>) {
  const [isUsed, setUsed] = useState(false);
  if (isUsed) return <Select {...props} defaultOpen options={options()} />;
  return (
    <button
      type="button"
      role="combobox"
      aria-expanded={false}
      aria-haspopup="listbox"
      aria-label={props.label}
      title={props.title}
      disabled={props.disabled}
      data-size={props.size ?? 'md'}
      onClick={() => setUsed(true)}
      onKeyDown={({ key }) => {
        if (key === 'ArrowDown' || key === 'ArrowUp') setUsed(true);
      }}
      className={cx('ui-input ui-select', props.className)}
    >
      <span className="ui-select-value">{props.display}</span>
      <ChevronDownIcon aria-hidden className="ui-select-chevron" />
    </button>
  );
}

export interface SelectItemProps extends SelectOption {
  /** The entry's depth in a tree; 0 or nothing is the top level. */
  level?: number;
}

export function SelectItem({ value, label, text, icon, disabled, level = 0 }: SelectItemProps) {
  return (
    <Radix.Item
      value={value}
      disabled={disabled}
      // Radix would name the entry by its first line only. Without this attribute, its whole content is the name.
      aria-labelledby={undefined}
      className="ui-menu-item"
      style={level ? { '--level': level } : undefined}
    >
      <span className="ui-menu-label">
        <Radix.ItemText>
          <span className="ui-select-entry">
            {icon}
            <span>{label}</span>
          </span>
        </Radix.ItemText>
        {text && <span className="ui-menu-text">{text}</span>}
      </span>
      <Radix.ItemIndicator className="ui-menu-check">
        <CheckIcon aria-hidden />
      </Radix.ItemIndicator>
    </Radix.Item>
  );
}

export function SelectGroup({ label, children }: { label: string; children: ReactNode }) {
  return (
    <Radix.Group>
      <Radix.Label className="ui-menu-heading">{label}</Radix.Label>
      {children}
    </Radix.Group>
  );
}

export function SelectSeparator() {
  return <Radix.Separator className="ui-menu-separator" />;
}
