/*
 * Tests the bridge from a device's end: a client talks through a fake relay to the bridge, which
 * repeats its requests on an HTTP server. `setUp` starts these in order and waits for the
 * connection; its `device` adds a paired device and waits for the greeting. Through the relay's
 * `onPublish` hook, tests drop or delay events, and the relay's settings file shows which keys the
 * bridge admits. Some checks call `isApiPath`, `mergeEvents` or `answerRequest` directly.
 */
import { readFileSync, statSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { NorvNostrClient } from '@norv/nostr/client';
import { KIND } from '@norv/nostr/envelope';
import { newSecretKey, pairingKey, pubkeyOf } from '@norv/nostr/keys';
import type { EventBatch } from '@norv/nostr/messages';
import { pairViaRelay } from '@norv/nostr/pairing';
import type { ServerEvent } from '@norv/shared/events';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { parse } from 'yaml';
import { rootPath } from '#base/root.ts';
import { testAgent } from '#db/store/testing.ts';
import { eventFor } from '#engine/events/filter.ts';
import { type PeopleServer, startWithPeople } from '../../../../../test/fakes/people.ts';
import { type FakeRelay, startRelay, type Verdict } from '../../../../../test/fakes/services/relay.ts';
import { NostrBridge, type NostrOptions } from './index.ts';
import { mergeEvents } from './live-events.ts';
import { answerRequest, isApiPath } from './requests.ts';

interface Setup extends PeopleServer {
  relay: FakeRelay;
  bridge: NostrBridge;
  /** Starts another bridge, as the daemon does after a restart. */
  restart(): Promise<NostrBridge>;
  settings: string;
  allowed(): string[];
  /** Pairs a device of this person and connects it. */
  device(
    person: string,
  ): Promise<{ client: NorvNostrClient; pubkey: string; id: string; batches: EventBatch[] }>;
}

async function setUp(options: Partial<NostrOptions> = {}): Promise<Setup> {
  const people = await startWithPeople();
  const { engine, url, devices } = people;
  const relayDir = join(engine.daemonOptions.dataDir, 'relay');
  const settings = join(relayDir, 'settings.yaml');
  const relay = await startRelay({ settings });
  onTestFinished(() => relay.stop());
  const start = async () => {
    const started = new NostrBridge(engine, {
      relayLocal: relay.url,
      relayPublic: relay.url,
      relayDir,
      template: rootPath('relay', 'settings.yaml'),
      port: () => Number(new URL(url).port),
      host: '127.0.0.1',
      version: '1.2.3',
      guard: null,
      eventFor: (event, person) => eventFor(engine.store, event, person),
      ...options,
    });
    engine.nostr = started;
    started.start();
    onTestFinished(() => started.stop());
    // `start` returns at once and the bridge signs in only after 300 ms, so a test that went on
    // without waiting would find it offline.
    await expect.poll(() => started.status().state).toBe('connected');
    return started;
  };
  const bridge = await start();
  return {
    ...people,
    relay,
    bridge,
    restart: start,
    settings,
    allowed: () => parse(readFileSync(settings, 'utf8')).limits.event.pubkey.whitelist,
    async device(userId) {
      const sk = newSecretKey();
      const pubkey = pubkeyOf(sk);
      // The bridge notices the added device and writes its key into the relay's settings. This
      // must come before the client starts, because the relay refuses keys that aren't listed.
      const { device } = devices.add({ name: 'PC', platform: 'mac', userId, pubkey });
      const batches: EventBatch[] = [];
      const greeted = vi.fn();
      const client = new NorvNostrClient({
        relay: relay.url,
        sk,
        norvd: bridge.pub ?? '',
        onEvents: (batch) => batches.push(batch),
        onHello: greeted,
      });
      onTestFinished(() => client.stop());
      await client.start();
      // The bridge marks a device as online before it returns the greeting. After this wait the
      // device counts in `devicesOnline` and can get live events.
      await expect.poll(() => greeted.mock.calls.length).toBeGreaterThan(0);
      return { client, pubkey, id: device.id, batches };
    },
  };
}

/**
 * `request` resolves with an error status where `call` rejects. The cast lets tests send methods
 * that the client's type doesn't allow, such as HEAD.
 */
const requestOf = (client: NorvNostrClient, path: string, method = 'GET') =>
  client.request(method as 'GET', path);

test('a device gets over the relay what it gets directly, and only its own person’s', async () => {
  const { engine, device, mia, owner, allowed, bridge } = await setUp();
  const phone = await device(mia.id);
  expect(allowed()).toContain(phone.pubkey);
  expect(await requestOf(phone.client, '/api/devices/me')).toMatchObject({
    status: 200,
    body: { access: 'device', device: { id: phone.id }, route: 'nostr' },
  });
  const { body } = await mia.api('GET', '/api/agents/ceo');
  expect(await phone.client.request('GET', '/api/agents/ceo')).toMatchObject({ body });
  const { chat } = testAgent(engine.store, { visibility: 'private' }, OWNER_ID);
  expect(await requestOf(phone.client, `/api/chats/${chat.id}/messages`)).toMatchObject({ status: 404 });
  // An encoded slash may stand in the query: the 404 shows that the request got past the bridge's
  // path check, which answers with 400.
  await expect(phone.client.call('GET', '/api/nope?a=b%2Fc')).rejects.toMatchObject({ status: 404 });
  const missed = await requestOf(phone.client, `/api/events?since=0&boot=${engine.events.boot}%2F`);
  expect(missed).toMatchObject({ status: 200 });
  expect((await owner.api('GET', '/api/nostr')).body).toMatchObject({ state: 'connected', devicesOnline: 1 });
  expect(bridge.status().hint).toBeNull();
});

// The path must begin with `/api/` as written and may not turn into another one when a URL parser
// resolves it. A parser reads a backslash as `/` and `%2E%2e` as `..`, so `/api/%2E%2e/hook/x`
// would end up at `/hook/x`. Query values are not resolved, so encoded slashes and backslashes
// pass there.
test.each([
  ['/api/chats', true],
  ['/api/files?path=projects%2Fa', true],
  ['/api/files?path=..%5Ca', true],
  ['/api', false],
  ['/api/../hook/x', false],
  ['/api/chats%2Fx', false],
  ['/api/%2E%2e/hook/x', false],
  ['/api/..\\hook/x', false],
  ['//x/api/state', false],
  ['/hook/../api/state', false],
  ['/api/a b', false],
  ['http://x/api/state', false],
])('the path %s is passed on: %s', (path, passed) => expect(isApiPath(path)).toBe(passed));

test('refuses other methods and raw content, and does not answer requests without an id', async () => {
  const { device, mia, relay } = await setUp();
  const { client } = await device(mia.id);
  const invalid = { status: 400, body: { error: 'Ungültige Anfrage' } };
  expect(await requestOf(client, '/api/state', 'HEAD')).toMatchObject(invalid);
  expect(await requestOf(client, '/api/../hook/x')).toMatchObject(invalid);
  const raw = { contentType: 'text/plain', b64: 'eA==' };
  for (const [method, path] of [
    ['POST', '/api/chats/c1/attachments?x=1'],
    ['PUT', '/api/chats/c1/attachments'],
  ] as const) {
    expect(await client.request(method, path, undefined, raw)).toMatchObject({
      status: 400,
      body: { error: 'Rohinhalt nur für Anhänge' },
    });
  }
  const stranger = new NorvNostrClient({ relay: relay.url, sk: newSecretKey(), norvd: 'ab'.repeat(32) });
  onTestFinished(() => stranger.stop());
  await stranger.start();
  await expect(stranger.call('GET', '/api/state')).rejects.toThrow('not allowed');
});

test('a revoked device is refused at once, even if the relay still passes its requests on', async () => {
  const { device, devices, mia, allowed, relay, bridge } = await setUp();
  const { client, pubkey, id } = await device(mia.id);
  await client.call('GET', '/api/state');
  devices.revoked(id);
  expect(allowed()).not.toContain(pubkey);
  expect(bridge.status().devicesOnline).toBe(0);
  await expect(client.call('GET', '/api/state')).rejects.toThrow('not allowed');
  // From here the relay passes the request on, so the 401 comes from the daemon's side: the bridge
  // looks up the sender's key for each request and finds no device.
  relay.allowsAll = true;
  expect(await client.request('GET', '/api/state')).toMatchObject({ status: 401, body: { pair: true } });
});

test('a device whose pairing answers are lost gets them again, and no other device does', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const { bridge, devices, relay, allowed } = await setUp();
  let lost = 0;
  // Counts only answers. The first two make `lost` 1 and 2 and are dropped; the third makes it 3
  // and passes.
  relay.onPublish = ({ kind }): Verdict => (kind === KIND.response && ++lost <= 2 ? 'drop' : 'pass');
  const { secret } = devices.generatePairingCode(OWNER_ID, true);
  // Opening an invitation doesn't update the list by itself. Without this call the relay would
  // refuse the invitation's key until the bridge's next update.
  bridge.updateRelayList();
  const pairAs = (sk: string) => {
    const device = { name: 'PC', platform: 'mac', pushToken: null, pubkey: pubkeyOf(sk) };
    return pairViaRelay({ relay: relay.url, norvd: bridge.pub ?? '', secret, device });
  };
  const sk = newSecretKey();
  const paired = pairAs(sk);
  // Each step waits for a lost answer and then moves the intervals on by 5 s, after which the
  // device repeats its message. Both steps together stay below the 60 s of the bridge's regular
  // list update.
  for (const count of [1, 2]) {
    await expect.poll(() => lost).toBe(count);
    vi.advanceTimersByTime(5000);
  }
  const { token, device } = await paired;
  // The same key gets the remembered answer again, with the same token. Another key with the same
  // invitation gets a 403, and the first device is stored only once.
  expect(await pairAs(sk)).toEqual({ token, device });
  await expect(pairAs(newSecretKey())).rejects.toMatchObject({ status: 403 });
  expect(devices.pubkeys().filter((pubkey) => pubkey === pubkeyOf(sk))).toHaveLength(1);

  // Once the device was heard under its own key, the invitation is over.
  const client = new NorvNostrClient({ relay: relay.url, sk, norvd: bridge.pub ?? '' });
  onTestFinished(() => client.stop());
  expect(allowed()).toContain(pairingKey(secret).pubkey);
  await client.start();
  // The device's greeting makes the bridge forget the pairing answer, which was what still kept
  // the invitation's key on the list.
  await expect.poll(allowed).not.toContain(pairingKey(secret).pubkey);
  await expect(pairAs(sk)).rejects.toThrow('not allowed');
});

