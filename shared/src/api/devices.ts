import type { Numbered } from '../events.ts';
import type { Device, NodeInfo, PairingRequest, PushSettings, PushTestResult } from '../records/devices.ts';
import type { NostrStatus, PairingCode } from '../records/pairing.ts';
import type { Timestamp } from '../records/timestamp.ts';

/** Paired devices, nodes, and the ways on which they reach the daemon. */
export interface DeviceRoutes {
  /** The person's devices, or those of all people for the owner. Recently revoked ones follow at the end. */
  'GET /api/devices': { answer: Device[] };
  'PATCH /api/devices/:id': { body: { name?: string; push?: Partial<PushSettings> }; answer: Device };
  /** Revokes the device, which then has to be paired again. */
  'DELETE /api/devices/:id': { answer: Device };
  'POST /api/devices/:id/push-test': { answer: PushTestResult };

  'GET /api/devices/me': { answer: CurrentDevice };
  /** Null removes a value. */
  'PUT /api/devices/me': {
    body: { pushToken?: string | null; pubkey?: string | null; push?: Partial<PushSettings> };
    answer: Device;
  };
  'POST /api/devices/me/push-test': { answer: PushTestResult };

  /** Creates an invitation. `directUrl` is the address at which the new device should reach the daemon. */
  'POST /api/devices/pairing-code': { body: { directUrl?: string }; answer: PairingCode };
  /** Creates an invitation that only the device with this public key can use. */
  'POST /api/devices/invitation-for': { body: { pubkey: string; name: string }; answer: PairingCode };
  /** Pairs the device that sends the request. While the answer is `waiting`, the device repeats the request. */
  'POST /api/devices/pair': { body: PairingInput; answer: PairedDevice | WaitingPairing };
  'GET /api/devices/requests': { answer: PairingRequest[] };
  'POST /api/devices/requests/:id': { body: { approve: boolean }; answer: PairingRequest };

  'GET /api/nodes': { answer: NodeInfo[] };
  'GET /api/nostr': { answer: NostrStatus };
  'GET /api/push': { answer: { active: boolean; last: PushOutcome | null } };
  /** The events after number `since`, for clients without a WebSocket. `boot` names the start of the daemon. */
  'GET /api/events': { query: { since?: number; boot?: string }; answer: MissedEvents };
}

/** How the asking client reaches the daemon. */
type CurrentDevice =
  | { access: 'device'; device: Device; route: 'direct' | 'nostr' }
  | { access: 'local'; device: null; route: 'direct' };

/** The secret or the code of an invitation, and what the device says about itself. */
export interface PairingInput {
  secret?: string | null;
  code?: string | null;
  deviceName?: string;
  platform?: string;
  pubkey?: string | null;
  pushToken?: string | null;
}

interface PairedDevice {
  device: Device;
  /** The token that identifies the device. Browsers get it as a cookie instead. */
  token?: string;
}

/** The pairing has to be confirmed on a device that is already paired. */
export interface WaitingPairing {
  waiting: true;
  request: Pick<PairingRequest, 'id' | 'name' | 'expires'>;
  /** Tells the person where to confirm. */
  hint: string;
}

/** How the most recent push notification went. */
export interface PushOutcome {
  time: Timestamp;
  ok: boolean;
  hint: string | null;
}

export interface MissedEvents {
  /** Changes with each start of the daemon, which then numbers its events anew. */
  boot: string;
  /** The number of the latest event. */
  seq: number;
  /** Whether the client has to load everything anew, because some events are no longer available. */
  reload: boolean;
  events: Numbered[];
}
