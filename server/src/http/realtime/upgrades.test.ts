/*
 * Tests which WebSocket requests the server accepts and what happens to the connections
 * afterwards. Most tests use `withScreen`, which starts a server, a fake VNC server and an agent,
 * and then change `computers.port` to decide what the server reaches behind the agent's screen.
 * `ask` reduces each attempt to one word, so that a refusal with a status differs from a
 * connection that is closed without an answer. Where exact bytes matter, plain TCP sockets take
 * the place of the container or the browser. The last tests cover calls and the connections of
 * other machines.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { dirname } from 'node:path';
import { text } from 'node:stream/consumers';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, it, onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';
import { testAgent } from '#db/store/testing.ts';
import { stateFile } from '#services/node/hub/sync/state.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { type Caller, type PeopleServer, startWithPeople } from '../../../../test/fakes/people.ts';
import { startFakeVnc } from '../../../../test/fakes/vnc.ts';
import { as, raw, signer } from '../testing.ts';

// Replaces the call service, so that a call consists of nothing but its socket. The fake takes its
// kind from the fifth constructor argument. If the order of the arguments changes, this index must
// change too.
vi.mock('#services/call/index.ts', () => ({
  CallSession: class {
    readonly kind;
    constructor(...given: unknown[]) {
      this.kind = given[4] as 'call';
    }
    async start() {}
  },
}));

/** Requests a WebSocket and returns "open", the status of the refusal, or "dropped". */
async function ask(
  server: PeopleServer,
  path: string,
  headers: Record<string, string> = {},
): Promise<string> {
  const socket = new WebSocket(server.url.replace('http', 'ws') + path, { headers });
  const result = await new Promise<string>((resolve) => {
    socket.once('open', () => resolve('open'));
    // With a listener for this event, `ws` leaves the refused request to the caller instead of
    // reporting an error, so the status can be read.
    socket.once('unexpected-response', (_request, { statusCode }) => resolve(String(statusCode)));
    socket.once('error', () => resolve('dropped'));
  });
  // Terminating a socket that never opened emits an error, and Node throws an 'error' event that
  // nobody listens to. The `once` listener above handles one at most.
  socket.on('error', () => {});
  socket.terminate();
  return result;
}

/**
 * Tests may change `computers.port` and `computers.secret` after this, also while a request is
 * under way.
 */
async function withScreen() {
  const computers = new FakeComputers();
  const vnc = await startFakeVnc(computers.log);
  onTestFinished(() => vnc.stop());
  computers.port = vnc.port;
  const server = await startWithPeople({ with: { computer: computers } });
  const { agent } = testAgent(server.engine.store);
  return { server, computers, vnc, agent, screen: `/computer/${agent.id}/websockify` };
}

it('passes each WebSocket request to its service, and refuses all others', async () => {
  const { server, agent, screen } = await withScreen();
  const { agent: hidden } = testAgent(server.engine.store, { visibility: 'private' }, server.mia.id);
  const foreign = { origin: 'http://evil.example' };
  const outside = { 'x-forwarded-for': '203.0.113.7' };
  // Each row has a path, its headers and the result of `ask`. A foreign origin drops the
  // connection even with the owner's login, while a forwarded request without a login gets 401. An
  // agent that is hidden from the caller gives 404 for a call, but a dropped connection for a
  // screen. `%E0` is an incomplete UTF-8 sequence, on which `decodeURIComponent` throws.
  const cases: [path: string, headers: Record<string, string>, result: string][] = [
    [screen, {}, 'open'],
    [screen, as(server.mia), 'open'],
    [screen, outside, '401'],
    [screen, { ...as(server.owner), ...foreign }, 'dropped'],
    [screen, { host: 'host.docker.internal' }, 'dropped'],
    [`/computer/${hidden.id}/websockify`, {}, 'dropped'],
    [`/computer/${agent.id}.${server.mia.id}/websockify`, {}, 'dropped'],
    ['/computer/%E0/websockify', {}, 'dropped'],
    ['/node', {}, 'open'],
    ['/node', outside, '401'],
    ['/node', { origin: server.url }, 'dropped'],
    ['/node?x', {}, 'dropped'],
    [`/api/agents/${agent.id}/call`, {}, 'open'],
    [`/api/agents/${agent.id}/call?mode=quick-call`, outside, '401'],
    [`/api/agents/${hidden.id}/call`, {}, '404'],
    ['/api/agents/none/call', {}, '404'],
    [`/api/agents/${agent.id}/calls`, {}, 'dropped'],
    ['/api/agents/%E0/call', {}, 'dropped'],
    [`/file${screen}`, {}, '401'],
    ['/elsewhere', {}, 'dropped'],
  ];
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (const [path, headers, result] of cases) {
    // Path and headers are compared as well, so that a failure shows which row it belongs to.
    expect([path, headers, await ask(server, path, headers)]).toEqual([path, headers, result]);
  }
  // Ten rows end as 'dropped', but only two warnings are allowed, so at least eight of these
  // refusals must not log one.
  expect(warned.mock.calls.filter(([text]) => text.startsWith('[norvd] Upgrade abgebrochen:'))).toHaveLength(
    2,
  );
});

