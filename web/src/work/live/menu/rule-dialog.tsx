import { type ReactNode, useState } from 'react';
import { Button } from '../../../ui/button.tsx';
import { Dialog } from '../../../ui/dialog.tsx';
import { toast } from '../../../ui/toast.tsx';
import { toastError } from '../../../widgets/toast-error.ts';

export interface RuleDialogProps {
  title: string;
  description: string;
  isNew: boolean;
  canSave: boolean;
  /** Said once the rule is saved. */
  saved: string;
  /** Rejects when the daemon refuses the rule; the dialog then stays open with everything that was entered. */
  onSave: () => Promise<void>;
  onClose: () => void;
  children: ReactNode;
}

/** The frame of the editors for triggers and push rules. */
export function RuleDialog(props: RuleDialogProps) {
  const { title, description, isNew, canSave, saved, onSave, onClose, children } = props;
  const [busy, setBusy] = useState(false);

  async function save(): Promise<void> {
    setBusy(true);
    try {
      await onSave();
      toast.success(saved);
      onClose();
    } catch (error) {
      toastError(error);
      setBusy(false);
    }
  }

  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onClose()}
      title={title}
      description={description}
      footer={
        <>
          <Button onClick={onClose}>Abbrechen</Button>
          <Button variant="primary" disabled={!canSave} busy={busy} onClick={() => void save()}>
            {isNew ? 'Anlegen' : 'Speichern'}
          </Button>
        </>
      }
    >
      <div className="grid grid-cols-[minmax(0,1fr)] gap-4">{children}</div>
    </Dialog>
  );
}
