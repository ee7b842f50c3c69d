/*
 * Asks for a decision within the menu and keeps no state of its own. The caller mounts it to ask,
 * unmounts it in onCancel, and reports through busy that the confirmed request is running.
 */
import { Button } from '../../../ui/controls/button.tsx';

export interface InPlaceQuestionProps {
  question: string;
  confirmLabel: string;
  destructive?: boolean;
  /**
   * Reaches only the confirm button. Cancelling during a request calls onCancel but does not stop
   * the request.
   */
  busy: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

/** A confirmation that replaces the button, because a dialog would close the menu. */
export function InPlaceQuestion(props: InPlaceQuestionProps) {
  const { question, confirmLabel, destructive, busy, onConfirm, onCancel } = props;
  return (
    <div role="alert" className="ui-row items-center gap-2 text-label">
      <span className="ui-row-field text-pretty">{question}</span>
      <span className="flex gap-1">
        <Button size="xs" variant="ghost" onClick={onCancel}>
          Abbrechen
        </Button>
        <Button size="xs" variant={destructive ? 'danger' : 'primary'} busy={busy} onClick={onConfirm}>
          {confirmLabel}
        </Button>
      </span>
    </div>
  );
}
