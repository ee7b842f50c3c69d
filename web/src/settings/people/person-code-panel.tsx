import type { PairingCode } from '@norv/shared/records/pairing';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { formatClock } from '../../client/format.ts';
import { Button } from '../../ui/controls/button.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { DashedNote } from '../../widgets/records/tools.tsx';
import { PairingCodePanel } from '../devices/pairing-code-panel.tsx';
import { TimeLeft, useHasPassed } from '../devices/time-left.tsx';

export interface PersonCodePanelProps {
  userId: string;
  firstCode: PairingCode;
}

/** The pairing code for another person's device. Offers a new one after it has expired, or for another address. */
export function PersonCodePanel({ userId, firstCode }: PersonCodePanelProps) {
  const [code, setCode] = useState(firstCode);
  const actions = useActions();
  const renew = (directUrl: string) =>
    void actions.run('code', async () => setCode(await api.userPairingCode(userId, directUrl)));
  if (useHasPassed(code.expires)) {
    return (
      <DashedNote>
        <p className="mb-3">Code abgelaufen.</p>
        <Button {...actions.button('code')} onClick={() => renew(code.directUrl)}>
          Neuer Code
        </Button>
      </DashedNote>
    );
  }
  return (
    <PairingCodePanel code={code} onAddressChange={renew} disabled={actions.isBusy}>
      <p>
        Gültig bis {formatClock(code.expires)} Uhr · noch <TimeLeft until={code.expires} /> min · einmal
        einlösbar
      </p>
    </PairingCodePanel>
  );
}