it('a device of a hidden server gets the screen with the cookie of its signed page', async () => {
  const { server, screen } = await withScreen();
  const key = generateSecretKey();
  server.devices.add({ name: 'Handy', platform: 'ios', userId: server.mia.id, pubkey: getPublicKey(key) });
  // The signature is made for this path, `/file/computer/<id>/view`, and not for the socket's
  // path. The cookie from the answer is what carries the login over to the socket.
  const page = `/file${screen}`.replace('websockify', 'view');
  const { headers } = await raw(server, page, signer(key)(page));
  const cookie = String(headers['set-cookie']).split(';')[0] ?? '';
  expect(await ask(server, `/file${screen}`, { cookie })).toBe('open');
  // A single additional character makes the cookie invalid.
  expect(await ask(server, `/file${screen}`, { cookie: `${cookie}x` })).toBe('401');
  expect(await ask(server, `/file${screen}`, signer(key)(`/file${screen}`))).toBe('open');
});

it('refuses the screen of a container that accepts everybody', async () => {
  const { server, computers, screen } = await withScreen();
  // Screens open in the other tests with the same set-up, so the missing secret alone causes this
  // refusal.
  computers.secret = null;
  expect(await ask(server, screen)).toBe('dropped');
  computers.port = null;
  expect(await ask(server, screen)).toBe('dropped');
});

it('shows a screen as soon as its computer has started', async () => {
  const { server, computers, vnc, screen } = await withScreen();
  // The container runtime accepts connections to a port before the container listens on it.
  const early = createServer((socket) => socket.destroy());
  onTestFinished(() => void early.close());
  await once(early.listen(0, '127.0.0.1'), 'listening');
  // Returns once the first attempt has reached the listener that hangs up, while the request is
  // still open. The answer is wrapped in an object because an async function that returns a
  // promise would wait for its result.
  const askEarly = async () => {
    computers.port = (early.address() as AddressInfo).port;
    const answer = ask(server, screen);
    await once(early, 'connection');
    return { answer };
  };

  const started = await askEarly();
  // The port changes between the attempts, and each attempt must use the current one.
  computers.port = vnc.port;
  expect(await started.answer).toBe('open');
  const stopped = await askEarly();
  // Without a port there is nothing left to try, so the request must end instead of being
  // repeated. The fake VNC server has therefore seen only the request from before.
  computers.port = null;
  expect(await stopped.answer).toBe('dropped');
  expect(vnc.requests).toHaveLength(1);
});

it('shows the screen of a computer that was running before the restart once it is adopted', async () => {
  const { server, computers, vnc, screen } = await withScreen();
  computers.port = null;
  // At the time of the request there is no port yet. It appears after 100 ms, just before `ready`
  // resolves, so the server has to wait for `ready` before it gives up.
  computers.ready = new Promise((resolve) => {
    setTimeout(() => {
      computers.port = vnc.port;
      resolve();
    }, 100);
  });
  expect(await ask(server, screen)).toBe('open');
});

