import { singleLine } from '@norv/shared/text';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { Input } from '../../ui/controls/field.tsx';
import { isEnter } from '../../ui/keys.ts';
import { KeyValue } from '../../widgets/panel.tsx';
import { toastError } from '../../widgets/toast-error.ts';

/** A field for a round's title, saved on blur. Give it a new `key` when the stored title changes. */
export function RoundTitleField({ chatId, title }: { chatId: string; title: string }) {
  const [text, setText] = useState(title);

  async function save(): Promise<void> {
    const next = singleLine(text);
    if (!next || next === title) {
      setText(title);
      return;
    }
    try {
      await api.updateGroup(chatId, { title: next });
    } catch (error) {
      setText(title);
      toastError(error);
    }
  }

  return (
    <Input
      aria-label="Name der Runde"
      maxLength={80}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => void save()}
      onKeyDown={(event) => {
        if (isEnter(event)) event.currentTarget.blur();
        if (event.key === 'Escape') setText(title);
      }}
    />
  );
}

export interface BlurNumberFieldProps {
  label: string;
  /** The stored value. Give the field a new `key` when it changes. */
  value: number;
  /** Gets the text exactly as typed, without any validation. */
  onSave: (text: string) => Promise<unknown> | undefined;
  /** Shown instead of the value 0. */
  placeholder?: string;
}

/** A number field in a list of settings, saved on blur. */
export function BlurNumberField({ label, value, onSave, placeholder }: BlurNumberFieldProps) {
  const stored = placeholder && value === 0 ? '' : String(value).replace('.', ',');
  const [text, setText] = useState(stored);

  async function save(): Promise<void> {
    await onSave(text);
    // Show the stored value again, in case the daemon has refused or changed the new one.
    setText(stored);
  }

  return (
    <KeyValue k={label} className="items-center">
      <Input
        size="sm"
        aria-label={label}
        inputMode="decimal"
        placeholder={placeholder}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onBlur={() => void save()}
        onKeyDown={(event) => {
          if (isEnter(event)) event.currentTarget.blur();
        }}
        className="w-16 text-right tabular-nums"
      />
    </KeyValue>
  );
}
