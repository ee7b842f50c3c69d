import { fields, parseJson, textOf } from '@norv/shared/json';
import { type ReactElement, type ReactNode, useState } from 'react';
import { useDraft } from '../../../client/draft.ts';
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
  /** The key under which unsaved text outlives the page. Has to contain the project's id. */
  keptAs: string;
  /** The newest saved text. The field follows it until the person types. */
  saved: string;
  /** Set this if `save` merges changes of others instead of overwriting them. Omits the warning about such changes. */
  merges?: boolean;
  maxLength?: number;
  /** Saves the text. The dialog closes when this resolves, and shows the error when it rejects. */
  save: (edited: EditedText) => Promise<unknown>;
}

/**
 * A dialog to edit a text file of a project. Once the text was changed, only the dialog's buttons close it, and it opens
 * again with its text when the page was left or loaded again.
 */
export function TextEditorDialog(props: TextEditorDialogProps) {
  const { trigger, title, description, label, keptAs, saved, merges, maxLength } = props;
  const [draft, setDraft] = useDraft(keptAs);
  const edited = editedText(draft);
  const setEdited = (next: EditedText | null) => setDraft(next ? JSON.stringify(next) : '');
  const [isOpen, setIsOpen] = useState(edited !== null);
  const { isBusy, error, setError, run } = useFormActions();
  const text = edited?.text ?? saved;
  const isChanged = text !== saved;

  function setOpen(open: boolean): void {
    setIsOpen(open);
    if (!open) setEdited(null);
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

function editedText(draft: string): EditedText | null {
  const { text, read } = fields(parseJson(draft));
  return draft ? { text: textOf(text), read: textOf(read) } : null;
}
