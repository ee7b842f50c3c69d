import type { AppMatch } from '@norv/shared/records/cards';
import { Button } from '../../ui/controls/button.tsx';
import { LockOpenIcon, LogInIcon } from '../../ui/icons.ts';

export interface UnlockButtonsProps {
  match: AppMatch;
  severalAccounts: boolean;
  /** The list of accounts has been loaded. */
  ready: boolean;
  busy: boolean;
  onUnlock: () => void;
  onConnect: (appId: string) => void;
  onOwnApp: () => void;
}

/** Buttons that give the agent access to an app: grant it, connect the app first, or add a custom app. */
export function UnlockButtons(props: UnlockButtonsProps) {
  const { match, severalAccounts, ready, busy } = props;
  const unlocks = match.kind === 'connection' || severalAccounts;
  return (
    <>
      {unlocks && (
        <Button variant="primary" busy={busy || !ready} onClick={props.onUnlock}>
          <LockOpenIcon aria-hidden />
          Freischalten
        </Button>
      )}
      {match.kind === 'catalog' && !unlocks && (
        <Button variant="primary" busy={busy} onClick={() => props.onConnect(match.appId)}>
          {match.auth === 'oauth' ? <LogInIcon aria-hidden /> : <LockOpenIcon aria-hidden />}
          {match.auth === 'oauth' ? `Mit ${match.name} anmelden` : `${match.name} verbinden`}
        </Button>
      )}
      {match.kind === 'search' && (
        <Button disabled={busy} onClick={props.onOwnApp}>
          Eigene App…
        </Button>
      )}
    </>
  );
}
