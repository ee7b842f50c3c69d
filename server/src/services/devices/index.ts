/**
 * Paired devices (browsers, phones, desktop apps) and pairing.
 *
 * A person creates an invitation, the new device redeems it, and an existing device confirms the request where that
 * is required. From then on the device's token identifies its person. An invitation works once, repeated wrong
 * codes block pairing for a while, and the database holds only the hash of a token.
 */

import type { WaitingPairing } from '@norv/shared/api/devices';
import { fields, parseJson } from '@norv/shared/json';
import type { Device, PairingRequest, PushSettings } from '@norv/shared/records/devices';
import { OWNER_ID } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { tokenHash } from '#base/encryption.ts';
import { HttpError } from '#base/http-error.ts';
import type { DB } from '#db/open.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { id } from '#db/store/core.ts';
import { tx } from '#db/tx.ts';
import { newToken, TOKEN_PREFIX } from './codes.ts';
import {
  type Audit,
  type Invitation,
  Invitations,
  type OpenInvitation,
  readSetupCode,
} from './invitations.ts';
import { checkPushToken, readPushSettings } from './push-settings.ts';
import { type DeviceDetails, PairingRequests } from './requests.ts';
import { type DeviceRoute, DeviceRows, type OwnedDevice } from './rows.ts';

export type { Invitation } from './invitations.ts';
export type { DeviceRoute } from './rows.ts';

export interface DeviceOptions {
  /** Use codes that are too long to be guessed. Needed on servers that are reachable from the internet. */
  longCodes?: boolean;
  /** New devices have to be confirmed on a device that is already paired. */
  confirm?: boolean;
  now?: () => number;
}

export interface PairingAttempt {
  secret: string | null;
  code: string | null;
  name: string;
  platform: string;
  pubkey: string | null;
  pushToken: string | null;
}

export type PairingResult =
  | { token: string; device: Device }
  /** The device needs a confirmation. It repeats the same request until that is decided. */
  | WaitingPairing;

const NAME_MAX = 80;
const PLATFORM_MAX = 20;
const SEEN_EVERY_MS = 60_000;
const REVOKED_SHOWN_MS = 30 * 24 * 60 * 60_000;

const NO_DEVICE = 'Gerät nicht gefunden';

export class Devices {
  /** Called when devices, invitations or requests have changed. The engine sets this callback and the next three. */
  onChange: () => void = () => {};
  /** Called when a new device waits for a confirmation. */
  onRequest: (request: PairingRequest) => void = () => {};
  onRevoked: (deviceId: string) => void = () => {};
  /** Called, in the transaction that stores it, when the same device gets another id because it was paired again. */
  onReplaced: (formerId: string, deviceId: string) => void = () => {};

  /**
   * Called, in the transaction that stores it, when a person who has had a device gets a further one with somebody
   * else's invitation.
   */
  onAddedByOther: (device: OwnedDevice) => void = () => {};

  readonly #db: DB;
  readonly #rows: DeviceRows;
  readonly #audit: Audit;
  readonly #confirm: boolean;
  readonly #now: () => number;
  readonly #invitations: Invitations;
  readonly #requests: PairingRequests;
  /** The time at which a device's last contact was stored, by route and device. */
  readonly #seen = new Map<string, number>();

  constructor(db: DB, workspaceId: string, audit: Audit, options: DeviceOptions = {}) {
    const { longCodes = false, confirm = false, now = Date.now } = options;
    this.#db = db;
    this.#rows = new DeviceRows(db, workspaceId);
    this.#audit = audit;
    this.#confirm = confirm;
    this.#now = now;
    this.#invitations = new Invitations({ longCodes, audit, now });
    this.#requests = new PairingRequests({ invitations: this.#invitations, audit, now });
  }

  // Invitations.

  /**
   * Creates an invitation for a person's next device. With `invited`, for the first device of a person whom the owner
   * has just invited, no confirmation is needed. `madeOn` is the device that asks: revoking it also ends its
   * invitations, because it could pair again with them.
   */
  generatePairingCode(userId: string, invited = false, madeOn: string | null = null): Invitation {
    return this.#invitations.create(userId, invited, madeOn);
  }

  /**
   * Creates an invitation that only one relay key can redeem. `from` is the name of the device that asks, `name` that
   * of the new one.
   */
  invitationFor(
    pubkey: string,
    from: string,
    name: string,
    userId: string,
    madeOn: string | null = null,
  ): Invitation {
    const key = checkPubkey(pubkey);
    this.#audit('device.invited', null, { name: cut(name, NAME_MAX), from });
    return this.#invitations.createFor(key, userId, madeOn);
  }

