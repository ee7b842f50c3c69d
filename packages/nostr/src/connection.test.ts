/*
 * Runs `RelayConnection`, `ReceivedEvents`, `NorvNostrClient` and `pairViaRelay` over real sockets
 * on the local machine. Most tests use the fake relay from `startRelay`; two build a bare
 * WebSocket server, because they need a relay with a wrong clock or one that sends no challenge.
 * Whatever a test opens goes into `cleanUps`, which `afterEach` empties even after a failure.
 * Messages arrive asynchronously, so results are awaited with `expect.poll`, and fake clocks
 * replace only the functions that a test names.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { startRelay } from '../../../test/fakes/services/relay.ts';
import { NorvNostrClient } from './client.ts';
import { RelayConnection, type RelayConnectionOptions } from './connection.ts';
import { newSecretKey, pubkeyOf } from './keys.ts';
import type { NostrRequest } from './messages.ts';
import { pairViaRelay } from './pairing.ts';
import { ReceivedEvents } from './received-events.ts';

const cleanUps: (() => unknown)[] = [];
afterEach(async () => {
  // Comes first, because a clean-up that waits for a timer would never finish while the timers are
  // faked.
  vi.useRealTimers();
  // Runs in reverse, so connections stop before the relay they use and don't try to reconnect to
  // it. `splice(0)` also empties the list for the next test.
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

async function openRelay() {
  const relay = await startRelay({ settings: undefined, challenges: true });
  cleanUps.push(() => relay.stop());
  return relay;
}

/** A connection that collects what it receives. */
function connect(options: Omit<RelayConnectionOptions, 'sk'> & { sk?: string }) {
  const payloads: unknown[] = [];
  const connection = new RelayConnection({
    sk: newSecretKey(),
    // The options are spread after this, so a test that passes its own `onMessage` finds
    // `payloads` empty.
    onMessage: (_kind, _sender, payload) => payloads.push(payload),
    ...options,
  });
  cleanUps.push(() => connection.stop());
  return { connection, payloads };
}

test('a message is delivered once, even if the relay repeats it', async () => {
  const relay = await openRelay();
  const sk = newSecretKey();
  const first = connect({ url: relay.url, sk });
  const sender = connect({ url: relay.url }).connection;
  await first.connection.start();
  // With its quotes the text has 100,002 bytes, more than the 60,000 that fit into one event, so
  // it travels in three parts of up to 45,000 bytes. The sender was not started; `send` does that
  // itself.
  await sender.send('request', pubkeyOf(sk), 'x'.repeat(100_000));
  await expect.poll(() => first.payloads.length).toBe(1);
  for (const event of relay.events) relay.repeat(event);
  // Sent after the repeats, so a second delivery of the long text would show up in the list beside
  // this message.
  await sender.send('request', pubkeyOf(sk), 2);
  await expect.poll(() => first.payloads).toEqual(['x'.repeat(100_000), 2]);
});

test.each([-600, 600])('a sender whose clock is %i s off is heard at once', async (seconds) => {
  const relay = await openRelay();
  const { connection, payloads } = connect({ url: relay.url });
  await connection.start();
  const sender = connect({ url: relay.url }).connection;
  // Must be complete before the clock changes. On a connected sender, `send` reaches `pack`
  // without waiting, and `pack` reads the time at once. That is why the real clock can return
  // before `sent` has settled.
  await sender.start();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + seconds * 1000 });
  const sent = sender.send('request', connection.pub, 1);
  vi.useRealTimers();
  await sent;
  await expect.poll(() => payloads).toEqual([1]);
});

