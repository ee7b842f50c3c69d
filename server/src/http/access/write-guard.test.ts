/*
 * Sends requests as different clients while agents may operate a computer or have a shell in a
 * container, and checks which of them the write guard stops. `guarded` starts a server in the
 * wanted state, and `passes` reduces an answer to yes or no. Most requests go to a route that
 * doesn't exist, so one that gets through changes nothing. Who sent a request is decided by its
 * headers alone: a token or cookie, a forwarding header, the marks of a browser, or one of the two
 * secrets below.
 */
import { once } from 'node:events';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { testAgent } from '#db/store/testing.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { type PeopleServer, startWithPeople } from '../../../../test/fakes/people.ts';
import { raw } from '../testing.ts';

const UI = 'the-secret-of-the-desktop-app';
const CLI = 'the-token-of-the-command-line';

beforeEach(() => {
  // Keeps refusals out of the test output and records them, so that a test can check the logged
  // reason.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

afterEach(() => {
  // A leftover `NORV_BROWSER_WRITES` would switch the guard off for the tests that follow.
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/** Starts a server with an agent that may operate a computer, or that has a shell in a container. */
async function guarded(
  armed: { operated?: boolean; shell?: boolean },
  uiSecret: string | undefined = UI,
): Promise<PeopleServer> {
  const server = await startWithPeople({ server: { cliToken: CLI }, with: { uiSecret } });
  const { engine } = server;
  if (armed.operated) {
    const { agent } = testAgent(engine.store);
    engine.store.db.prepare("UPDATE agents SET computer_use = 'see' WHERE id = ?").run(agent.id);
  }
  // Arms the guard's other condition, which holds for this machine whether or not a computer is
  // operated.
  if (armed.shell) {
    engine.computer = new FakeComputers();
    testAgent(engine.store, { harness: 'codex' });
  }
  return server;
}

/** Whether the guard lets a request through to the router, which then answers 404. */
async function passes(server: PeopleServer, headers: Record<string, string>, path = '/api/none') {
  // The headers are spread last, so a caller can also replace the method, as the test for reading
  // does.
  const { status, body } = await raw(server, path, { method: 'POST', ...headers });
  // Both refusal texts of the guard begin like this. A 403 from anywhere else fails the test
  // instead of counting as a refusal.
  if (status === 403)
    expect(body).toEqual({ error: expect.stringMatching(/^Solange ein Agent deinen Rechner/) });
  // Any other status counts as passed, even a 401, so true doesn't mean that the sender was
  // authenticated.
  return status !== 403;
}

test("an agent's container can't pose as a person's machine", async () => {
  const server = await guarded({ shell: true });
  const connects = async (headers: Record<string, string>) => {
    const socket = new WebSocket(`${server.url.replace('http', 'ws')}/node`, { headers });
    // A refused upgrade emits `unexpected-response` with the request and the response, hence the
    // skipped first element.
    const [answer] = await Promise.race([
      once(socket, 'open').then(() => ['open']),
      once(socket, 'unexpected-response').then(([, { statusCode }]) => [statusCode]),
    ]);
    // Terminating a socket that never opened emits an error, which would be thrown without a
    // listener.
    socket.on('error', () => {}).terminate();
    return answer;
  };
  expect(await connects({})).toBe(403);
  expect(await connects({ authorization: `Bearer ${server.owner.token}` })).toBe('open');
});

test("while an agent may operate a computer, only clients that it can't control may write", async () => {
  const server = await guarded({ operated: true });
  const browser = { 'sec-fetch-site': 'same-origin' };
  expect(await passes(server, browser)).toBe(false);
  expect(await passes(server, {})).toBe(false);
  // The app's secret is compared before the guard looks for marks of a browser, so it counts even
  // with them.
  expect(await passes(server, { ...browser, 'x-norv-ui': UI })).toBe(true);
  expect(await passes(server, { 'x-norv-cli': CLI })).toBe(true);
  // The agent may have read the file with the token and use it in the browser.
  expect(await passes(server, { 'x-norv-cli': CLI, ...browser })).toBe(false);
  // An `origin` header alone marks a browser, even if it names this server.
  expect(await passes(server, { 'x-norv-cli': CLI, origin: server.url })).toBe(false);
  expect(console.warn).toHaveBeenLastCalledWith(
    '[norvd] 403 Schreibsperre — lokal ohne Geheimnis der Norvd-App POST /api/none',
  );

  // Without a token a forwarded request has no access at all. The guard leaves it alone, and
  // authentication answers 401.
  expect(await raw(server, '/api/none', { method: 'POST', 'x-forwarded-for': '1.2.3.4' })).toMatchObject({
    status: 401,
  });
});

test('only the browsers of the person whose computer is operated are guarded, and can end it', async () => {
  const server = await guarded({});
  const { engine, mia } = server;
  const { agent } = testAgent(engine.store);
  const paired = (platform: string, userId: string = mia.id) => {
    const { token } = server.devices.add({ name: platform, platform, userId });
    return { authorization: `Bearer ${token}`, 'x-forwarded-for': '1.2.3.4' };
  };
  const browser = paired('web');
  // Arms the guard for one person only. The next four requests differ in platform, person or
  // origin, and only her web browser is refused.
  engine.store.setComputerUse(agent.id, mia.id, { level: 'see' });

  expect(await passes(server, browser)).toBe(false);
  expect(await passes(server, paired('ios'))).toBe(true);
  expect(await passes(server, paired('web', OWNER_ID))).toBe(true);
  expect(await passes(server, {})).toBe(true);
  // The guard skips this path, and its route asks `writeGuard` itself before agents go on. So
  // `stop` reaches the handler and gets 409, while `resume` gets 403.
  const control = async (action: string) => {
    const request = { method: 'POST', 'content-type': 'application/json', body: JSON.stringify({ action }) };
    return (await raw(server, '/api/computer-use/control', { ...browser, ...request })).status;
  };
  // No helper is connected that could be stopped.
  expect([await control('stop'), await control('resume')]).toEqual([409, 403]);
  const ended = await raw(server, `/api/agents/${agent.id}/computer-use`, { method: 'DELETE', ...browser });
  expect(ended).toMatchObject({ status: 200, body: { computerUse: 'off' } });
  // The state is read anew for each request, so the browser may write at once.
  expect(await passes(server, browser)).toBe(true);
});

test('reading is allowed, except for secret addresses', async () => {
  const server = await guarded({ operated: true });
  const read = (path: string) => passes(server, { method: 'GET' }, path);
  expect(await read('/api/routines/rtn_1/runs')).toBe(true);
  expect(await read('/api/routines/rtn_1/webhook')).toBe(false);
  // The trailing slash must not get around the pattern for secret addresses.
  expect(await read('/api/artifacts/art_1/hook/')).toBe(false);
  expect(await read('/api/artifacts/art_1/links')).toBe(false);
  // The guard refuses the request before the invitation is checked.
  expect(await passes(server, {}, '/api/devices/pair')).toBe(false);
});

test('while an agent has a shell in a container, a paired browser may write, but this machine may not', async () => {
  const server = await guarded({ shell: true });
  const { token } = server.devices.add({ name: 'Browser', platform: 'web', userId: server.mia.id });
  // A shell alone doesn't block paired devices; only operating that person's computer would.
  expect(await passes(server, { cookie: `norv_device=${token}`, 'x-real-ip': '1.2.3.4' })).toBe(true);
  expect(await passes(server, {})).toBe(false);
  vi.stubEnv('NORV_BROWSER_WRITES', 'on');
  expect(await passes(server, {})).toBe(true);
});

// Both conditions are armed, so a request can't pass merely because no agent is a risk.
test('this machine may write if the desktop app has no secret', async () => {
  const server = await guarded({ operated: true, shell: true }, '');
  expect(await passes(server, {})).toBe(true);
});
