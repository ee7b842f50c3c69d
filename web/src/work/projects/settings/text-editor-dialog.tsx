import { type ReactElement, type ReactNode, useState } from 'react';
import { Button } from '../../../ui/controls/button.tsx';
import { Textarea } from '../../../ui/controls/field.tsx';
import { Dialog } from '../../../ui/layers/dialog.tsx';
import { CHANGED_ELSEWHERE } from '../../../widgets/forms/changed-elsewhere.ts';
import { useFormActions } from '../../../widgets/forms/use-form-actions.ts';
import { ErrorNote } from '../../../widgets/page.tsx';
import { ReadersLine } from '../../../widgets/records/readers.tsx';

export interface EditedText {
  text: string;
  /** The saved text from which the person started. */
  read: string;
}

export interface TextEditorDialogProps {
  trigger: ReactElement;
  title: ReactNode;
  description: string;
  /** The accessible name of the text field. */
  label: string;
  /** The newest saved text. The field follows it until the person types. */
  saved: string;
  /** Set this if `save` merges changes of others instead of overwriting them. Omits the warning about such changes. */
  merges?: boolean;
  maxLength?: number;
  /** Saves the text. The dialog closes when this resolves, and shows the error when it rejects. */
  save: (edited: EditedText) => Promise<unknown>;
}

/** A dialog to edit a text file of a project. Once the text was changed, only the dialog's buttons close it. */
export function TextEditorDialog(props: TextEditorDialogProps) {
  const { trigger, title, description, label, saved, merges, maxLength } = props;
  const [isOpen, setIsOpen] = useState(false);
  const [edited, setEdited] = useState<EditedText | null>(null);
  const { isBusy, error, setError, run } = useFormActions();
  const text = edited?.text ?? saved;
  const isChanged = text !== saved;

  function setOpen(open: boolean): void {
    setIsOpen(open);
    setEdited(null);
    setError(null);
  }

  async function save(): Promise<void> {
    if (!edited) return;
    if (await run('save', () => props.save(edited))) setOpen(false);
  }

  return (
    <Dialog
      open={isOpen}
      onOpenChange={setOpen}
      trigger={trigger}
      size="lg"
      locked={isBusy || (edited !== null && isChanged)}
      title={title}
      description={description}
      footer={
        <>
          {edited && !merges && isChanged && edited.read !== saved && (
            // Below a long text, it would be out of sight.
            <p role="status" className="w-full text-label text-waiting">
              {CHANGED_ELSEWHERE}
            </p>
          )}
          <ErrorNote text={error} className="w-full" />
          <Button disabled={isBusy} onClick={() => setOpen(false)}>
            Abbrechen
          </Button>
          <Button variant="primary" disabled={!isChanged} busy={isBusy} onClick={() => void save()}>
            Speichern
          </Button>
        </>
      }
    >
      <div className="grid grid-cols-[minmax(0,1fr)] gap-3">
        <Textarea
          code
          rows={16}
          maxRows={24}
          aria-label={label}
          spellCheck={false}
          readOnly={isBusy}
          maxLength={maxLength}
          value={text}
          onChange={(event) => {
            const typed = event.target.value;
            const read = edited?.read ?? saved;
            setEdited(typed === read ? null : { text: typed, read });
          }}
        />
        <ReadersLine of={{ type: 'project' }} />
      </div>
    </Dialog>
  );
}
