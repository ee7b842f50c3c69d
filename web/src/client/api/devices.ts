/*
 * Manages paired devices and the requests to pair new ones, and reads the state of nodes and
 * Nostr.
 */
import { get, patch, post, remove } from './requests.ts';

export const devices = {
  devices: () => get('/api/devices'),
  currentDevice: () => get('/api/devices/me'),
  createPairingCode: (directUrl?: string) => post('/api/devices/pairing-code', { directUrl }),
  pairingRequests: () => get('/api/devices/requests'),
  // Approval and refusal share one route; the boolean in the body tells them apart.
  decidePairingRequest: (id: string, approve: boolean) =>
    post('/api/devices/requests/:id', { id }, { approve }),
  renameDevice: (id: string, name: string) => patch('/api/devices/:id', { id }, { name }),
  revokeDevice: (id: string) => remove('/api/devices/:id', { id }),
  pushTest: (id: string) => post('/api/devices/:id/push-test', { id }),
  nodes: () => get('/api/nodes'),
  nostr: () => get('/api/nostr'),
};
