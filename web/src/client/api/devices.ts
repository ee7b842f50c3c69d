import type { Device, NodeInfo, PairingRequest, PushTestResult } from '@norv/shared/records/devices';
import type { NostrStatus, PairingCode } from '@norv/shared/records/pairing';
import { get, patch, post, remove } from './untyped-requests.ts';

/** How this browser reaches the daemon. */
export type CurrentDevice =
  | { access: 'device'; device: Device; route: 'direct' | 'nostr' }
  | { access: 'local'; device: null; route: 'direct' };

export const devices = {
  devices: () => get<Device[]>('/api/devices'),
  currentDevice: () => get<CurrentDevice>('/api/devices/me'),
  createPairingCode: (directUrl?: string) =>
    post<PairingCode>('/api/devices/pairing-code', directUrl ? { directUrl } : {}),
  pairingRequests: () => get<PairingRequest[]>('/api/devices/requests'),
  decidePairingRequest: (requestId: string, approve: boolean) =>
    post<PairingRequest>(`/api/devices/requests/${requestId}`, { approve }),
  renameDevice: (deviceId: string, name: string) => patch<Device>(`/api/devices/${deviceId}`, { name }),
  revokeDevice: (deviceId: string) => remove<Device>(`/api/devices/${deviceId}`),
  pushTest: (deviceId: string) => post<PushTestResult>(`/api/devices/${deviceId}/push-test`, {}),
  nodes: () => get<NodeInfo[]>('/api/nodes'),
  nostr: () => get<NostrStatus>('/api/nostr'),
};
