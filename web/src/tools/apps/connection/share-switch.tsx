/*
 * Shows a switch that shares a connection with everybody or takes it back, beside a text about
 * what the current state means for the account. The switch keeps no state of its own: a flip goes
 * through `act`, and the connection that is loaded afterwards brings the new position.
 */
import type { Connection } from '@norv/shared/records/apps';
import { useId } from 'react';
import { api } from '../../../client/api/index.ts';
import { Switch } from '../../../ui/controls/switch.tsx';
import { UsersIcon } from '../../../ui/icons.ts';
import type { ConnectionActions } from './use-actions.ts';

export interface ConnectionShareSwitchProps {
  connection: Connection;
  /**
   * Gives false after a failure and doesn't reject, so the switch can ignore the promise.
   */
  act: ConnectionActions['act'];
}

/** Lets everybody's agents use a connection of the owner. */
export function ConnectionShareSwitch({ connection, act }: ConnectionShareSwitchProps) {
  const { id, name, userId } = connection;
  // A connection without a user ID is shared, one with a user ID is private. After a failed change
  // this stays as it was, because `act` loads the connection again only after a success.
  const isShared = userId === null;
  const textId = useId();
  return (
    <div className="ui-row items-start gap-x-4 gap-y-1.5">
      <div className="ui-row-text grid gap-0.5">
        <span className="flex items-center gap-1.5 text-ui font-medium">
          <UsersIcon aria-hidden />
          Für alle
        </span>
        <p id={textId} className="text-label text-pretty text-text-3">
          {isShared
            ? 'Agenten nutzen die Verbindung in den Aufträgen aller Menschen im Team und in Runden mit mehreren Menschen. Die anderen sehen sie, verwalten sie aber nicht. Alle können so lesen, was in deinem Konto liegt, und geben selbst frei, was ihre Agenten damit senden oder bezahlen.'
            : 'Nur in deinen Aufträgen und Chats. Für alle freigegeben nutzen sie Agenten auch für die anderen Menschen — mit deinem Konto. Alle im Team können dann lesen, was darin liegt, etwa jede Mail, und geben selbst frei, was ihre Agenten damit senden oder bezahlen.'}
        </p>
      </div>
      <Switch
        label={`${name} für alle`}
        checked={isShared}
        onChange={(shared) =>
          void act(
            () => api.setConnectionShared(id, shared),
            shared ? `${name} gilt jetzt für alle` : `${name} ist wieder nur deins`,
          )
        }
      />
    </div>
  );
}
