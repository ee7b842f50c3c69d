import type { ServerEvent } from '@norv/shared/events';
import { api } from '../client/api/index.ts';
import { toast } from '../ui/layers/toast.tsx';
import { toastError } from '../widgets/toast-error.ts';

const SHOWN_MS = 60_000;

/** A listener for `onServerEvent`: asks the person when a new device wants to connect. */
export function showPairingRequest(event: ServerEvent): void {
  if (event.type !== 'devices.request') return;
  const { id, name } = event.request;
  toast(`„${name}“ möchte sich verbinden`, {
    id: `pairing/${id}`,
    duration: SHOWN_MS,
    description: 'Nur zulassen, wenn du das gerade selbst gekoppelt hast.',
    action: {
      label: 'Zulassen',
      onClick: () => void api.decidePairingRequest(id, true).catch(toastError),
    },
    cancel: {
      label: 'Ablehnen',
      onClick: () => void api.decidePairingRequest(id, false).catch(() => {}),
    },
  });
}
