import type { Server } from 'node:http';
import type { Socket } from 'node:net';
import type { Device } from '@norv/shared/records/devices';
import { OWNER_ID } from '@norv/shared/team/people';
import { onTestFinished } from 'vitest';
import { type TestEngine, type TestEngineOptions, testEngine } from '../../server/src/engine/testing.ts';
import type { ServerOptions } from '../../server/src/http/context.ts';
import { createNorvServer } from '../../server/src/http/server.ts';
import type { Devices } from '../../server/src/services/devices/index.ts';
import { reservePort } from '../../tools/port.mjs';
import { type Caller, callerAt, FROM_OUTSIDE } from '../daemon/start.ts';

export type { Caller } from '../daemon/start.ts';

/** A person with a paired phone, through which they send requests. */
export interface Person extends Caller {
  id: string;
  device: Device;
  token: string;
}

/** The server's devices, and a short way to pair another one. */
interface PairedDevices extends Devices {
  add(values: { name: string; platform: string; userId: string; pubkey?: string | null }): {
    device: Device;
    token: string;
  };
}

export interface PeopleServer extends TestEngine {
  url: string;
  server: Server;
  devices: PairedDevices;
  owner: Person;
  mia: Person;
  tom: Person;
  /** Sends requests as the owner at the daemon's own machine. */
  machine: Caller;
  /** Sends requests from outside without a token. */
  stranger: Caller;
  /** Sends requests with another device's token, such as that of a person who was just invited. */
  withToken(token: string): Caller;
}

/** A server in this process, with an owner and two members who can ask it. */
export async function startWithPeople(
  options: TestEngineOptions & { server?: Partial<ServerOptions> } = {},
): Promise<PeopleServer> {
  const claim = await reservePort();
  onTestFinished(() => claim.release());
  const url = `http://127.0.0.1:${claim.port}`;
  const test = testEngine({ ...options, daemonOptions: { selfUrl: url, ...options.daemonOptions } });
  const { engine } = test;
  const devices = Object.assign(engine.devices, { add: pairer(engine.devices) });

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

  const withToken = (token: string) => callerAt(url, { ...FROM_OUTSIDE, authorization: `Bearer ${token}` });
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
    machine: callerAt(url),
    stranger: callerAt(url, FROM_OUTSIDE),
    withToken,
  };
}

/** Returns a function that pairs a device without a request over the network. */
function pairer(devices: Devices): PairedDevices['add'] {
  return ({ userId, pubkey = null, ...values }) => {
    const { secret } = devices.generatePairingCode(userId, true);
    const paired = devices.pair({ secret, code: null, pubkey, pushToken: null, ...values });
    if ('waiting' in paired) throw new Error('An invited person waits for nobody');
    return paired;
  };
}
