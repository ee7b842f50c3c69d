import type { ServerEvent } from '@norv/shared/events';
import { api } from '../client/api/index.ts';
import { toast } from '../ui/layers/toast.tsx';
import { toastError } from '../widgets/toast-error.ts';

const SHOWN_MS = 60_000;

/** The ids of the requests whose messages are on the screen. */
const shown = new Set<string>();

/** A listener for `onServerEvent`: asks the person when a new device wants to connect. */
export function showPairingRequest(event: ServerEvent): void {
  if (event.type === 'devices.updated' && shown.size > 0) void removeDecided().catch(() => {});
  if (event.type !== 'devices.request') return;
  const { id, name } = event.request;
  const decide = (approve: boolean) => api.decidePairingRequest(id, approve);
  const forget = () => void shown.delete(id);
  shown.add(id);
  toast(`„${name}“ möchte sich verbinden`, {
    id: `pairing/${id}`,
    duration: SHOWN_MS,
    description: 'Nur zulassen, wenn du das gerade selbst gekoppelt hast.',
    action: { label: 'Zulassen', onClick: () => void decide(true).catch(toastError) },
    cancel: { label: 'Ablehnen', onClick: () => void decide(false).catch(() => {}) },
    onDismiss: forget,
    onAutoClose: forget,
  });
}

/** Removes the messages of requests that were decided in the settings, on another device or in a terminal. */
async function removeDecided(): Promise<void> {
  const open = new Set((await api.pairingRequests()).map(({ id }) => id));
  for (const id of shown) if (!open.has(id)) toast.dismiss(`pairing/${id}`);
}