  /**
   * Opens the setup code, which pairs the first device of a new server. Returns false when it has expired or a device
   * is already paired.
   */
  setSetup(code: string, since = this.#now()): boolean {
    const normal = readSetupCode(code);
    return this.activeCount() === 0 && this.#invitations.openSetup(normal, since);
  }

  openSecrets(): string[] {
    return this.#invitations.all().map(({ secret }) => secret);
  }

  /** The normalised codes that may pair over the relay. */
  openCodes(): string[] {
    return this.#invitations.relayCodes();
  }

  /** The end of the lock that follows too many wrong codes; null while codes are accepted. */
  blocked(): { until: string } | null {
    const until = this.#invitations.lockedUntil();
    return until ? { until: new Date(until).toISOString() } : null;
  }

  /** Drops the open invitations and requests of a person who is being removed. */
  forgetCodes(userId: string): void {
    this.#invitations.dropOf(userId);
  }

  // Pairing.

  /** `onStored` is called in the transaction that stores the device. */
  pair(attempt: PairingAttempt, onStored: () => void = () => {}): PairingResult {
    const pubkey = attempt.pubkey ? checkPubkey(attempt.pubkey) : null;
    const invitation = this.#invitations.find(attempt);
    const { userId } = invitation;
    const newcomer: DeviceDetails = {
      name: cut(attempt.name.trim() || 'Gerät', NAME_MAX),
      platform: cut(attempt.platform || 'unknown', PLATFORM_MAX),
      pubkey,
    };
    if (invitation.forPubkey && invitation.forPubkey !== pubkey) {
      throw new HttpError(403, 'Diese Einladung gilt für ein anderes Gerät.');
    }
    if (!this.#rows.hasPerson(userId)) throw new HttpError(403, 'Diese Einladung gilt nicht mehr.');
    const former = this.#deviceToReplace(pubkey, userId);
    const revoked = pubkey === null ? null : this.#rows.revokedByPubkey(pubkey);
    // A machine that was revoked before may still have the files of its earlier pairing. A phone keeps its settings.
    const earlier = former ?? (revoked?.userId === userId ? revoked : null);
    const first = this.activeCount() === 0;
    const isByOther = this.#inviter(invitation) !== userId && this.#rows.listed(userId, '').length > 0;
    if (this.#confirm && !invitation.confirmed && !first) {
      const waiting = this.#askForConfirmation(invitation, newcomer);
      if (waiting) return waiting;
    }

    const token = newToken();
    const device = { ...newcomer, id: id('dev'), created: this.#time(), userId };
    const pushToken = pushTokenOrNone(attempt.pushToken);
    this.#revoke(former, () => {
      if (pushToken) this.#rows.takePushToken(pushToken, device.id);
      this.#rows.add({ ...device, tokenHash: tokenHash(token), pushToken });
      if (earlier) this.#rows.setPushSettings(device.id, earlier.pushSettings);
      const { name, platform } = device;
      const { setup } = invitation;
      this.#audit('device.paired', device.id, { name, platform, nostr: pubkey !== null, setup, first });
      if (earlier) this.onReplaced(earlier.id, device.id);
      if (isByOther) this.onAddedByOther(this.#existing(device.id));
      onStored();
    });
    this.#invitations.drop(invitation);
    this.#invitations.dropSetup();
    this.#changed();
    return { token, device: this.#existing(device.id) };
  }

  /** Gives the device with this relay key a new token. For a device that has never received its first one. */
  renewToken(pubkey: string): { token: string; device: Device } {
    const device = this.#rows.byPubkey(pubkey);
    if (!device) throw new HttpError(404, NO_DEVICE);
    const token = newToken();
    tx(this.#db, () => {
      this.#rows.setTokenHash(device.id, tokenHash(token));
      this.#audit('device.token_renewed', device.id, { name: device.name });
    });
    return { token, device };
  }

  /** The requests that a person may decide; null is the command line, which may decide all. */
  openRequests(userId: string | null): PairingRequest[] {
    return this.#requests.open(userId).map((request) => ({ ...request }));
  }

  /** `from` is the name of the device on which it is decided, or "local". */
  decideRequest(requestId: string, approve: boolean, from: string, userId: string | null): PairingRequest {
    const { request, changed } = this.#requests.decide(requestId, approve, from, userId);
    if (changed) this.#changed();
    return { ...request };
  }

  // Paired devices.

  /** The active device with this token. Also notes the contact. */
  check(token: string | null | undefined, route: DeviceRoute = 'direct'): Device | null {
    if (!token?.startsWith(TOKEN_PREFIX)) return null;
    const device = this.#rows.byTokenHash(tokenHash(token));
    if (device) this.seen(device.id, route);
    return device;
  }

  /** The device that had this token until it was revoked. */
  revokedWith(token: string | null): Device | null {
    return token?.startsWith(TOKEN_PREFIX) ? this.#rows.revokedByTokenHash(tokenHash(token)) : null;
  }

  /** The device that had this relay key until it was revoked. */
  revokedWithPubkey(pubkey: string): Device | null {
    return this.#rows.revokedByPubkey(pubkey);
  }

  /** Stores the time of the device's last contact, at most once a minute. */
  seen(deviceId: string, route: DeviceRoute): void {
    const now = this.#now();
    const key = `${route} ${deviceId}`;
    if (Math.abs(now - (this.#seen.get(key) ?? Number.NEGATIVE_INFINITY)) < SEEN_EVERY_MS) return;
    this.#seen.set(key, now);
    // Failing here would refuse even reading requests while the disk is full.
    skipDuringOutage(() => this.#rows.setSeen(deviceId, route, this.#time()));
  }

  /** Returns revoked devices too. */
  device(deviceId: string): Device | null {
    return this.#rows.byId(deviceId);
  }

  /** The active device with this relay key. */
  perPubkey(pubkey: string): Device | null {
    return this.#rows.byPubkey(pubkey);
  }

  /** The devices of one person or (null) of everybody. Recently revoked ones follow at the end. */
  list(userId: string | null): Device[] {
    return this.#rows.listed(userId, new Date(this.#now() - REVOKED_SHOWN_MS).toISOString());
  }

  activeCount(): number {
    return this.#rows.activeCount();
  }

  countsPerUser(): Map<string, number> {
    return this.#rows.countsPerUser();
  }

  /** The relay keys of all active devices. */
  pubkeys(): string[] {
    return this.#rows.pubkeys();
  }

  /** Whether the device was paired with the setup code or as the first device, at most `maxMs` ago. */
  freshlyPairedAsFirst(deviceId: string, maxMs: number): boolean {
    const since = new Date(this.#now() - maxMs).toISOString();
    const device = this.device(deviceId);
    if (!device || device.created < since) return false;
    const record = this.#rows.pairingRecord(deviceId);
    return record !== null && record.time >= since && isFirstPairing(record.data);
  }

  // Changes.

  /** Revokes the device permanently, and returns it. */
  revoked(deviceId: string): Device {
    const device = this.#existing(deviceId);
    if (device.revoked) return device;
    this.#revoke(device);
    this.#changed();
    return this.#existing(deviceId);
  }

  /** Revokes all devices of a person, and returns their number. */
  revokeAllOf(userId: string): number {
    const devices = this.#rows.activeIdsOf(userId);
    for (const deviceId of devices) this.revoked(deviceId);
    return devices.length;
  }

  rename(deviceId: string, name: string): Device {
    const newName = cut(name.trim(), NAME_MAX);
    if (!newName) throw new HttpError(400, 'Name fehlt');
    this.#active(deviceId);
    this.#rows.rename(deviceId, newName);
    this.#changed();
    return this.#existing(deviceId);
  }

  /** Changes the given values; null removes one. If one of them is refused, nothing changes. */
  update(
    deviceId: string,
    change: { pushToken?: string | null; pubkey?: string | null; push?: object },
  ): Device {
    const device = this.#active(deviceId);
    const pushToken = change.pushToken === undefined ? undefined : checkPushToken(change.pushToken);
    const pubkey = change.pubkey ? checkPubkey(change.pubkey) : change.pubkey;
    if (pubkey) this.#deviceToReplace(pubkey, device.userId);

    if (pushToken !== undefined) this.#setPushToken(device, pushToken);
    if (change.push !== undefined) this.#setPush(device, change.push);
    if (pubkey !== undefined) this.#setPubkey(device, pubkey || null);
    return this.#existing(deviceId);
  }

  // Push.

  /** The active devices that can be notified, the oldest pairing first. */
  withPush(): { device: Device; token: string; settings: PushSettings }[] {
    return this.#rows.withPush();
  }

  /** The active device that has this push token. */
  perPushToken(token: string): Device | null {
    return this.#rows.byPushToken(token);
  }

  /**
   * Revokes a device, if one is given, and ends its invitations, with which it could otherwise pair again. `replace`
   * stores the device that takes over its relay key. It runs afterwards in the same transaction, because only one
   * active device may have a key.
   */
  #revoke(device: OwnedDevice | null, replace?: () => void): void {
    tx(this.#db, () => {
      if (device) {
        this.#rows.revoke(device.id, this.#time());
        this.#audit('device.revoked', device.id, { name: device.name });
      }
      replace?.();
    });
    if (!device) return;
    this.#invitations.dropMadeOn(device.id);
    this.#notify(() => this.onRevoked(device.id));
  }

  /** The person who has created the invitation. On the command line, that is the owner. */
  #inviter({ madeOn }: OpenInvitation): string {
    return madeOn === null ? OWNER_ID : this.#existing(madeOn).userId;
  }

  /** The answer to a device that still needs approval on another one; null once it was approved. */
  #askForConfirmation(invitation: OpenInvitation, newcomer: DeviceDetails): WaitingPairing | null {
    const known = this.#requests.find(invitation, newcomer);
    if (known?.status === 'approved') return null;
    if (known?.status === 'rejected') {
      // This also ends the requests of all other devices that use the same code.
      this.#invitations.drop(invitation);
      this.#changed();
      throw new HttpError(403, 'Die Kopplung wurde auf einem anderen Gerät abgelehnt.');
    }
    const request = known ?? this.#requests.add(invitation, newcomer);
    if (!known) {
      this.#notify(() => this.onRequest({ ...request }));
      this.#changed();
    }
    const { id: requestId, name, expires } = request;
    return {
      waiting: true,
      request: { id: requestId, name, expires },
      hint: `Bestätige „${name}“ auf einem schon verbundenen Gerät, oder am Server mit: sudo norvd devices approve ${requestId}`,
    };
  }

  /**
   * The active device with this relay key, which the caller revokes because another device takes over the key. Throws
   * when it belongs to another person: relay keys are public, so anybody could claim one.
   */
  #deviceToReplace(pubkey: string | null, userId: string): OwnedDevice | null {
    const holder = pubkey === null ? null : this.#rows.byPubkey(pubkey);
    if (!holder || holder.userId === userId) return holder;
    throw new HttpError(
      403,
      'Dieses Gerät ist noch für jemand anderen gekoppelt. Erst dort unter Einstellungen › Geräte entfernen.',
    );
  }

  /** Stores the push token and takes it from other devices: the phone behind it may have a new owner. */
  #setPushToken(device: OwnedDevice, token: string | null): void {
    const taken = tx(this.#db, () => {
      this.#rows.setPushToken(device.id, token);
      return token ? this.#rows.takePushToken(token, device.id) : 0;
    });
    if (device.push !== (token !== null) || taken > 0) this.#changed();
  }

  #setPush(device: OwnedDevice, change: object): void {
    const settings = readPushSettings(change, device.pushSettings);
    tx(this.#db, () => {
      this.#rows.setPushSettings(device.id, settings);
      this.#audit('device.push', device.id, settings);
    });
    this.#changed();
  }

  #setPubkey(device: OwnedDevice, pubkey: string | null): void {
    const holder = this.#deviceToReplace(pubkey, device.userId);
    const former = holder?.id === device.id ? null : holder;
    this.#revoke(former, () => this.#rows.setPubkey(device.id, pubkey));
    this.#changed();
  }

  #existing(deviceId: string): OwnedDevice {
    const device = this.#rows.byId(deviceId);
    if (!device) throw new HttpError(404, NO_DEVICE);
    return device;
  }

  #active(deviceId: string): OwnedDevice {
    const device = this.#existing(deviceId);
    if (device.revoked) throw new HttpError(404, NO_DEVICE);
    return device;
  }

  #time(): string {
    return new Date(this.#now()).toISOString();
  }

  #changed(): void {
    this.#notify(() => this.onChange());
  }

  /**
   * Calls a listener after a change was stored. Its failure is only logged, because the caller may be about to return
   * a new device's token, which is available only once.
   */
  #notify(listener: () => void): void {
    try {
      listener();
    } catch (error) {
      console.error('[norvd] Geräte: Änderung melden', error);
    }
  }
}

function checkPubkey(given: string): string {
  const pubkey = given.toLowerCase();
  if (!/^[0-9a-f]{64}$/.test(pubkey)) throw new HttpError(400, 'pubkey muss 64 Hex-Zeichen sein');
  return pubkey;
}

/** The push token, or null for an invalid one, which must not prevent a pairing. */
function pushTokenOrNone(given: string | null): string | null {
  try {
    return checkPushToken(given);
  } catch {
    return null;
  }
}

function isFirstPairing(data: string | null): boolean {
  const { setup, first } = fields(parseJson(data));
  return Boolean(setup || first);
}