test('a device gets its pairing answer also if the daemon restarts before sending it', async () => {
  const { bridge, devices, relay, restart } = await setUp();
  const { secret } = devices.generatePairingCode(OWNER_ID, true);
  bridge.updateRelayList();
  const norvd = bridge.pub ?? '';
  const pairAs = (sk: string, timeoutMs?: number) => {
    const device = { name: 'PC', platform: 'mac', pushToken: null, pubkey: pubkeyOf(sk) };
    return pairViaRelay({ relay: relay.url, norvd, secret, device, timeoutMs });
  };
  relay.onPublish = ({ kind }) => (kind === KIND.response ? 'drop' : 'pass');
  const sk = newSecretKey();
  await expect(pairAs(sk, 1000)).rejects.toMatchObject({ status: 0 });
  bridge.stop();
  relay.onPublish = () => 'pass';
  await restart();
  // The new bridge starts without the old one's memory. It must learn from the stored pairing that
  // the invitation's key is still admitted and which device key used it. Trying a foreign key
  // first shows that it can't take the place of the first, even though that one never got its
  // answer.
  await expect(pairAs(newSecretKey())).rejects.toMatchObject({ status: 403 });
  const { token, device } = await pairAs(sk);
  expect(devices.perPubkey(pubkeyOf(sk))?.id).toBe(device.id);
  expect(devices.check(token)?.id).toBe(device.id);
});

