import { type ReactNode, useState } from 'react';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';

export interface KeyFormProps {
  /** The accessible name of the field. */
  label: string;
  placeholder: string;
  saveLabel?: string;
  /** The state of the button, as `useActions` gives it. */
  busy?: boolean;
  disabled?: boolean;
  /** Called with the trimmed key. The field is cleared if the promise resolves to true. */
  onSave: (key: string) => Promise<boolean>;
  /** Further buttons. */
  children?: ReactNode;
  className?: string;
}

/** A masked field for a key or token that is stored in the vault and never shown again. */
export function KeyForm(props: KeyFormProps) {
  const { label, placeholder, saveLabel = 'Speichern', busy, disabled, onSave, children, className } = props;
  const [text, setText] = useState('');
  const key = text.trim();

  async function save(): Promise<void> {
    if (!key || busy || disabled) return;
    // Text that was typed during the save is kept.
    if (await onSave(key)) setText((now) => (now.trim() === key ? '' : now));
  }

  return (
    <form
      className={cx('ui-row w-full items-center gap-2', className)}
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
      <Input
        type="password"
        code
        size="sm"
        aria-label={label}
        // Browsers ignore "off" on masked fields and fill in a stored password.
        autoComplete="new-password"
        placeholder={placeholder}
        value={text}
        onChange={(event) => setText(event.target.value)}
        className="ui-row-field"
      />
      <Button
        type="submit"
        size="sm"
        aria-label={`${saveLabel}: ${label}`}
        busy={busy}
        disabled={disabled || !key}
      >
        {saveLabel}
      </Button>
      {children}
    </form>
  );
}
