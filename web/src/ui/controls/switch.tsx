import { Switch as Radix } from 'radix-ui';
import { cx } from '../cx.ts';
import { useFieldProps } from './field.tsx';

export interface SwitchProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** The accessible name, needed when neither a `Field` nor a `label` element names the switch. */
  label?: string;
  id?: string;
  disabled?: boolean;
  /** A change is being saved. The switch then ignores further changes but keeps the focus. */
  busy?: boolean;
  className?: string;
}

/** A switch for a setting that takes effect immediately. */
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
