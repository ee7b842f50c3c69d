import type { MissedEvents } from '@norv/shared/api/devices';
import { normalizeCapabilities } from '@norv/shared/computer-use/capabilities';
import type { ComputerUseStatus, DeviceCapabilities } from '@norv/shared/computer-use/settings';
import type { Device } from '@norv/shared/records/devices';
import type { NostrStatus, PairingCode } from '@norv/shared/records/pairing';
import QRCode from 'qrcode';
import { afterEach, expect, test, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import type { Engine } from '#engine/index.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

afterEach(() => void vi.unstubAllEnvs());

function relay(status: Partial<NostrStatus> = {}): NonNullable<Engine['nostr']> & { updates: number } {
  const found: NostrStatus = {
    active: true,
    pubkey: 'ab'.repeat(32),
    relayLocal: 'ws://127.0.0.1:7447',
    relayPublic: 'wss://relay.example:8443',
    state: 'connected',
    hint: null,
    devicesOnline: 0,
    ...status,
  };
  return {
    updates: 0,
    stop: () => {},
    status: () => found,
    updateRelayList() {
      this.updates++;
    },
  };
}

test('an invitation contains the addresses of this server', async () => {
  const nostr = relay();
  const { engine, machine } = await startWithPeople({ with: { nostr } });
  const invite = async (body: object = {}) =>
    (await machine.api<PairingCode>('POST', '/api/devices/pairing-code', body)).body;

  const { link, qrSvg, shortLink, code, secret, ...ways } = await invite({
    directUrl: ' https://norv.lan:8443/ ',
  });
  expect(ways).toMatchObject({
    directUrl: 'https://norv.lan:8443',
    relay: 'wss://relay.example:8443',
    pub: 'ab'.repeat(32),
  });
  expect([...new URL(link).searchParams]).toEqual([
    ['directUrl', 'https://norv.lan:8443'],
    ['secret', secret],
    ['relay', 'wss://relay.example:8443'],
    ['pub', 'ab'.repeat(32)],
  ]);
  expect(shortLink).toBe(`norv://pair#${code}@relay.example:8443`);
  expect(qrSvg).toBe(
    await QRCode.toString('https://norv.lan:8443', { type: 'svg', margin: 1, errorCorrectionLevel: 'M' }),
  );
  expect(nostr.updates).toBe(1);

  engine.nostr = relay({ active: false });
  for (const directUrl of ['https://norv.lan/x', 'ftp://norv.lan', 'http://a b', 5]) {
    expect(await invite({ directUrl })).toMatchObject({
      directUrl: engine.daemonOptions.selfUrl,
      relay: null,
      shortLink: null,
      qrSvg: null,
    });
  }
  expect((await invite({ directUrl: 'http://norv.lan' })).shortLink).toMatch(/@norv\.lan$/);
});

test('an invitation to a hidden server contains only the relay', async () => {
  vi.stubEnv('NORV_MODE', 'server');
  const { owner } = await startWithPeople({ with: { nostr: relay() } });
  const { body } = await owner.api<PairingCode>('POST', '/api/devices/pairing-code', {
    directUrl: 'http://x',
  });
  expect(body).toMatchObject({ directUrl: '', directSuggestions: [], relay: 'wss://relay.example:8443' });
  expect(body.link).toContain('directUrl=&secret=');
});

test('people manage their own devices, and the owner manages all', async () => {
  const { devices, owner, mia, tom, machine } = await startWithPeople();
  const names = async (person: typeof mia) =>
    (await person.api<Device[]>('GET', '/api/devices')).body.map(({ name, thisDevice }) => [
      name,
      thisDevice,
    ]);
  expect(await names(mia)).toEqual([['Mias Handy', true]]);
  expect(await names(owner)).toEqual([
    ['Olgas Handy', true],
    ['Mias Handy', undefined],
    ['Toms Handy', undefined],
  ]);
  expect((await mia.api('GET', '/api/devices/me')).body).toMatchObject({ access: 'device', route: 'direct' });
  expect((await machine.api('GET', '/api/devices/me')).body).toEqual({
    access: 'local',
    device: null,
    route: 'direct',
  });
  expect((await machine.api('PUT', '/api/devices/me', {})).status).toBe(400);
  expect((await machine.api('POST', '/api/devices/invitation-for', {})).status).toBe(403);

  const changes: unknown[] = [];
  devices.update = (id: string, change?: object) => {
    changes.push(change);
    return devices.device(id) as Device;
  };
  await mia.api('PUT', '/api/devices/me', { pushToken: null, push: 'off', name: 'x' });
  await mia.api('PUT', '/api/devices/me', { pubkey: 5 });
  const path = `/api/devices/${mia.device.id}`;
  expect((await mia.api('PATCH', path, { push: { level: 'off' } })).body).toMatchObject({
    name: 'Mias Handy',
  });
  expect((await mia.api('PATCH', path, { push: {}, name: 'Neu' })).body).toMatchObject({ name: 'Neu' });
  expect(changes).toEqual([{ pushToken: null }, { pubkey: '5' }, { push: { level: 'off' } }, { push: {} }]);

  expect((await tom.api('DELETE', path)).status).toBe(404);
  expect((await owner.api('DELETE', path)).body).toHaveProperty('revoked', expect.any(String));
  expect((await mia.api('GET', '/api/devices')).status).toBe(401);
});

test('a client without a socket can load the missed events that its person may see', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const missed = async (person: typeof mia, query: string) =>
    (await person.api<MissedEvents>('GET', `/api/events?${query}`)).body;
  const { boot, seq } = await missed(mia, '');

  const { agent, chat } = testAgent(engine.store);
  const post = (chatId: string) =>
    engine.emitMessage(
      engine.store.addMessage({ chatId, author: 'agent', agentId: agent.id, text: 'Da' }),
      false,
    );
  post(chat.id);
  const own = engine.store.newChat(agent.id, null, mia.id).id;
  post(own);

  const forMia = await missed(mia, `since=${seq}&boot=${boot}`);
  expect(forMia).toMatchObject({ boot, seq: seq + 2, reload: false });
  expect(forMia.events).toMatchObject([
    { seq: seq + 2, event: { type: 'message.new', message: { chatId: own } } },
  ]);
  expect((await missed(owner, `since=${seq}`)).events).toMatchObject([
    { event: { message: { chatId: chat.id } } },
  ]);
  // An unknown `boot`, as after a restart of the daemon.
  expect(await missed(mia, `since=${seq}&boot=before`)).toMatchObject({ reload: true, events: [] });
  expect(await missed(mia, 'since=x')).toMatchObject({ reload: true, events: [] });
});