test('a relay that repeats all events after a restart changes nothing', async () => {
  const { bridge, engine, relay, device, mia, restart } = await setUp();
  const { client } = await device(mia.id);
  const { chat } = testAgent(engine.store, { visibility: 'private' }, mia.id);
  const send = (text: string) => client.call('POST', `/api/chats/${chat.id}/messages`, { text });
  await send('Bestell zehn Stühle');
  bridge.stop();
  await restart();
  // This delivers the first POST again. The ids of requests other than GET are recorded through
  // the database and not just in the bridge, so the new bridge can recognise this one and drop it.
  for (const event of relay.events) relay.repeat(event);
  await send('Und einen Tisch');
  const texts = engine.store.messages(chat.id).filter(({ author }) => author === 'human');
  expect(texts.map(({ text }) => text)).toEqual(['Bestell zehn Stühle', 'Und einen Tisch']);
});

test('live events reach each person’s devices in order, a small batch never before a large one', async () => {
  const { device, engine, mia, relay } = await setUp();
  const phone = await device(mia.id);
  const pc = await device(OWNER_ID);
  const chatId = testAgent(engine.store, { visibility: 'private' }, mia.id).chat.id;
  relay.onPublish = async (event): Promise<Verdict> => {
    // Events of one kind take 30 ms longer than the others, so a later batch could overtake an
    // earlier one if nothing kept the order.
    if (event.kind === 21319) await new Promise((resolve) => setTimeout(resolve, 30));
    return 'pass';
  };
  const say = (text: string) =>
    engine.emit({ type: 'message.new', message: engine.store.addMessage({ chatId, author: 'agent', text }) });
  say('x'.repeat(200_000));
  for (let i = 0; i < 4; i++) {
    await new Promise((resolve) => setTimeout(resolve, 110));
    say(`${i}`);
  }
  const texts = ({ batches }: { batches: EventBatch[] }) =>
    batches
      .flatMap(({ events }) => events.map(({ event }) => event as ServerEvent))
      .flatMap((event) => (event.type === 'message.new' ? event.message.text.slice(0, 1) : []));
  await expect.poll(() => texts(phone)).toEqual(['x', '0', '1', '2', '3']);
  expect(texts(pc)).toEqual([]);
});

