/*
 * Edits a list of folder paths that belongs to the parent: chips remove a path, and a form adds
 * one. Both send the whole new list through `onChange`, and only the text in the field is kept
 * here. Adding waits for the result, because it decides whether the field is emptied.
 */
import { type FormEvent, useRef, useState } from 'react';
import { Button } from '../../ui/controls/button.tsx';
import { Field, Input } from '../../ui/controls/field.tsx';
import { Chip } from '../../ui/display/chip.tsx';
import { FolderIcon } from '../../ui/icons.ts';

export interface FolderListProps {
  label: string;
  hint: string;
  placeholder: string;
  values: readonly string[];
  disabled: boolean;
  /** Must resolve to whether the list was saved. A refused folder stays in the field for correction. */
  onChange: (list: string[]) => Promise<boolean>;
}

/** An editor for a list of folder paths. */
export function FolderList({ label, hint, placeholder, values, disabled, onChange }: FolderListProps) {
  const [text, setText] = useState('');
  const input = useRef<HTMLInputElement>(null);
  const folder = text.trim();

  async function add(event: FormEvent): Promise<void> {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    if (!folder || disabled) return;
    // Ignores case, so with "~/Buchhaltung" in the list, "~/buchhaltung" counts as a duplicate. It
    // is then treated like a saved folder: nothing is sent, and the field is emptied.
    const isListed = values.some((value) => value.toLowerCase() === folder.toLowerCase());
    const isSaved = isListed || (await onChange([...values, folder]));
    // Keep text that was typed meanwhile.
    if (isSaved) setText((now) => (now.trim() === folder ? '' : now));
    // Runs after a refusal too, so the person can go on typing or correct the path at once.
    input.current?.focus();
  }

  return (
    <form onSubmit={(event) => void add(event)} className="grid gap-2">
      <Field label={label} hint={hint}>
        {values.length > 0 && (
          <ul className="flex flex-wrap gap-2">
            {values.map((value) => (
              <li key={value} className="max-w-full min-w-0">
                <Chip
                  title={value}
                  hint={value}
                  media={<FolderIcon aria-hidden className="size-4" />}
                  removeLabel={`${value} entfernen`}
                  onRemove={() => !disabled && void onChange(values.filter((other) => other !== value))}
                />
              </li>
            ))}
          </ul>
        )}
        <div className="flex gap-2">
          <Input
            ref={input}
            code
            placeholder={placeholder}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
          <Button type="submit" disabled={!folder || disabled}>
            Hinzufügen
          </Button>
        </div>
      </Field>
    </form>
  );
}