test('people can stop agents on all of their own computers, whichever one the page shows', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const computers = new FakeComputers();
  engine.computer = computers;
  const told: string[] = [];
  const connect = (name: string, state: Partial<DeviceCapabilities>) => {
    const capabilities = normalizeCapabilities({ helper: { running: true }, ...state }, 'mac');
    const device = { name, takes: true, capabilities };
    const computerUse = {
      hello: device,
      helperControl: async (action: string) => {
        told.push(`${name}: ${action}`);
        return device.takes;
      },
    };
    computers.nodes.push({ deviceId: 'local', computerUse } as unknown as FakeComputers['nodes'][number]);
    return device;
  };
  const control = async (person: typeof mia, action: string) =>
    (await person.api('POST', '/api/computer-use/control', { action })).status;
  const shown = async () =>
    (await owner.api<ComputerUseStatus>('GET', '/api/computer-use/status')).body.device;

  const iMac = connect('iMac', { locked: true });
  const macBook = connect('MacBook', { locked: false });
  expect(await shown()).toBe('MacBook');
  iMac.capabilities.activity = { agent: 'Ada', app: 'Mail' };
  expect(await shown()).toBe('iMac');

  expect(await control(owner, 'stop')).toBe(200);
  expect(await control(owner, 'permissions')).toBe(200);
  expect(told).toEqual(['iMac: stop', 'MacBook: stop', 'iMac: permissions']);
  expect(await control(owner, 'restart')).toBe(400);
  expect(await control(mia, 'pause')).toBe(409);
  for (const device of [macBook, iMac]) {
    device.takes = false;
    expect(await control(owner, 'stop')).toBe(409);
  }
});