test('neighbouring pieces of one text are joined, and shared events stay as they are', () => {
  const delta = (seq: number, messageId: string, text: string, at: number) => {
    const event: ServerEvent = { type: 'message.delta', chatId: 'c', messageId, delta: text, at };
    return { seq, event: Object.freeze(event) };
  };
  const events = [
    delta(1, 'a', 'H', 0),
    delta(2, 'a', 'al', 1),
    delta(3, 'a', 'lo', 3),
    delta(4, 'b', 'x', 0),
  ];
  // The joined event takes the sequence number of its last piece, 3, and the time of its first, 0.
  // The piece for message `b` stays separate. The inputs are frozen, so joining them in place
  // would throw.
  expect(mergeEvents(events)).toEqual([delta(3, 'a', 'Hallo', 0), delta(4, 'b', 'x', 0)]);
});

test('keeps its key while the vault cannot hand it out, and connects later', async () => {
  const { engine, bridge, relay, settings } = await setUp();
  const key = bridge.pub;
  expect(statSync(settings).mode & 0o777).toBe(0o644);
  bridge.stop();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const resolve = vi.spyOn(engine.vault, 'systemResolve').mockReturnValue(null);
  const next = new NostrBridge(engine, {
    relayLocal: relay.url,
    relayPublic: relay.url,
    relayDir: join(engine.daemonOptions.dataDir, 'relay'),
    template: rootPath('relay', 'settings.yaml'),
    port: () => 0,
    host: '127.0.0.1',
    version: '1',
    guard: null,
    eventFor: () => null,
  });
  next.start();
  onTestFinished(() => next.stop());
  // Passes the start delay of 300 ms. Signing in fails and is planned again for 60,300 ms, which
  // the later step to 61,000 ms reaches.
  vi.advanceTimersByTime(1000);
  expect(next.status()).toMatchObject({ pubkey: null, state: 'offline' });
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('Schlüssel nicht lesbar'));
  resolve.mockRestore();
  vi.advanceTimersByTime(60_000);
  // The same public key as before shows that the unreadable key was not replaced by a new one,
  // with which no paired device would find the daemon.
  await expect.poll(() => next.status()).toMatchObject({ pubkey: key, state: 'connected' });
});

