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

/** The pairing code for another person's device. Offers a new one after it has expired. */
export function PersonCodePanel({ userId, firstCode }: PersonCodePanelProps) {
  const [code, setCode] = useState(firstCode);
  const actions = useActions();
  if (useHasPassed(code.expires)) {
    return (
      <DashedNote>
        <p className="mb-3">Code abgelaufen.</p>
        <Button
          {...actions.button('code')}
          onClick={() => void actions.run('code', async () => setCode(await api.userPairingCode(userId)))}
        >
          Neuer Code
        </Button>
      </DashedNote>
    );
  }
  return (
    <PairingCodePanel code={code}>
      <p>
        Gültig bis {formatClock(code.expires)} Uhr · noch <TimeLeft until={code.expires} /> min · einmal
        einlösbar
      </p>
    </PairingCodePanel>
  );
}
