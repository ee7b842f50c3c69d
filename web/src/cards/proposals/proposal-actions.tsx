import { Button } from '../../ui/controls/button.tsx';
import { CheckIcon } from '../../ui/icons.ts';
import { EditButton } from '../parts.tsx';
import type { Decision } from '../use-decision.ts';

export interface ProposalActionsProps {
  decision: Decision;
  /** Label of the accept button, such as "Anlegen". */
  accept: string;
  /** The edited proposal lacks required input. */
  incomplete?: boolean;
  onAccept: () => void;
  editing: boolean;
  onEditing: (editing: boolean) => void;
  onReject: () => void;
}

/**
 * Buttons to accept, edit or reject a proposal whose edits apply only while its form is open. Pass "accept" or "reject"
 * as `choice` to `decision.decide`.
 */
export function ProposalActions(props: ProposalActionsProps) {
  const { decision, accept, incomplete, onAccept, editing, onEditing, onReject } = props;
  const rejecting = decision.choice === 'reject';
  return (
    <>
      <Button
        variant="primary"
        busy={decision.choice === 'accept'}
        disabled={rejecting || incomplete}
        onClick={onAccept}
      >
        <CheckIcon aria-hidden />
        {accept}
      </Button>
      <EditButton
        decision={decision}
        editing={editing}
        onEditing={(isOpen) => {
          // The edits no longer apply once the form is closed, so a decision with them must not arrive after that.
          if (decision.reconsider()) onEditing(isOpen);
        }}
      />
      <Button
        variant="ghost"
        className="ml-auto"
        busy={rejecting}
        disabled={decision.choice === 'accept'}
        onClick={onReject}
      >
        Nein
      </Button>
    </>
  );
}
