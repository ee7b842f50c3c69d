/*
 * Collects key, optional name and value of a secret and sends them to the daemon. The typed texts
 * live only in this component's state, so they are gone when the parent unmounts it. A successful
 * save ends in `onDone`; a failed one keeps the dialog open with its input and shows the error
 * below the fields.
 */
import { useId, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Field, Input } from '../../ui/controls/field.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { useFormActions } from '../../widgets/forms/use-form-actions.ts';
import { ErrorNote } from '../../widgets/page.tsx';
import { ToolDialog } from '../tool-dialog.tsx';

export interface NewSecretDialogProps {
  onClose: () => void;
  /** Called instead of `onClose` when the secret was stored. */
  onDone: () => void;
}

/** The dialog to add a secret. The daemon normalises its key. */
export function NewSecretDialog({ onClose, onDone }: NewSecretDialogProps) {
  // Connects the submit button to the form by id, because the footer is passed to the dialog
  // separately and the button is not inside the form element.
  const form = useId();
  // Keeps the case as typed. The field's `uppercase` class changes only the display.
  const [key, setKey] = useState('');
  const [name, setName] = useState('');
  const [value, setValue] = useState('');
  const actions = useFormActions();
  const isComplete = key.trim() !== '' && value.trim() !== '';

  async function save(): Promise<void> {
    if (!isComplete) return;
    // Trimming serves only the checks; the texts are sent as typed. A name of blanks is left out
    // entirely, so the object then has just `key` and `value`.
    const secret = { key, value, ...(name.trim() && { name }) };
    // A falsy result means failure. Returning here keeps the input for another try.
    if (!(await actions.run('save', () => api.createSecret(secret)))) return;
    toast.success('Secret gespeichert');
    onDone();
  }

  return (
    <ToolDialog
      title="Neues Secret"
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Abbrechen</Button>
          <Button type="submit" form={form} variant="primary" busy={actions.isBusy} disabled={!isComplete}>
            Speichern
          </Button>
        </>
      }
    >
      <form
        id={form}
        className="grid gap-4"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void save();
        }}
      >
        <Field label="Kennung" hint="Großbuchstaben, z. B. HETZNER_TOKEN">
          <Input
            code
            spellCheck={false}
            autoComplete="off"
            autoCapitalize="characters"
            value={key}
            onChange={(event) => setKey(event.target.value)}
            className="uppercase"
          />
        </Field>
        <Field label="Name (optional)">
          <Input autoComplete="off" value={name} onChange={(event) => setName(event.target.value)} />
        </Field>
        <Field label="Wert">
          <Input
            type="password"
            code
            autoComplete="new-password"
            value={value}
            onChange={(event) => setValue(event.target.value)}
          />
        </Field>
        <ErrorNote text={actions.error} />
      </form>
    </ToolDialog>
  );
}