it('a container gets no headers with which it could log in to the daemon', async () => {
  const { server, computers, screen } = await withScreen();
  const arrived = new Promise<string>((resolve) => {
    const listener = createServer((socket) => {
      socket.once('data', (data) => {
        // In latin1 each byte becomes one character, so the header with umlauts can be compared as
        // it was sent.
        resolve(data.toString('latin1'));
        socket.destroy();
      });
    }).listen(0, '127.0.0.1', () => {
      const address = listener.address();
      computers.port = typeof address === 'object' && address ? address.port : null;
      void ask(server, `${screen}?token=SECRET`, {
        ...as(server.owner),
        cookie: 'norv_device=SECRET',
        'X-Norv-UI': 'SECRET',
        'x-norv-cli': 'SECRET',
        'x-norv-device': 'SECRET',
        'Tailscale-User-Login': 'SECRET',
        'x-title': 'Grüße',
      });
    });
    onTestFinished(() => void listener.close());
  });
  const request = await arrived;
  expect(request).not.toMatch(/SECRET|cookie|x-norv-|tailscale-user/i);
  expect(request).not.toContain(server.owner.token);
  // The owner's own authorization must be replaced, not joined, by the login for the container.
  expect(request.match(/^authorization:.*$/gim)).toEqual([
    `Authorization: Basic ${Buffer.from('norv:vnc-secret').toString('base64')}`,
  ]);
  // The query with the token is gone, and the agent's path is reduced to what the container knows.
  expect(request).toMatch(/^GET \/websockify HTTP\/1\.1\r\n/);
  expect(request).toContain(`Host: 127.0.0.1:${computers.port}\r\n`);
  expect(request).toContain('x-title: Grüße\r\n');
  expect(request).toMatch(/\r\n\r\n$/);
});

it("a container can't set headers for the browser", async () => {
  const { server, computers, screen } = await withScreen();
  // The first answer sets one cookie in a normal header and another behind a bare line feed within
  // `Connection`. Neither may arrive, but `RFB`, the first data after the headers, must. The
  // second answer is no upgrade, so nothing of it may arrive.
  const answers = [
    'HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nset-cookie: norv_device=x\r\nConnection: Upgrade\nSet-Cookie: a=b\r\n\r\nRFB',
    'HTTP/1.1 200 OK\r\nSet-Cookie: norv_device=x\r\n\r\n<script>',
  ];
  const container = createServer((socket) => {
    socket.on('error', () => {});
    // Send the answer in two parts, as a network may deliver it.
    const answer = answers.shift() ?? '';
    // Cuts the first answer within its status line, so the server must collect the headers before
    // it can check them.
    socket.once('data', () => socket.write(answer.slice(0, 20), () => socket.end(answer.slice(20))));
  });
  onTestFinished(() => void container.close());
  await once(container.listen(0, '127.0.0.1'), 'listening');
  computers.port = (container.address() as AddressInfo).port;

  const received = async () => {
    // A plain socket shows the bytes as they arrive, which a WebSocket client would hide. `text`
    // resolves when the connection ends, so the container has to close its side.
    const browser = connect(Number(new URL(server.url).port), '127.0.0.1');
    browser.write(
      `GET ${screen} HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`,
    );
    return text(browser);
  };
  expect(await received()).toBe('HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n\r\nRFB');
  expect(await received()).toBe('');
});

it('revoking a device disconnects its live view', async () => {
  const { server, vnc, screen } = await withScreen();
  const [mine, hers] = [server.owner, server.mia].map(
    (person) => new WebSocket(server.url.replace('http', 'ws') + screen, { headers: as(person) }),
  );
  // A first message proves that data flows from the screen. Before that, revoking could hit a
  // connection that is still being set up.
  await Promise.all([once(mine as WebSocket, 'message'), once(hers as WebSocket, 'message')]);
  server.devices.revoked(server.mia.device.id);
  await once(hers as WebSocket, 'close');
  expect(mine?.readyState).toBe(WebSocket.OPEN);
  // When the container stops, its viewer is disconnected.
  await Promise.all([once(mine as WebSocket, 'close'), vnc.stop()]);
  // The clean-up from `withScreen` stops the VNC server once more, and now finds it running.
  await vnc.start();
});

