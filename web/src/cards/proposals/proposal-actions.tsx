import { Button } from '../../ui/button.tsx';
import { CheckIcon } from '../../ui/icons.ts';
import type { Decision } from '../use-decision.ts';

export interface ProposalActionsProps {
  decision: Decision;
  /** What a yes does: "Anlegen". */
  accept: string;
  /** What was edited can't be accepted as it is. */
  incomplete?: boolean;
  onAccept: () => void;
  editing: boolean;
  onEditing: (editing: boolean) => void;
  onReject: () => void;
}

/** Yes, change it first, or no. Calls are made under the choices "accept" and "reject". */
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
      <Button onClick={() => onEditing(!editing)}>{editing ? 'Fertig' : 'Ändern'}</Button>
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