test.each([-11, 11])('a relay whose clock is %i min ahead admits its devices', async (minutes) => {
  const relayNow = () => Date.now() + minutes * 60_000;
  // Ordinary HTTP requests and WebSocket upgrades share one port. The `date` header is where a
  // client can learn this relay's time.
  const server = createServer((_request, response) => {
    response.setHeader('date', new Date(relayNow()).toUTCString()).end();
  });
  const relay = new WebSocketServer({ server });
  cleanUps.push(() => server.close());
  relay.on('connection', (socket) => {
    socket.send('["AUTH","x"]');
    socket.on('message', (data) => {
      const [type, event] = JSON.parse(String(data));
      if (type !== 'AUTH') return;
      // The tolerance is 10 minutes and the clocks differ by 11, so an event stamped with the
      // local time is refused: 660,000 ms is not below 600,000.
      const isNear = Math.abs(event.created_at * 1000 - relayNow()) < 10 * 60_000;
      socket.send(JSON.stringify(['OK', event.id, isNear, 'invalid: created_at']));
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  // Without reconnecting, the one call of `start()` has to succeed; no later retry can hide a
  // refusal.
  const { connection } = connect({ url: `ws://127.0.0.1:${port}`, reconnect: false });
  await connection.start();
  expect(connection.status).toBe('connected');
});

test('events stay refused after their ids were forgotten, also when the clock is set back', () => {
  const start = Date.now();
  vi.useFakeTimers({ toFake: ['Date'], now: start });
  const now = () => Math.floor(Date.now() / 1000);
  const received = new ReceivedEvents();
  const old = { id: 'old', created_at: now() };
  expect([received.add(old), received.add(old)]).toEqual([true, false]);
  // The limit for events from the future lies between the 10 minutes that the test above needs and
  // these 16.
  expect(received.add({ id: 'far', created_at: now() + 16 * 60 })).toBe(false);
  vi.setSystemTime(start + 60 * 60_000);
  // After an hour and 6,000 further ids, `old` has to be refused whether or not its id is still
  // stored.
  for (let i = 0; i < 6_000; i++) expect(received.add({ id: `${i}`, created_at: now() })).toBe(true);
  expect(received.add(old)).toBe(false);
  expect(received.add({ id: '0', created_at: now() })).toBe(false);
  // By this clock `old` is only a minute old, so comparing its age with the current time alone
  // would admit it again. `new` bears the time of the reset clock and still has to pass.
  vi.setSystemTime(start + 60_000);
  expect(received.add(old)).toBe(false);
  expect(received.add({ id: 'new', created_at: now() })).toBe(true);
});

test('the connection is restored when the relay is back', async () => {
  const relay = await openRelay();
  const states: string[] = [];
  const { connection, payloads } = connect({
    url: relay.url,
    onState: (state, reason) => states.push(reason ? `${state}: ${reason}` : state),
  });
  await connection.start();
  await relay.stop();
  // Polled, because the state changes back to `connecting` with each retry.
  await expect.poll(() => states.at(-1)).toMatch(/offline/);
  await relay.restart();
  await expect.poll(() => connection.status).toBe('connected');
  // Only the first three states are fixed. How many failed attempts follow depends on how long the
  // relay is away.
  expect(states.slice(0, 3)).toEqual(['connecting', 'connected', 'offline: Verbindung zum Relay getrennt']);
  // Arrives only if the new link has subscribed again, which the state alone does not show.
  await connect({ url: relay.url }).connection.send('hello', connection.pub, {});
  await expect.poll(() => payloads).toEqual([{}]);
});

test('the delay before each attempt grows up to 30 s', async () => {
  const relay = await openRelay();
  await relay.stop();
  // Only these functions are faked. Sockets still work in real time, so each attempt really fails
  // with a refused connection.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  let offline = () => {};
  const { connection } = connect({
    url: relay.url,
    onState: (state) => {
      if (state === 'offline') offline();
    },
  });
  const waits: number[] = [];
  let failed = new Promise<void>((resolve) => {
    offline = resolve;
  });
  await expect(connection.start()).rejects.toThrow('ECONNREFUSED');
  for (let i = 0; i < 8; i++) {
    // `#lose` reports `offline` before it sets the retry timer, but this line continues only after
    // `#lose` has returned, so the timer exists by then.
    await failed;
    // Replaced before the timer fires, so that the next failure resolves a new promise and not the
    // one already awaited.
    failed = new Promise((resolve) => {
      offline = resolve;
    });
    const before = Date.now();
    // Moves the faked `Date` forward by exactly the delay of the retry and starts the next
    // attempt.
    vi.advanceTimersToNextTimer();
    waits.push(Date.now() - before);
  }
  // The delay is 500 ms times 2 to the power of the failures so far: the sixth is 500 × 32 =
  // 16,000, and the seventh would be 32,000 but is capped at 30,000.
  expect(waits).toEqual([500, 1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]);
});

test('a start that was stopped does not disturb the next one', async () => {
  const silent = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  cleanUps.push(() => silent.close());
  await once(silent, 'listening');
  const { connection } = connect({ url: `ws://127.0.0.1:${(silent.address() as AddressInfo).port}` });
  // Registered before `start()`, so the event can't be missed.
  const opened = once(silent, 'connection');
  const given = connection.start();
  const [socket] = await opened;
  // The start is still waiting for a challenge. `stop()` closes its link and clears `#link`, so
  // when the start fails, `#lose` sees a link that is no longer current and schedules no retry.
  connection.stop();
  await expect(given).rejects.toThrow('getrennt');
  // The old socket has to be gone before the clients are counted below.
  await once(socket, 'close');
  expect(connection.status).toBe('offline');

  silent.on('connection', (next) => {
    next.send('["AUTH","x"]');
    next.on('message', (data) => {
      const [type, event] = JSON.parse(String(data));
      if (type === 'AUTH') next.send(JSON.stringify(['OK', event.id, true, '']));
    });
  });
  await connection.start();
  // A second client here would be a leftover attempt of the stopped start.
  expect([connection.status, silent.clients.size]).toEqual(['connected', 1]);
});

test('each request gets its own answer, and stopping the client rejects all pending ones', async () => {
  const relay = await openRelay();
  const daemon = connect({
    url: relay.url,
    onMessage: (kind, sender, payload) => {
      if (kind !== 'request') return;
      const { id, path } = payload as NostrRequest;
      // Leaves the request unanswered, for the time limit and for the call that is pending when
      // the client stops.
      if (path === '/api/silent') return;
      const status = path === '/api/none' ? 404 : 200;
      const body = status === 404 ? { error: 'Gibt es nicht' } : { path };
      daemon.send('response', sender, { id, status, body }).catch(() => {});
    },
  }).connection;
  await daemon.start();
  const client = new NorvNostrClient({ relay: relay.url, sk: newSecretKey(), norvd: daemon.pub });
  cleanUps.push(() => client.stop());
  await client.start();
  const paths = ['/api/a', '/api/b'];
  expect(await Promise.all(paths.map((path) => client.call('GET', path)))).toEqual([
    { path: '/api/a' },
    { path: '/api/b' },
  ]);
  // `request` hands over an error status as a result, whereas `call` turns it into a rejection
  // with the text from the body.
  expect(await client.request('GET', '/api/none')).toMatchObject({ status: 404 });
  await expect(client.call('GET', '/api/none')).rejects.toMatchObject({
    status: 404,
    message: 'Gibt es nicht',
  });
  // Status 0 marks failures without an answer from the daemon: here a time limit, below a refusal
  // by the relay and the end of the client.
  await expect(client.call('GET', '/api/silent', undefined, 50)).rejects.toMatchObject({
    status: 0,
    message: 'Mac antwortet nicht (Relay)',
  });
  // Four parts take longer than the time limit, which counts from the last one.
  relay.onPublish = () => new Promise((resolve) => setTimeout(resolve, 300, 'pass'));
  // 170,002 bytes make four parts, and each waits 300 ms for the relay. Sending alone takes 1,200
  // ms, longer than the limit of 1,000.
  await expect(client.call('POST', '/api/a', 'x'.repeat(170_000), 1000)).resolves.toEqual({ path: '/api/a' });
  relay.onPublish = () => ({ refuse: 'blocked: not you' });
  await expect(client.call('GET', '/api/a')).rejects.toMatchObject({
    status: 0,
    message: 'blocked: not you',
  });
  relay.onPublish = () => 'pass';
  const waiting = client.call('GET', '/api/silent');
  // The expectation is attached before `stop()`, so the rejection has a handler from the
  // beginning.
  const ended = expect(waiting).rejects.toMatchObject({ status: 0, message: 'Verbindung beendet' });
  client.stop();
  await ended;
});

test('a daemon that starts later than its relay is greeted again within seconds', async () => {
  const relay = await openRelay();
  let greetings = 0;
  const daemon = connect({
    url: relay.url,
    onMessage: (_kind, sender) => {
      // The first greeting gets no answer, as if the daemon had not been listening yet. Only a
      // repeated one leads to `onHello`.
      greetings += 1;
      // `send` rejects if the test ends before the relay has confirmed the message.
      if (greetings > 1) daemon.send('hello', sender, { version: '1', boot: 'a', seq: 0 }).catch(() => {});
    },
  }).connection;
  await daemon.start();
  const onHello = vi.fn();
  const client = new NorvNostrClient({ relay: relay.url, sk: newSecretKey(), norvd: daemon.pub, onHello });
  cleanUps.push(() => client.stop());
  await client.start();
  await expect.poll(() => onHello.mock.calls.length, { timeout: 15_000 }).toBe(1);
});

test('pairing needs a secret or a code, and ends its connection when the daemon stays silent', async () => {
  const relay = await openRelay();
  const device = { name: 'PC', platform: 'windows', pushToken: null, pubkey: pubkeyOf(newSecretKey()) };
  const options = { relay: relay.url, norvd: pubkeyOf(newSecretKey()), device };
  await expect(pairViaRelay(options)).rejects.toMatchObject({
    status: 0,
    message: 'Geheimnis oder Code fehlt',
  });
  // Nobody holds the key in `norvd`, so no answer can come and the 50 ms run out.
  await expect(pairViaRelay({ ...options, code: '123456', timeoutMs: 50 })).rejects.toMatchObject({
    status: 0,
    message: 'norvd antwortet nicht (Relay)',
  });
  // Sockets close asynchronously, hence the poll. A connection left open would keep the count
  // above 0.
  await expect.poll(() => relay.sockets()).toBe(0);
});
