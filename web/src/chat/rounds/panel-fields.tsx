import { singleLine } from '@norv/shared/text';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { Input } from '../../ui/field.tsx';
import { isEnter } from '../../ui/keys.ts';
import { KeyValue } from '../../widgets/panel.tsx';
import { toastError } from '../../widgets/toast-error.ts';

/** The name of a round, saved when the person leaves the field. Another `key` takes another title. */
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
  /** Another `key` takes another value. */
  value: number;
  /** Gets the text as typed, whatever it is. */
  onSave: (text: string) => Promise<unknown> | undefined;
  /** Stands there instead of a 0. */
  placeholder?: string;
}

/** A number in a list of values, saved when the person leaves the field. */
export function BlurNumberField({ label, value, onSave, placeholder }: BlurNumberFieldProps) {
  const stored = placeholder && value === 0 ? '' : String(value).replace('.', ',');
  const [text, setText] = useState(stored);

  async function save(): Promise<void> {
    await onSave(text);
    // The field must not keep showing a value that the server refused or changed.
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
