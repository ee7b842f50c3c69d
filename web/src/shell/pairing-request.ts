import type { ServerEvent } from '@norv/shared/events';
import { api } from '../client/api/index.ts';
import { getAppState } from '../client/store.ts';
import { toast } from '../ui/layers/toast.tsx';
import { approvalAdvice } from '../widgets/records/devices.ts';
import { toastError } from '../widgets/toast-error.ts';

const SHOWN_MS = 60_000;

/** The ids of the requests whose messages are on the screen. */
const shown = new Set<string>();

/** A listener for `onServerEvent`: asks the person when a new device wants to connect. */
export function showPairingRequest(event: ServerEvent): void {
  // The daemon says hello after each interruption of the connection, during which its events were missed.
  if (event.type === 'devices.updated' || event.type === 'hello') void removeDecided();
  if (event.type !== 'devices.request') return;
  const { id, name, created, expires } = event.request;
  const decide = (approve: boolean) => api.decidePairingRequest(id, approve);
  const forget = () => void shown.delete(id);
  shown.add(id);
  // A message does not time out while the window is hidden, so the request may expire first. Both times are the
  // daemon's, because this device's clock may be wrong. It may also run a little faster.
  setTimeout(removeDecided, Date.parse(expires) - Date.parse(created) + 1000);
  toast(`„${name}“ möchte sich verbinden`, {
    id: `pairing/${id}`,
    duration: SHOWN_MS,
    description: approvalAdvice(event.request, getAppState()),
    action: { label: 'Zulassen', onClick: () => void decide(true).catch(toastError) },
    cancel: { label: 'Ablehnen', onClick: () => void decide(false).catch(() => {}) },
    onDismiss: forget,
    onAutoClose: forget,
  });
}

/** Removes the messages of requests that have expired or were decided in the settings, elsewhere or in a terminal. */
async function removeDecided(): Promise<void> {
  // A request that arrives meanwhile may be missing in the answer.
  const asked = [...shown];
  if (asked.length === 0) return;
  const requests = await api.pairingRequests().catch(() => null);
  if (!requests) return;
  const open = new Set(requests.map(({ id }) => id));
  for (const id of asked) if (!open.has(id)) toast.dismiss(`pairing/${id}`);
}
