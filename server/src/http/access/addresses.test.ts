/*
 * Checks which addresses the server believes it has, given request headers, environment settings,
 * a faked list of network interfaces and a faked Tailscale. Requests are built in memory, so no
 * server runs. Settings are read from the environment at each call, so the stubs inside a test add
 * up and the order of its steps matters.
 */
import { IncomingMessage } from 'node:http';
import { Socket } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { Addresses, privateBase, requestBase } from './addresses.ts';

vi.mock('node:os', async (original) => ({
  ...(await original<object>()),
  networkInterfaces: () => ({
    lo: [{ family: 'IPv4', internal: true, address: '127.0.0.1' }],
    eth0: [
      { family: 'IPv4', internal: false, address: '192.168.1.20' },
      { family: 'IPv6', internal: false, address: 'fe80::1' },
    ],
    mesh0: [{ family: 'IPv4', internal: false, address: '100.101.102.103' }],
  }),
}));

afterEach(() => {
  vi.unstubAllEnvs();
});

/**
 * An unconnected socket has no local port, so one is defined. Header names must be lower case,
 * because the code looks them up that way.
 */
function request(headers: Record<string, string>): IncomingMessage {
  const socket = Object.defineProperty(new Socket(), 'localPort', { value: 4317 });
  return Object.assign(new IncomingMessage(socket), { headers });
}

/**
 * `x-forwarded-for` is what makes a request count as forwarded. The host `inner` appears in a
 * result only if no forwarded host replaces it.
 */
const proxied = (headers: Record<string, string>) => ({
  host: 'inner',
  'x-forwarded-for': '1.2.3.4',
  ...headers,
});

test('a request shows the address under which the server was reached', () => {
  const told = { 'x-forwarded-proto': 'http, https', 'x-forwarded-host': 'a.example, b.example' };
  const cases: [Record<string, string>, string][] = [
    [{ host: '192.168.1.20:4317' }, 'http://192.168.1.20:4317'],
    [{ host: '[fd00::1]:4317' }, 'http://[fd00::1]:4317'],
    [proxied(told), 'https://b.example'],
    [{ host: 'direct', ...told }, 'http://direct'],
    [{ host: 'mac.tail.ts.net', 'tailscale-user-login': 'olga' }, 'https://mac.tail.ts.net'],
    [proxied({ 'x-forwarded-proto': 'javascript' }), 'http://inner'],
    [{ host: 'a/b' }, 'http://127.0.0.1:4317'],
    [{ host: 'a'.repeat(300) }, 'http://127.0.0.1:4317'],
    [proxied({ 'x-forwarded-host': 'evil.example/"><script>' }), 'http://127.0.0.1:4317'],
  ];
  for (const [headers, base] of cases) {
    expect([headers, requestBase(request(headers)).base]).toEqual([headers, base]);
  }
});

test('only public addresses count as reachable from outside', () => {
  const near = ['http://localhost:1', 'http://172.31.0.1', 'http://[::1]:1', 'http://100.101.102.103:4317'];
  const far = ['https://mac.tail.ts.net', 'http://172.32.0.1', 'https://norv.example'];
  expect([...near, 'http://mac.tail.ts.net', 'http://mac.local'].every(privateBase)).toBe(true);
  expect(far.some(privateBase)).toBe(false);
});

test('webhooks use the configured address rather than that of the request', () => {
  const addresses = new Addresses(null);
  const base = (host = '10.0.0.1') => addresses.webhookAddress(request({ host }), 'art_1');
  const inNetwork = { local: true, problem: expect.stringContaining('Geräte in deinem Netz bzw. Tailnet') };
  expect(base()).toMatchObject({ base: 'http://10.0.0.1', ...inNetwork });
  const onMachine = { local: true, problem: expect.stringContaining('nur an diesem Rechner') };
  expect(base('127.0.0.1:4317')).toMatchObject(onMachine);
  // The OAuth address is only the second choice: once the webhook address is set below, it wins,
  // without its spaces and trailing slash.
  vi.stubEnv('NORV_OAUTH_BASE_URL', 'https://oauth.example');
  expect(base()).toMatchObject({ base: 'https://oauth.example', local: false });
  vi.stubEnv('NORV_WEBHOOK_BASE_URL', ' https://hooks.example/ ');
  expect(base()).toMatchObject({ base: 'https://hooks.example' });
});

test('people read that a hidden server lets no calls of a webhook through, until it is opened', () => {
  const problem = () =>
    new Addresses(null).webhookAddress(request({ host: 'norv.example' }), 'art_1').problem;
  vi.stubEnv('NORV_WEBHOOK_BASE_URL', 'https://norv.example');
  vi.stubEnv('NORV_DOMAIN', 'norv.example');
  expect(problem()).toBeNull();
  // Server mode alone hides the webhook, since the base has the server's own domain.
  vi.stubEnv('NORV_MODE', 'server');
  expect(problem()).toContain('sudo norvd visibility --open hook:art_1');
  vi.stubEnv('NORV_OPEN_PATHS', 'oauth,hook:art_1');
  expect(problem()).toBeNull();
  // The hook is still in the open paths, but invisibility is tested first and overrides them.
  vi.stubEnv('NORV_VISIBILITY', 'invisible');
  expect(problem()).toContain('unsichtbar');
  // A tunnel leads to the daemon past the server's own proxy.
  vi.stubEnv('NORV_WEBHOOK_BASE_URL', 'https://tunnel.example');
  expect(problem()).toBeNull();
});

test('phones are not offered a name in the Tailscale network at which nothing answers', async () => {
  const addresses = new Addresses({
    tailscaleSelf: async () => ({ dns: 'mac.tail.ts.net', ip: '100.101.102.103' }),
    norvdViaServe: async () => null,
  });
  expect(await addresses.directSuggestions(request({ host: 'localhost:4317' }))).toEqual([]);
});

test('phones are offered each address once, with the most likely first', async () => {
  const self = vi.fn(async () => ({ dns: 'mac.tail.ts.net', ip: '100.101.102.103' }));
  let now = 0;
  const addresses = new Addresses(
    { tailscaleSelf: self, norvdViaServe: async () => 'https://mac.tail.ts.net' },
    () => now,
  );
  const viaMesh = request({ host: 'mac.tail.ts.net', 'tailscale-user-login': 'olga' });
  // The request and Tailscale both yield this address, but it is listed once.
  expect(await addresses.directSuggestions(viaMesh)).toEqual(['https://mac.tail.ts.net']);
  vi.stubEnv('NORV_HOST', '0.0.0.0');
  vi.stubEnv('NORV_DIRECT_BASE_URL', 'https://norv.example/');
  expect(await addresses.directSuggestions(request({ host: 'localhost:4317' }))).toEqual([
    'https://norv.example',
    'https://mac.tail.ts.net',
    'http://100.101.102.103:4317',
    'http://192.168.1.20:4317',
  ]);
  expect(self).toHaveBeenCalledOnce();
  // An entry expires at exactly 60,000 ms, so this query asks Tailscale again, while the two above
  // shared one answer.
  now = 60_000;
  await addresses.tailscaleInfo();
  expect(self).toHaveBeenCalledTimes(2);
});
