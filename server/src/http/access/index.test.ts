/*
 * Checks whom the server takes for the sender of a request: the owner at this machine, a paired
 * device or a device behind the relay bridge. Most tests send real requests to a started server
 * whose routes are replaced by a single one that reports the decision. The last test calls the
 * permission checks directly.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, expect, test, vi } from 'vitest';
import { machineName } from '#base/machine-name.ts';
import { type PeopleServer, startWithPeople } from '../../../../test/fakes/people.ts';
import { raw } from '../testing.ts';
import { ownDevice, roundOwnerOnly } from './index.ts';

const CLI = 'the-token-of-the-command-line';

// Answers with the route and person for a device, such as `direct` and an id, and with the kind of
// access and person otherwise.
vi.mock(import('../routes/index.ts'), () => ({
  registerRoutes: (route, { accessOf }) =>
    route('GET', '/api/who', ({ req, user }) => {
      const access = accessOf(req);
      return access?.kind === 'device' ? `${access.route} ${user}` : `${access?.kind} ${user}`;
    }),
}));

afterEach(() => {
  vi.unstubAllEnvs();
});

/** Returns the sender and route that the server has identified, or "nobody". */
async function who(server: PeopleServer, headers: Record<string, string>, query = ''): Promise<unknown> {
  const { status, body } = await raw(server, `/api/who${query}`, headers);
  return status === 401 ? 'nobody' : body;
}

test('the owner at this machine is recognised by loopback, a local host name and no proxy', async () => {
  const server = await startWithPeople({ server: { cliToken: CLI } });
  const owner = `local ${OWNER_ID}`;
  const outside = { 'x-forwarded-for': '1.2.3.4' };
  // The requests arrive over loopback, so the host and the proxy headers make the difference. The
  // right command line token makes up for a foreign host, but not for a proxy. A wrong token isn't
  // refused: the request is then judged like one without it, and passes as local.
  const asked: [Record<string, string>, string][] = [
    [{}, owner],
    [{ host: 'localhost:4317' }, owner],
    [{ host: '[::1]:4317' }, owner],
    [{ host: 'mac.home' }, 'nobody'],
    [{ host: 'rebound.example' }, 'nobody'],
    [outside, 'nobody'],
    [{ 'x-real-ip': '1.2.3.4' }, 'nobody'],
    [{ 'x-norv-cli': CLI, host: 'mac.home' }, owner],
    [{ 'x-norv-cli': CLI, ...outside }, 'nobody'],
    [{ 'x-norv-cli': 'wrong' }, owner],
  ];
  for (const [headers, expected] of asked) {
    expect([headers, await who(server, headers)]).toEqual([headers, expected]);
  }
  expect(await raw(server, '/api/who', outside)).toMatchObject({
    status: 401,
    body: {
      error: `Nicht gekoppelt. Am ${machineName()}: Einstellungen › Geräte › Verbinden.`,
      pair: true,
    },
  });

  // The names are split at commas, trimmed and compared without regard to case.
  vi.stubEnv('NORV_LOCAL_HOSTS', 'other, Mac.Home');
  expect(await who(server, { host: 'mac.home' })).toBe(owner);
  // Even with authentication off, a foreign host name over loopback is refused, because a web page
  // could have pointed it here.
  vi.stubEnv('NORV_AUTH', 'off');
  expect(await who(server, { host: 'rebound.example' })).toBe('nobody');
  // In server mode being on the machine is no longer enough, although authentication is still set
  // to off; the command line token is needed.
  vi.stubEnv('NORV_MODE', 'server');
  expect(await who(server, {})).toBe('nobody');
  expect(await who(server, { 'x-norv-cli': CLI })).toBe(owner);
});

