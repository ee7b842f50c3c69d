import { USER_NAME_MAX } from '@norv/shared/team/people';
import { type ReactNode, useId, useRef, useState } from 'react';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { Dialog } from '../../ui/layers/dialog.tsx';

export interface NameDialogProps {
  title: string;
  description: string;
  placeholder?: string;
  initialName?: string;
  submitLabel: string;
  /** The request is running. The dialog stays open until it has ended. */
  isBusy: boolean;
  /** Gets the trimmed name, which is never empty. */
  onSubmit: (name: string) => void;
  onClose: () => void;
  /** Shown below the field, for the name that is typed there. */
  note?: (name: string) => ReactNode;
}

/** Asks for a person's name. */
export function NameDialog(props: NameDialogProps) {
  const {
    title,
    description,
    placeholder,
    initialName = '',
    submitLabel,
    isBusy,
    onSubmit,
    onClose,
    note,
  } = props;
  const [text, setText] = useState(initialName);
  const input = useRef<HTMLInputElement>(null);
  const form = useId();
  const name = text.trim();
  return (
    <Dialog
      open
      onOpenChange={(open) => open || onClose()}
      locked={isBusy}
      title={title}
      description={description}
      size="sm"
      initialFocus={input}
      footer={
        <>
          <Button disabled={isBusy} onClick={onClose}>
            Abbrechen
          </Button>
          <Button type="submit" form={form} variant="primary" busy={isBusy} disabled={!name}>
            {submitLabel}
          </Button>
        </>
      }
    >
      <form
        id={form}
        onSubmit={(event) => {
          event.preventDefault();
          if (name && !isBusy) onSubmit(name);
        }}
      >
        <Input
          ref={input}
          aria-label="Name"
          required
          maxLength={USER_NAME_MAX}
          placeholder={placeholder}
          autoComplete="off"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        {note?.(name)}
      </form>
    </Dialog>
  );
}
