/*
 * Turns the dialog that a live page has open into the matching component. The `dialog` value names
 * the kind and carries the data for it, and each component gets the same onClose, so the owner of
 * that value decides what is open. The question before deleting a trigger is built here as well,
 * since it needs no form.
 */
import type { LiveTriggerState } from '@norv/shared/records/live';
import { api } from '../../../client/api/index.ts';
import { selectAgent } from '../../../client/selectors.ts';
import { useAppStore } from '../../../client/store.ts';
import { AlertDialog } from '../../../ui/layers/alert-dialog.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { toastError } from '../../../widgets/toast-error.ts';
import { type LiveDialog, useLiveScope } from '../scope.ts';
import { ShareLinksDialog } from './links/share-links-dialog.tsx';
import { PushRuleEditorDialog } from './push/push-rule-editor-dialog.tsx';
import { SourceDialog } from './sources/source-dialog.tsx';
import { TriggerEditorDialog } from './triggers/trigger-editor-dialog.tsx';

export interface LiveDialogsProps {
  dialog: LiveDialog;
  onClose: () => void;
}

/** Renders the open dialog of a live page. */
export function LiveDialogs({ dialog, onClose }: LiveDialogsProps) {
  // Each case narrows `dialog` to one kind, which gives access to the fields of that kind, such as
  // `editing` or `trigger`. A new kind needs its own case here, or nothing is rendered for it.
  switch (dialog.kind) {
    case 'trigger':
      return <TriggerEditorDialog editing={dialog.editing} onClose={onClose} />;
    case 'delete-trigger':
      return <DeleteTriggerDialog trigger={dialog.trigger} onClose={onClose} />;
    case 'push':
      return <PushRuleEditorDialog editing={dialog.editing} onClose={onClose} />;
    case 'source':
      return <SourceDialog name={dialog.name} source={dialog.source} onClose={onClose} />;
    case 'links':
      return <ShareLinksDialog onClose={onClose} />;
  }
}

interface DeleteTriggerDialogProps {
  trigger: LiveTriggerState;
  onClose: () => void;
}

function DeleteTriggerDialog({ trigger, onClose }: DeleteTriggerDialogProps) {
  const { artifact } = useLiveScope();
  // The agent may be missing from the store, in which case the text shows "?" in its place.
  const agent = useAppStore((state) => selectAgent(state, trigger.agentId));
  const { name, label, origin, whenText } = trigger;
  // The first half of a sentence that the dialog's text completes with "weckt niemanden mehr". It
  // has to stay grammatical with that ending, and for a trigger that the person didn't create it
  // adds that the schema changes, too.
  const subject = origin === 'user' ? 'Dein Trigger' : 'Der Trigger verschwindet aus dem Schema und';

  // Handles its own errors, because onConfirm discards the promise and a rejection would otherwise
  // go unhandled.
  async function remove(): Promise<void> {
    try {
      // The request identifies the trigger by its name; the label is only for people to read.
      await api.deleteTrigger(artifact.id, name);
      toast.success(`Trigger „${label}“ gelöscht`);
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <AlertDialog
      open
      onOpenChange={(open) => !open && onClose()}
      title={`Trigger „${label}“ löschen?`}
      text={`${whenText} → ${agent?.name ?? '?'}. ${subject} weckt niemanden mehr. Zum Anhalten reicht auch der Schalter.`}
      confirmLabel="Löschen"
      destructive
      onConfirm={() => void remove()}
    />
  );
}
