import { randomBytes, randomUUID } from 'node:crypto';
import type { Server } from 'node:http';
import type { Socket } from 'node:net';
import { OWNER_ID } from '@norv/shared/people';
import type { Device, PairingRequest } from '@norv/shared/records/devices';
import { onTestFinished } from 'vitest';
import type { Store } from '../../server/src/db/store/index.ts';
import { type TestEngine, type TestEngineOptions, testEngine } from '../../server/src/engine/testing.ts';
import type { ServerOptions } from '../../server/src/http/context.ts';
import { createNorvServer } from '../../server/src/http/server.ts';
import { HttpError } from '../../server/src/http-error.ts';
import {
  type Devices,
  type Invitation,
  noDevices,
  type PairingResult,
  type PairingWish,
} from '../../server/src/neighbours/devices.ts';
import { reservePort } from '../../tools/port.mjs';
import { openSocket, type TestSocket } from '../daemon/socket.ts';
import { type Answer, callApi } from '../daemon/start.ts';

/** Somebody who asks the server. */
export interface Caller {
  api<T = unknown>(
    method: string,
    path: string,
    body?: unknown,
    headers?: Record<string, string>,
  ): Promise<Answer<T>>;
  socket(path?: string): Promise<TestSocket>;
}

/** A person with a phone of their own, which is how they ask. */
export interface Person extends Caller {
  id: string;
  device: Device;
  token: string;
}

export interface PeopleServer extends TestEngine {
  url: string;
  server: Server;
  devices: PairedDevices;
  owner: Person;
  mia: Person;
  tom: Person;
  /** The owner at the machine itself. */
  machine: Caller;
  /** Comes from outside without a token. */
  stranger: Caller;
  /** Somebody else who has a device, such as a person who was just invited. */
  withToken(token: string): Caller;
}

/** What a proxy adds: without it everybody here would be the owner at the machine. */
const FROM_OUTSIDE = { 'x-forwarded-for': '203.0.113.7' };

/** A server in this process, with an owner and two members who can ask it. */
export async function startWithPeople(
  options: TestEngineOptions & { server?: Partial<ServerOptions> } = {},
): Promise<PeopleServer> {
  const claim = await reservePort();
  onTestFinished(() => claim.release());
  const url = `http://127.0.0.1:${claim.port}`;
  const test = testEngine({ ...options, cfg: { selfUrl: url, ...options.cfg } });
  const { engine } = test;
  const devices = new PairedDevices(engine.store, engine.devices);
  Object.assign(engine, { devices });

  const server = createNorvServer(engine, {
    runtimeStatus: () => ({ name: 'mock', ready: true }),
    ...options.server,
  });
  const connections = new Set<Socket>();
  server.on('connection', (connection) => connections.add(connection));
  await new Promise<void>((listening) => server.listen(claim.port, '127.0.0.1', listening));
  onTestFinished(async () => {
    const closed = new Promise((done) => server.close(done));
    for (const connection of connections) connection.destroy();
    await closed;
  });

  const caller = (own: Record<string, string>): Caller => ({
    api: (method, path, body, headers) => callApi(url + path, method, body, { ...own, ...headers }),
    socket: (path = '/ws') => openSocket(url.replace('http', 'ws') + path, own),
  });
  const withToken = (token: string) => caller({ ...FROM_OUTSIDE, authorization: `Bearer ${token}` });
  const person = (id: string, name: string): Person => {
    const { device, token } = devices.add({ name: `${name}s Handy`, platform: 'ios', userId: id });
    return { id, device, token, ...withToken(token) };
  };
  return {
    ...test,
    url,
    server,
    devices,
    owner: person(OWNER_ID, 'Olga'),
    mia: person(engine.store.addUser('Mia'), 'Mia'),
    tom: person(engine.store.addUser('Tom'), 'Tom'),
    machine: caller({}),
    stranger: caller(FROM_OUTSIDE),
    withToken,
  };
}

/**
 * Devices that are paired and revoked like real ones, without confirmation, locks and relay. They stand in the table
 * of devices as well, where the store looks up whose they are.
 */
export class PairedDevices implements Devices {
  onChange: () => void;
  onRevoked: (deviceId: string) => void;
  onRequest: (request: PairingRequest) => void;

  // What no test has needed yet.
  readonly #rest = noDevices();
  readonly freshlyPairedAsFirst = this.#rest.freshlyPairedAsFirst;
  readonly invitationFor = this.#rest.invitationFor;
  readonly setSetup = this.#rest.setSetup;
  readonly openRequests = this.#rest.openRequests;
  readonly decideRequest = this.#rest.decideRequest;