test('a device acts for its person, with its token in a header, cookie or query', async () => {
  const server = await startWithPeople();
  const { mia, tom, devices } = server;
  // Without this header the requests would pass as the owner at this machine before any token is
  // looked at.
  const outside = { 'x-forwarded-for': '1.2.3.4' };
  const [isMia, isTom] = [`direct ${mia.id}`, `direct ${tom.id}`];
  const asked: [Record<string, string>, string, string][] = [
    [{ authorization: `Bearer ${mia.token}` }, '', isMia],
    [{ cookie: `a=b; norv_device=${mia.token}` }, '', isMia],
    [{ cookie: `norv_geraet=${tom.token}; norv_device=${mia.token}` }, '', isMia],
    [{ cookie: `norv_geraet=${tom.token}` }, '', isTom],
    [{}, `?token=${mia.token}`, isMia],
    // A Bearer header is the only source if there is one, and an unreadable cookie is ignored.
    [{ authorization: 'Bearer ', cookie: `norv_device=${mia.token}` }, '', 'nobody'],
    [{ cookie: `norv_device=%E0; norv_device=${mia.token}` }, '', 'nobody'],
    [{ authorization: 'Bearer norv_wrong' }, '', 'nobody'],
  ];
  for (const [headers, query, expected] of asked) {
    const found = await who(server, { ...headers, ...outside }, query);
    expect([headers, query, found]).toEqual([headers, query, expected]);
  }
  // The same token worked above. Access is decided anew for each request, so the revocation
  // applies from the next one.
  devices.revoked(mia.device.id);
  expect((await mia.api('GET', '/api/who')).status).toBe(401);
});

test('the relay bridge acts for the devices that it knows, and only its secret proves its identity', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const server = await startWithPeople();
  const secret = server.engine.internal;
  const relayed = { 'x-norv-internal': secret, 'x-norv-device': server.mia.device.id };
  // This request also comes over loopback, but the internal header is examined first, so it counts
  // as the device and not as the owner.
  expect(await who(server, relayed)).toBe(`nostr ${server.mia.id}`);

  server.devices.revoked(server.tom.device.id);
  // The first four fail at one check each, in the order proxy, secret, revoked, unknown. The fifth
  // repeats the fourth to show that five refusals give four log lines. None falls back to local
  // access.
  const refused = [
    { ...relayed, 'x-forwarded-for': '1.2.3.4' },
    { ...relayed, 'x-norv-internal': 'x' },
    { ...relayed, 'x-norv-device': server.tom.device.id },
    { 'x-norv-internal': secret },
    { 'x-norv-internal': secret },
  ];
  for (const headers of refused) expect(await who(server, headers)).toBe('nobody');
  // Each reason is logged at most once a minute.
  expect(warn.mock.calls.map(([line]) => line)).toEqual(
    ['weitergeleitet', 'geheimnis falsch', 'gerät widerrufen', 'gerät unbekannt'].map(
      (reason) => `[norvd] Nostr-Brücke: interner Aufruf abgewiesen (${reason})`,
    ),
  );
  // The hook after each test resets only the environment, so the spy must be removed here.
  warn.mockRestore();
});

test('people manage their own devices and rounds, and the owner manages every device', async () => {
  const { engine, owner, mia, tom } = await startWithPeople();
  expect(ownDevice(engine, mia.device.id, owner.id)).toEqual(mia.device);
  expect(ownDevice(engine, mia.device.id, mia.id)).toEqual(mia.device);
  // Somebody else's device gives the same error as one that doesn't exist.
  expect(() => ownDevice(engine, owner.device.id, mia.id)).toThrow('Gerät nicht gefunden');

  const { testAgent, testRound } = await import('#db/store/testing.ts');
  const round = testRound(engine.store, mia.id, [tom.id]);
  const { chat } = testAgent(engine.store);
  roundOwnerOnly(engine, round, mia.id);
  // Passes for Tom because an agent's chat is not a round. Below he is refused, since being in
  // Mia's round doesn't make him its creator.
  roundOwnerOnly(engine, chat.id, tom.id);
  expect(() => roundOwnerOnly(engine, round, tom.id)).toThrow('Das darf nur, wer die Runde angelegt hat.');
});
