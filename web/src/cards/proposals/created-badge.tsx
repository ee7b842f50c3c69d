import { ToneBadge } from '../../widgets/records/status.tsx';

export interface CreatedBadgeProps {
  status: 'open' | 'created' | 'rejected';
  changed: boolean | undefined;
}

/** The badge with the outcome of a proposal for a project or round. */
export function CreatedBadge({ status, changed }: CreatedBadgeProps) {
  if (status === 'open') return null;
  if (status === 'rejected') return <ToneBadge>abgelehnt</ToneBadge>;
  return <ToneBadge tone="done">{changed ? 'mit Änderung angelegt' : 'angelegt'}</ToneBadge>;
}
