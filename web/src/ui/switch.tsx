import { Switch as Radix } from 'radix-ui';
import { cx } from './cx.ts';
import { useFieldProps } from './field.tsx';

export interface SwitchProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** The accessible name, where no `Field` or `label` element names it. */
  label?: string;
  id?: string;
  disabled?: boolean;
  /** A change is being saved: further ones are ignored, and the switch keeps the focus. */
  busy?: boolean;
  className?: string;
}

/** On or off, at once. */
export function Switch({ checked, onChange, label, id, disabled, busy, className }: SwitchProps) {
  return (
    <Radix.Root
      {...useFieldProps({ id })}
      checked={checked}
      onCheckedChange={(next) => busy || onChange(next)}
      aria-busy={busy || undefined}
      aria-label={label}
      disabled={disabled}
      className={cx('ui-switch', className)}
    >
      <Radix.Thumb className="ui-switch-thumb" />
    </Radix.Root>
  );
}
