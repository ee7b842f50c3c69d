import type { ReactNode } from 'react';
import { Button } from '../../../ui/controls/button.tsx';
import { Dialog } from '../../../ui/layers/dialog.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';

export interface RuleDialogProps {
  title: string;
  description: string;
  isNew: boolean;
  canSave: boolean;
  /** The notice after saving. */
  saved: string;
  /** Must reject when the daemon refuses the rule. The dialog then stays open with its input. */
  onSave: () => Promise<void>;
  onClose: () => void;
  children: ReactNode;
}

/** The dialog frame that the editors for triggers and push rules share. */
export function RuleDialog(props: RuleDialogProps) {
  const { title, description, isNew, canSave, saved, onSave, onClose, children } = props;
  const actions = useActions();

  async function save(): Promise<void> {
    if (!(await actions.run('save', onSave))) return;
    toast.success(saved);
    onClose();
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
          <Button variant="primary" disabled={!canSave} busy={actions.isBusy} onClick={() => void save()}>
            {isNew ? 'Anlegen' : 'Speichern'}
          </Button>
        </>
      }
    >
      <div className="grid grid-cols-[minmax(0,1fr)] gap-4">{children}</div>
    </Dialog>
  );
}
