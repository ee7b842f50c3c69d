/*
 * Turns a connection record into small badges: one for its state, one for the fact that it is
 * shared with everybody. The state is chosen by `connectionState` from the status and the health
 * alone, and the badge component just renders the tone, text and tooltip that come back. The
 * sharing badge also depends on the viewer, since the owner reads other words than the rest of the
 * team.
 */
import type { Connection } from '@norv/shared/records/apps';
import { useIsOwner } from '../../client/selectors.ts';
import type { Tone } from '../../ui/display/badge.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import { UsersIcon } from '../../ui/icons.ts';
import { ToneBadge } from '../../widgets/records/status.tsx';

/** Whether a connection works, in one word. */
export function ConnectionStatusBadge({ connection }: { connection: Connection }) {
  const { tone, text, title } = connectionState(connection);
  return (
    <ToneBadge tone={tone} title={title ?? undefined}>
      {text}
    </ToneBadge>
  );
}

function connectionState(connection: Pick<Connection, 'status' | 'health' | 'healthMessage'>): {
  tone: Tone;
  text: string;
  title?: string | null;
} {
  const { status, health, healthMessage: title } = connection;
  // Has to come before the switch: a disabled connection reads "deaktiviert" whatever its health
  // is, even "error", and carries no health message as its tooltip.
  if (status === 'disabled') return { tone: 'neutral', text: 'deaktiviert' };
  switch (health) {
    case 'ok':
      // A good health isn't enough for "aktiv". With any status other than "active" that gets this
      // far, the same health reads "getestet".
      return { tone: 'done', text: status === 'active' ? 'aktiv' : 'getestet' };
    case 'error':
      return { tone: 'blocked', text: 'Fehler', title };
    case 'secret_missing':
      return { tone: 'waiting', text: 'Token fehlt' };
    case 'sign_in_required':
      return { tone: 'waiting', text: 'Anmeldung nötig', title };
    case 'unchecked':
      return { tone: 'neutral', text: 'ungetestet' };
  }
}

/** Marks a connection that is shared with everybody's agents. Earlier daemons don't send the owner of a connection. */
export function SharedBadge({ connection }: { connection: Pick<Connection, 'userId'> }) {
  const isOwner = useIsOwner();
  // Compared with null strictly, so an undefined owner shows no badge rather than claiming that
  // the connection is shared.
  if (connection.userId !== null) return null;
  return (
    <Badge
      title={
        isOwner
          ? 'Agenten nutzen sie in den Aufträgen aller Menschen im Team und in Runden mit mehreren Menschen'
          : 'Der Besitzer hat sie für alle freigegeben und verwaltet sie'
      }
    >
      <UsersIcon aria-hidden />
      {isOwner ? 'Für alle' : 'Für alle · verwaltet der Besitzer'}
    </Badge>
  );
}