test('a device gets an error for an answer that can’t be sent, and for a request that can’t be passed on', async () => {
  // Valid JSON, 20,000 arrays deep. As an answer it can't be packed for the relay, so the bridge
  // catches the failure and sends the short 502 instead of leaving the device without a reply.
  const nested = `${'['.repeat(20_000)}${']'.repeat(20_000)}`;
  const server = createServer((_request, response) => {
    response.setHeader('content-type', 'application/json').end(nested);
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  const port = () => (server.address() as AddressInfo).port;
  const { device, devices, engine, mia } = await setUp({ port });
  const { client, id } = await device(mia.id);
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const error = 'Die Antwort lässt sich nicht über die Unterwegs-Verbindung senden.';
  expect(await requestOf(client, '/api/files/file')).toMatchObject({ status: 502, body: { error } });
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('Antwort nicht gesendet'));
  const request = { method: 'POST', path: '/api/chats', body: JSON.parse(nested) };
  expect(
    await answerRequest(engine, { host: '127.0.0.1', port }, devices.device(id), request, vi.fn()),
  ).toEqual({
    status: 400,
    body: { error: 'Ungültige Anfrage' },
  });
});

test('a device can’t fill the memory: its large answers take turns, and too many requests are refused', async () => {
  const server = createServer(({ url }, response) => {
    // Requests to `/api/never` stay open and keep their slots. The large answer of 1.2 MB lies
    // above the 1 MB from which answers take turns.
    if (url !== '/api/never') response.end(Buffer.alloc(url === '/api/small' ? 1 : 1_200_000));
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  const { engine, relay, device, mia } = await setUp({ port: () => (server.address() as AddressInfo).port });
  const { client, id } = await device(mia.id);
  let begun = 0;
  let goOn = () => {};
  const held = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  relay.onPublish = async ({ kind, content }): Promise<Verdict> => {
    if (kind === KIND.response && content.length > 10_000) {
      begun++;
      await held;
    }
    return 'pass';
  };
  const large = Array.from({ length: 4 }, () =>
    client.request('GET', '/api/large', undefined, undefined, 60_000),
  );
  // Two of the four large answers are held at the relay, and the other two wait for their turn.
  // The small answer doesn't need one, so it arrives meanwhile.
  await expect.poll(() => begun).toBe(2);
  expect(await requestOf(client, '/api/small')).toMatchObject({ status: 200 });
  expect(begun).toBe(2);
  // Revoke before releasing. The two answers on their way still end with 200. The other two then
  // get their turn, but the bridge checks the device again at that point and answers 401.
  engine.devices.revoked(id);
  goOn();
  expect((await Promise.all(large)).map(({ status }) => status).sort()).toEqual([200, 200, 401, 401]);

  const other = await device(mia.id);
  // One more than the 300 requests that a device may have open. As none of them finishes, no slot
  // becomes free, and the refused request is the first to settle in the race.
  const many = Array.from({ length: 301 }, () =>
    other.client.request('GET', '/api/never', undefined, undefined, 60_000),
  );
  onTestFinished(() => void Promise.allSettled(many));
  expect(await Promise.race(many)).toMatchObject({ status: 429 });
});
