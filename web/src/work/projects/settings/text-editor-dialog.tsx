import { errorText } from '@norv/shared/errors';
import { type ReactElement, type ReactNode, useState } from 'react';
import { Button } from '../../../ui/button.tsx';
import { Dialog } from '../../../ui/dialog.tsx';
import { Textarea } from '../../../ui/field.tsx';
import { ErrorNote } from '../../../widgets/page.tsx';
import { useActions } from '../../../widgets/use-actions.ts';
import { OVERTAKEN } from './overtaken.ts';

export interface EditedText {
  text: string;
  /** The saved text that the person began with. */
  read: string;
}

export interface TextEditorDialogProps {
  trigger: ReactElement;
  title: ReactNode;
  description: string;
  /** The accessible name of the text. */
  label: string;
  /** The newest saved text. The field follows it until the person types. */
  saved: string;
  /** A save joins the changes of others instead of replacing them, so nothing has to be said about them. */
  merges?: boolean;
  maxLength?: number;
  /** The dialog closes when this resolves, and shows why it was refused otherwise. */
  save: (edited: EditedText) => Promise<unknown>;
}

/** A whole text file in a dialog. Once something is typed, only the dialog's buttons close it. */
export function TextEditorDialog(props: TextEditorDialogProps) {
  const { trigger, title, description, label, saved, merges, maxLength } = props;
  const [isOpen, setIsOpen] = useState(false);
  const [edited, setEdited] = useState<EditedText | null>(null);
  const [error, setError] = useState<string | null>(null);
  const { isBusy, run } = useActions((failure) => setError(errorText(failure)));
  const text = edited?.text ?? saved;
  const isChanged = text !== saved;

  function setOpen(open: boolean): void {
    setIsOpen(open);
    setEdited(null);
    setError(null);
  }

  async function save(): Promise<void> {
    if (!edited) return;
    setError(null);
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
        {edited && !merges && isChanged && edited.read !== saved && (
          <p role="status" className="text-label text-waiting">
            {OVERTAKEN}
          </p>
        )}
      </div>
    </Dialog>
  );
}
