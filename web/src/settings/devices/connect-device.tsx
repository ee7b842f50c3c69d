/*
 * Lets the person request a pairing code and keeps the returned one in local state, which decides
 * whether the button alone, the code panel or the note about expiry is shown. The device list
 * comes from the parent and is used only to notice that somebody has paired. Success then clears
 * the code, which returns the component to its starting state.
 */
import type { Device } from '@norv/shared/records/devices';
import type { PairingCode } from '@norv/shared/records/pairing';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { RefreshCwIcon, SmartphoneIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { SettingsGroup } from '../../widgets/records/settings.tsx';
import { PairingCodePanel } from './pairing-code-panel.tsx';
import { TimeLeft, useHasPassed } from './time-left.tsx';
import { usePairingHints } from './use-pairing-hints.ts';

/** How long the daemon accepts a code. */
const CODE_VALID_MS = 10 * 60_000;

/** Creates a pairing code and shows it until it expires or a device is paired. */
export function ConnectDevice({ devices }: { devices: readonly Device[] | undefined }) {
  const [code, setCode] = useState<PairingCode | null>(null);
  const actions = useActions();
  const hint = usePairingHints().device;
  const isExpired = useHasPassed(code?.expires);
  // The creation time is derived by going back from the expiry: a code that expires at 12:10
  // counts from 12:00, so a device created at 12:03 means success and one from 11:59 does not.
  // Without a code, Infinity keeps every device from matching.
  const createdAt = code ? Date.parse(code.expires) - CODE_VALID_MS : Infinity;
  const isPaired =
    devices?.some(({ created, revoked }) => !revoked && Date.parse(created) > createdAt) ?? false;

  // Clearing the code makes `isPaired` false again, so the effect can fire once more for the next
  // code.
  useEffect(() => {
    if (!isPaired) return;
    setCode(null);
    toast.success('Gerät gekoppelt', { id: 'device-paired' });
  }, [isPaired]);

  // The address is optional: the first code is requested without one, while "Neu" passes on the
  // address of the current code, so that a choice made in the panel survives the renewal.
  const create = (directUrl?: string) =>
    void actions.run('create', async () => setCode(await api.createPairingCode(directUrl)));

  return (
    <SettingsGroup
      title="Gerät verbinden"
      description={hint}
      action={
        <Button
          variant={code ? 'outline' : 'primary'}
          {...actions.button('create')}
          onClick={() => create(code?.directUrl)}
        >
          {code ? <RefreshCwIcon aria-hidden /> : <SmartphoneIcon aria-hidden />}
          {code ? 'Neu' : 'Verbinden'}
        </Button>
      }
    >
      {code && isExpired && (
        <p className="text-ui text-text-3">Code abgelaufen — „Neu“ erzeugt einen frischen.</p>
      )}
      {code && !isExpired && (
        <PairingCodePanel code={code} onAddressChange={create} disabled={actions.isBusy}>
          <p>
            Noch <TimeLeft until={code.expires} /> min gültig
          </p>
        </PairingCodePanel>
      )}
    </SettingsGroup>
  );
}