  readonly #store: Store;
  readonly #devices = new Map<string, Device & { userId: string }>();
  readonly #tokens = new Map<string, string>();
  readonly #invitations = new Map<string, Invitation & { userId: string }>();

  /** Takes over whom the engine's own devices would tell. */
  constructor(store: Store, { onChange, onRevoked, onRequest }: Devices) {
    this.#store = store;
    this.onChange = onChange;
    this.onRevoked = onRevoked;
    this.onRequest = onRequest;
  }

  add(values: { name: string; platform: string; userId: string; pubkey?: string | null }): {
    device: Device;
    token: string;
  } {
    const token = `norv_${randomBytes(32).toString('base64url')}`;
    const device = {
      id: `dev_${randomBytes(8).toString('hex')}`,
      pubkey: null,
      push: false,
      created: new Date().toISOString(),
      lastSeen: null,
      lastRoute: null,
      revoked: null,
      pushSettings: { level: 'all' as const, content: 'short' as const, quietHours: null },
      ...values,
    };
    const { id, name, platform, userId, created } = device;
    this.#store.db
      .prepare(
        `INSERT INTO devices (id, workspace_id, name, platform, token_hash, created, user_id)
         SELECT @id, id, @name, @platform, @hash, @created, @userId FROM workspaces`,
      )
      .run({ id, name, platform, userId, created, hash: randomUUID() });
    this.#devices.set(device.id, device);
    this.#tokens.set(token, device.id);
    return { device, token };
  }

  check(token: string | null | undefined): Device | null {
    const device = this.device(this.#tokens.get(token ?? '') ?? '');
    return device?.revoked ? null : device;
  }

  device(deviceId: string): Device | null {
    return this.#devices.get(deviceId) ?? null;
  }

  perPubkey(pubkey: string): Device | null {
    return this.#active().find((device) => device.pubkey === pubkey) ?? null;
  }

  seen(deviceId: string, route: 'direct' | 'nostr'): void {
    Object.assign(this.#known(deviceId), { lastSeen: new Date().toISOString(), lastRoute: route });
  }

  list(userId: string | null): Device[] {
    return [...this.#devices.values()].filter((device) => userId === null || device.userId === userId);
  }

  countsPerUser(): Map<string, number> {
    const counts = new Map<string, number>();
    for (const { userId } of this.#active()) counts.set(userId, (counts.get(userId) ?? 0) + 1);
    return counts;
  }

  generatePairingCode(userId: string): Invitation {
    const secret = randomBytes(16).toString('base64url');
    const code = String(100_000 + this.#invitations.size);
    const invitation = { secret, code, expires: new Date(Date.now() + 600_000).toISOString() };
    this.#invitations.set(secret, { ...invitation, userId });
    return invitation;
  }

  pair({ secret, code, name, platform, pubkey }: PairingWish): PairingResult {
    const invitation = [...this.#invitations.values()].find(
      (open) => open.secret === secret || open.code === code,
    );
    if (!invitation) throw new HttpError(403, 'Code ungültig oder abgelaufen.');
    this.#invitations.delete(invitation.secret);
    const paired = this.add({ name, platform, pubkey, userId: invitation.userId });
    this.onChange();
    return paired;
  }

  rename(deviceId: string, name: string): Device {
    return Object.assign(this.#known(deviceId), { name });
  }

  update(deviceId: string): Device {
    return this.#known(deviceId);
  }

  revoked(deviceId: string): Device {
    const device = this.#known(deviceId);
    device.revoked ??= new Date().toISOString();
    this.#store.db.prepare('UPDATE devices SET revoked = ? WHERE id = ?').run(device.revoked, deviceId);
    this.onRevoked(deviceId);
    this.onChange();
    return device;
  }

  revokeAllOf(userId: string): number {
    const own = this.#active().filter((device) => device.userId === userId);
    for (const { id } of own) this.revoked(id);
    return own.length;
  }

  forgetCodes(userId: string): void {
    for (const { secret, userId: invited } of [...this.#invitations.values()]) {
      if (invited === userId) this.#invitations.delete(secret);
    }
  }

  #active(): (Device & { userId: string })[] {
    return [...this.#devices.values()].filter(({ revoked }) => !revoked);
  }

  #known(deviceId: string): Device {
    const device = this.#devices.get(deviceId);
    if (!device) throw new HttpError(404, 'Gerät nicht gefunden');
    return device;
  }
}
