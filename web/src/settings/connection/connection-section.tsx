/*
 * Builds the connection page from two sources: what the desktop bridge says about the
 * installation, and the app's own store and loaded values for connection state, version and
 * update. ConnectionSection asks the bridge once and passes the answer down. PlaceGroup copes with
 * a missing answer, while DataActions appears only for a local installation whose bridge offers
 * both reset and pairing. DataActions then opens one of two dialogs and hands it the same info.
 */
import type { DataInfo } from '@norv/shared/installation/desktop-bridge';
import { useEffect, useEffectEvent, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { bridgeErrorText } from '../../client/desktop.ts';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useAppStore } from '../../client/store.ts';
import { closeSettings } from '../../shell/settings-page.ts';
import { Button } from '../../ui/controls/button.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { SettingsGroup, SettingsList, SettingsRow } from '../../widgets/records/settings.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { type ServerUpdate, serverUpdate } from '../update/server-update.ts';
import { thisMachineName } from './machine-texts.ts';
import { MoveToServerDialog } from './move-dialog.tsx';
import { ResetDialog } from './reset-dialog.tsx';

/**
 * The settings page about where the daemon runs. In the desktop app, it can also reset the local installation or move
 * it to a server. The dialogs belong to the same bundle, because no code can be loaded while the daemon is stopped.
 */
export function ConnectionSection() {
  const bridge = desktopBridge();
  // In a plain browser the optional chain gives undefined instead of a promise, which useAnswer
  // turns into null.
  const info = useAnswer(() => bridge?.dataInfo?.());
  // Both calls must exist, since DataActions offers its two groups together. The condition also
  // narrows info, so that DataActions receives it without null.
  const canMoveData = info?.kind === 'local' && bridge?.resetLocal && bridge.migrationPair;
  return (
    <>
      <PlaceGroup info={info ?? null} />
      {canMoveData && <DataActions info={info} />}
      {!bridge && (
        <p className="text-ui text-text-3">
          Zurücksetzen und Umzug auf einen Server gibt es in der Norvd-App für Mac und PC.
        </p>
      )}
    </>
  );
}

/**
 * Asks the desktop app once, also when the connection to the daemon is lost and restored, so that an open dialog
 * stays while the daemon is stopped. Undefined until the app has answered. Null in a plain browser, or when the app
 * has no answer.
 */
function useAnswer<T>(ask: () => Promise<T | null> | undefined): T | null | undefined {
  const [answer, setAnswer] = useState<T | null>();
  // The caller passes a new arrow function at each render. As an effect event it needs no entry in
  // the dependencies, so a rerender doesn't ask again.
  const askOnce = useEffectEvent(ask);
  useEffect(() => {
    // Three cases end in null: there is no call to make, the app answers null, or its promise is
    // rejected. A failed request therefore shows no error on the page.
    (askOnce() ?? Promise.resolve(null)).then(setAnswer, () => setAnswer(null));
  }, []);
  return answer;
}

function PlaceGroup({ info }: { info: DataInfo | null }) {
  const connected = useAppStore((state) => state.connected);
  const { data: health } = useLoaded('health', api.health);
  const { data: update } = useLoaded('update', api.update);
  // This is also false while info is null, which includes the time before the app has answered.
  // The address row then falls back to the host of the page.
  const isLocal = info?.kind === 'local';
  const bridge = desktopBridge();

  async function switchConnection(): Promise<void> {
    // The settings close before the app is asked and aren't reopened after a failure, so the error
    // appears as a toast and not on this page.
    closeSettings();
    try {
      await bridge?.switchConnection?.();
    } catch (failure) {
      toast.error(bridgeErrorText(failure));
    }
  }

  return (
    <SettingsGroup title="Wo Norvd läuft">
      <SettingsList>
        {info && <SettingsRow label="Ort">{placeText(info)}</SettingsRow>}
        {isLocal && info.dataDir && (
          <SettingsRow label="Datenordner">
            <span title={info.dataDir} className="font-mono text-label">
              {info.dataDir}
            </span>
          </SettingsRow>
        )}
        {!isLocal && <SettingsRow label="Adresse">{info?.address || location.host}</SettingsRow>}
        <SettingsRow label="Verbindung">
          <ToneBadge tone={connected ? 'done' : 'blocked'}>{connected ? 'verbunden' : 'getrennt'}</ToneBadge>
        </SettingsRow>
        <SettingsRow label="Version">{health?.version ? `v${health.version}` : '–'}</SettingsRow>
      </SettingsList>
      <UpdateLine update={serverUpdate(update)} />
      {bridge?.switchConnection && (
        <Button className="mt-3" onClick={() => void switchConnection()}>
          Verbindung wechseln…
        </Button>
      )}
    </SettingsGroup>
  );
}

/**
 * The platform matters only for a local installation. A server named "box" becomes "Server box",
 * and with the kind 'relay' "Server box · verborgen".
 */
function placeText({ kind, name, platform }: DataInfo): string {
  if (kind === 'local') return platform === 'win32' ? 'Dieser PC' : 'Dieser Mac';
  return `Server ${name}${kind === 'relay' ? ' · verborgen' : ''}`;
}

function UpdateLine({ update }: { update: ServerUpdate | null }) {
  if (!update) return null;
  return (
    <p title={`Auf dem Server: ${update.command}`} className="mt-2 text-ui text-text-2">
      Server-Update {update.version} verfügbar —{' '}
      <code className="font-mono text-label wrap-anywhere">{update.command}</code>
    </p>
  );
}

function DataActions({ info }: { info: DataInfo }) {
  // One value for both dialogs, so at most one is open. Closing unmounts the dialog, and the next
  // opening starts again from its initial state.
  const [dialog, setDialog] = useState<'move' | 'reset' | null>(null);
  const close = () => setDialog(null);
  return (
    <>
      <SettingsGroup
        title="Auf einen Server umziehen"
        description="Server koppeln und entscheiden, was mit Norvd auf diesem Rechner passiert: mitnehmen, behalten oder archivieren und löschen."
        action={<Button onClick={() => setDialog('move')}>Umzug einrichten…</Button>}
      />
      <SettingsGroup
        title="Zurücksetzen"
        description={`Löscht Norvd auf ${thisMachineName(info.platform)}: Agenten, Chats, Projekte, Tresor. Vorher entsteht ein Archiv mit Master-Key unter ${info.archiveDir || 'Dokumente/Norv-Archiv'}.`}
        action={
          <Button className="text-danger" onClick={() => setDialog('reset')}>
            Zurücksetzen…
          </Button>
        }
      />
      {dialog === 'move' && <MoveToServerDialog info={info} onClose={close} />}
      {dialog === 'reset' && <ResetDialog info={info} onClose={close} />}
    </>
  );
}
