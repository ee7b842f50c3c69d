import type { Device, PairingRequest } from '@norv/shared/records/devices';
import { missing, notFound } from './missing.ts';

/** The phones, browsers and desktop apps that are paired, and the invitations for new ones. */
export interface Devices {
  /** Set by the engine: something changed that clients show, a device is out, or a new one waits. */
  onChange: () => void;
  onRevoked: (deviceId: string) => void;
  onRequest: (request: PairingRequest) => void;

  /** The active device behind a token. */
  check(token: string | null | undefined, route?: DeviceRoute): Device | null;
  /** Revoked ones included. */
  device(deviceId: string): Device | null;
  /** The active device with this relay key. */
  perPubkey(pubkey: string): Device | null;
  /** Notes that the device was here. */
  seen(deviceId: string, route: DeviceRoute): void;
  /** Of one person, or of everybody. */
  list(userId: string | null): Device[];
  countsPerUser(): Map<string, number>;
  /** Whether it was paired with the setup code, or as the first one, at most this long ago. */
  freshlyPairedAsFirst(deviceId: string, maxMs: number): boolean;

  /** `invited`: for a person whom the owner invites. */
  generatePairingCode(userId: string, invited?: boolean): Invitation;
  /** For exactly one relay key. `from` is the device that asks. */
  invitationFor(pubkey: string, from: string, name: string, userId: string): Invitation;
  /** Opens the code of a server's first start; false when a device is paired already. */
  setSetup(code: string, since?: number): boolean;
  pair(wish: PairingWish): PairingResult;
  openRequests(userId: string): PairingRequest[];
  /** `from` is the deciding device's name, or "local". */
  decideRequest(requestId: string, approve: boolean, from: string, userId: string): PairingRequest;

  rename(deviceId: string, name: string): Device;
  /** The values come as they were sent. */
  update(deviceId: string, change: { pushToken?: unknown; pubkey?: unknown; push?: unknown }): Device;
  revoked(deviceId: string): Device;
  /** Returns how many. */
  revokeAllOf(userId: string): number;
  /** Drops a person's open invitations and requests. */
  forgetCodes(userId: string): void;
}

export type DeviceRoute = 'direct' | 'nostr';

export interface Invitation {
  /** For a link. */
  secret: string;
  /** For typing. */
  code: string;
  expires: string;
}

export interface PairingWish {
  secret: string | null;
  code: string | null;
  name: string;
  platform: string;
  pubkey: string | null;
  pushToken: string | null;
}

export type PairingResult =
  | { token: string; device: Device }
  /** Somebody has to confirm it on a device that is already in. */
  | { waiting: true; request: Pick<PairingRequest, 'id' | 'name' | 'expires'>; hint: string };

export const noDevices = (): Devices => ({
  onChange: () => {},
  onRevoked: () => {},
  onRequest: () => {},

  check: () => null,
  device: () => null,
  perPubkey: () => null,
  seen: () => {},
  list: () => [],
  countsPerUser: () => new Map(),
  freshlyPairedAsFirst: () => false,

  generatePairingCode: () => missing('Gekoppelte Geräte'),
  invitationFor: () => missing('Gekoppelte Geräte'),
  setSetup: () => missing('Gekoppelte Geräte'),
  pair: () => missing('Gekoppelte Geräte'),
  openRequests: () => [],
  decideRequest: () => notFound('Anfrage nicht gefunden oder abgelaufen'),

  rename: () => notFound(NO_DEVICE),
  update: () => notFound(NO_DEVICE),
  revoked: () => notFound(NO_DEVICE),
  revokeAllOf: () => 0,
  forgetCodes: () => {},
});

const NO_DEVICE = 'Gerät nicht gefunden';