it('a person has one call, which is the latest one, also with another agent', async () => {
  const server = await startWithPeople();
  const { agent } = testAgent(server.engine.store);
  const { agent: other } = testAgent(server.engine.store, { name: 'Ben' });
  const call = async (who: Caller & { token: string }, query = '', { id } = agent) => {
    const url = `${server.url.replace('http', 'ws')}/api/agents/${id}/call${query}`;
    const socket = new WebSocket(url, { headers: as(who) });
    // Listens before the socket opens, because a refused quick call is accepted first and closed
    // right afterwards.
    const closed = once(socket, 'close').then(([code, reason]) => `${code} ${reason}`);
    await once(socket, 'open');
    return { socket, closed };
  };
  const taken = '4002 Anruf auf anderem Gerät übernommen';
  const quick = await call(server.owner, '?mode=quick-call');
  const quicker = await call(server.owner, '?mode=quick-call');
  expect(await quick.closed).toBe(taken);
  const first = await call(server.owner);
  expect(await quicker.closed).toBe(taken);
  const mias = await call(server.mia);
  // A quick call replaces another quick call, and a full call replaces either kind. During a full
  // call, however, a new quick call is itself closed with 4009, whichever agent it is for. The
  // call of `mia` counts separately and stays open throughout.
  expect(await (await call(server.owner, '?mode=quick-call')).closed).toBe('4009 im Anruf');
  expect(await (await call(server.owner, '?mode=quick-call', other)).closed).toBe('4009 im Anruf');
  const second = await call(server.owner, '', other);
  expect(await first.closed).toBe(taken);
  for (const { socket, closed } of [mias, second]) {
    expect(socket.readyState).toBe(WebSocket.OPEN);
    socket.close(1000);
    // The space remains because the reason is empty.
    expect(await closed).toBe('1000 ');
  }
});

it('refuses calls while an agent could control the browser', async () => {
  const server = await startWithPeople({ with: { uiSecret: 'secret' } });
  const { agent } = testAgent(server.engine.store);
  // Without a `WHERE`, this gives every agent in the store the right to see a computer.
  server.engine.store.db.prepare("UPDATE agents SET computer_use = 'see'").run();
  expect(await ask(server, `/api/agents/${agent.id}/call`)).toBe('403');
  expect(await ask(server, `/api/agents/${agent.id}/call`, { 'x-norv-ui': 'secret' })).toBe('open');
});

it.each(['a token', 'a signature'])(
  'lets a revoked machine with %s connect only while it has files from here',
  async (login) => {
    const { engine, owner, url, devices } = await startWithPeople({
      with: { computer: new FakeComputers() },
    });
    // `ask` uses only the address of the server.
    const server = { url } as PeopleServer;
    const key = generateSecretKey();
    const laptop = { name: 'MacBook', platform: 'mac', userId: owner.id, pubkey: getPublicKey(key) };
    const { device, token } = devices.add(laptop);
    // A token is sent directly, while a signed request goes through `/file`, and the signature has
    // to cover the path with this prefix.
    const sign = signer(key);
    const connect = (path: string) =>
      login === 'a token'
        ? ask(server, path, as({ token }))
        : ask(server, `/file${path}`, sign(`/file${path}`));
    expect(await connect('/node')).toBe('open');
    engine.devices.revoked(device.id);
    expect(await connect('/node')).toBe('401');
    const file = stateFile(engine.daemonOptions.dataDir, device.id, engine.projects.root);
    mkdirSync(dirname(file), { recursive: true });
    // The list of files is empty, so here the existence of the state file is enough to let the
    // revoked machine in again.
    writeFileSync(file, '{"files":{}}');
    expect(await connect('/node')).toBe('open');
    // The exception applies to `/node` and does not bring back the rest of the access.
    expect(await connect('/ws')).toBe('401');
  },
);
