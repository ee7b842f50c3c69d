/*
 * Sends real requests to a started server and checks which stage answers them, how long idle
 * connections last and what failures give away. Webhooks and routes are mocked for all tests here,
 * so `/hook/rtn_1/…` and `/api/state` end in `fail`, whose error carries secrets. Each test starts
 * a server of its own and may then change its timeout or engine.
 */
import { connect } from 'node:net';
import { setTimeout } from 'node:timers/promises';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { startWithPeople } from '../../../test/fakes/people.ts';
import { raw } from './testing.ts';

// Vitest moves these calls above the imports. They can still name `fail`, since function
// declarations are hoisted.
vi.mock(import('./public/webhooks.ts'), () => ({
  receiveWebhook: () => fail(),
  receiveArtifactWebhook: () => true,
}));

vi.mock(import('./routes/index.ts'), () => ({
  registerRoutes: (route) => route('GET', '/api/state', fail),
}));

/** Throws an error like Node's, which contains the unreadable address. */
function fail(): never {
  // Only `input` holds the address. The message and the stack don't, so logging the stack alone
  // keeps the secrets out.
  throw Object.assign(new TypeError('Invalid URL'), {
    input: 'http://x/hook/rtn_1/SECRET?token=norv_SECRET',
  });
}

afterEach(() => {
  vi.restoreAllMocks();
});

test('containers can reach only the endpoints of running agents', async () => {
  const server = await startWithPeople();
  const refused = { status: 403, body: { error: 'Nur für Norvd-Läufe' } };
  for (const host of ['host.docker.internal', 'HOST.containers.internal:4317']) {
    // `/llm/anthropic` lacks the final slash that the stage of the model proxy needs, so it is
    // refused like the rest.
    for (const path of ['/api/health', '/', '/hook/rtn_1/SECRET', '/llm/anthropic']) {
      expect(await raw(server, path, { host })).toMatchObject(refused);
    }
    expect((await raw(server, '/mcp/x', { host })).status).not.toBe(403);
    expect((await raw(server, '/llm/anthropic/v1/messages', { host, method: 'POST' })).status).not.toBe(403);
  }
});

test('no spelling of an address bypasses a stage', async () => {
  const server = await startWithPeople();
  const outside = { 'x-forwarded-for': '1.2.3.4' };
  // The URL parser takes `x` in `//x/api/state` for a host and resolves `%2e%2e` like `..`, so the
  // stages see `/api/state`. Its final slash costs `/api/health/` the exemption from the access
  // check. `//` has an empty host and can't be parsed.
  const asked: [string, number][] = [
    ['/x/../api/state', 401],
    ['//x/api/state', 401],
    ['/x/%2e%2e/api/state', 401],
    ['http://x/api/state', 401],
    ['/api/health/', 401],
    ['/computer/agt_1/view', 401],
    ['/file/api/tasks/tsk_1/file', 404],
    ['/x/../file/api/tasks/tsk_1/file', 404],
    ['//x/file/', 404],
    ['//', 400],
  ];
  for (const [path, status] of asked) {
    expect([path, (await raw(server, path, outside)).status]).toEqual([path, status]);
  }
  expect(await raw(server, '/file/api/health')).toMatchObject({ status: 404, body: '' });
});

test('an idle connection stays open for longer than the client is told to use it', async () => {
  const { server, url } = await startWithPeople();
  // Node's own limit is now 1100 ms in total, which the wait of 1300 ms below exceeds.
  server.keepAliveTimeout = 100;
  // This client ignores the announced time.
  const connection = connect(Number(new URL(url).port), '127.0.0.1');
  onTestFinished(() => void connection.destroy());
  for (const path of ['/api/health', '/mcp/x']) {
    let received = '';
    connection.on('data', (data) => (received += data));
    connection.write(`GET ${path} HTTP/1.1\r\nhost: 127.0.0.1\r\n\r\n`);
    await expect.poll(() => received.toLowerCase()).toContain('\r\nkeep-alive: timeout=5\r\n');
    // Node adds a second to its limit.
    await setTimeout(1300);
    expect(connection.readyState).toBe('open');
  }
});

test('a failure is logged with its request, but without the secrets in its address', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const server = await startWithPeople();
  expect(await raw(server, '/hook/rtn_1/SECRET')).toMatchObject({
    status: 500,
    body: { error: 'Interner Fehler' },
  });
  expect(await raw(server, `/api/state?token=norv_SECRET`)).toMatchObject({ status: 500 });
  // An error turned into JSON shows its added fields such as `input`, which `String` would hide.
  const lines = log.mock.calls.map((parts) => parts.map((part) => JSON.stringify(part)).join(' '));
  // The quote after `state` closes the logged string, which proves that the query is gone.
  expect(lines).toEqual([
    expect.stringContaining('GET /hook/rtn_1/…'),
    expect.stringMatching(/GET \/api\/state".*server\.test\.ts/),
  ]);
  expect(lines.join()).not.toContain('SECRET');
});

test('a failing endpoint of running agents answers with an error, or cuts its unfinished answer', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const server = await startWithPeople();
  server.engine.mcp.handle = async () => fail();
  server.engine.llm.handle = async (_request, response) => {
    // Once the head is sent, the status can't become 500. The connection is cut instead, which
    // makes `raw` reject.
    response.writeHead(200).write('half');
    fail();
  };
  expect(await raw(server, '/mcp/abc')).toMatchObject({ status: 500, body: '' });
  await expect(raw(server, '/llm/anthropic/v1/messages')).rejects.toThrow();
});
