/** Signing in through the routes of a running daemon, at `oidc-provider` and at the MCP SDK's authorization router. */
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { DemoInMemoryAuthProvider } from '@modelcontextprotocol/sdk/examples/server/demoInMemoryOAuthProvider.js';
import { requireBearerAuth } from '@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js';
import { mcpAuthRouter } from '@modelcontextprotocol/sdk/server/auth/router.js';
import { createMcpExpressApp } from '@modelcontextprotocol/sdk/server/express.js';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import type { Connection, OAuthDeviceStart } from '@norv/shared/records/apps';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test as plainTest } from 'vitest';
import { launch } from '../browser/support/launch.ts';
import { startDaemon, type TestDaemon } from '../daemon/start.ts';
import {
  agreeInBrowser,
  type OAuthServer,
  startOAuthServer,
  startOAuthToolServer,
} from '../fakes/services/oauth-server.ts';
import { hasPrograms } from '../programs.ts';

/**
 * Where Chromium is missing, the tests of this group are skipped, not failed.
 */
const test = plainTest.runIf(hasPrograms('chromium'));

/**
 * Shared by the tests, which therefore compare counters with a value taken before and not with
 * fixed numbers. The last test replaces the daemon and ends it, so it has to stay last.
 */
let oauth: OAuthServer;
let daemon: TestDaemon;
let browser: Browser;
/** The bodies of all answers of the routes. */
const answers: unknown[] = [];

beforeAll(async () => {
  // Started before the daemon, whose environment needs the values in `githubEnv`.
  oauth = await startOAuthServer();
  const google = { NORV_GOOGLE_OAUTH_CLIENT_ID: 'google-client', NORV_GOOGLE_OAUTH_SECRET: 'google-secret' };
  [daemon, browser] = await Promise.all([startDaemon({ env: { ...oauth.githubEnv, ...google } }), launch()]);
});
afterAll(() => Promise.all([browser.close(), oauth.close()]));

test('the device flow is pending until the code is typed at the provider', async () => {
  const path = await connect({ appId: 'github' });
  const { device } = (
    await api<{ device: OAuthDeviceStart }>('POST', `${path}/oauth/start`, { base: daemon.url })
  ).body;
  // Each call asks once whether the user has agreed, so the test decides when the next question is
  // put.
  const check = async () => (await api('POST', `${path}/oauth/device`)).body;
  expect(await check()).toMatchObject({ status: 'pending', interval: 5 });
  // `slow_down` is no failure in the device flow: the sign-in stays pending and the interval grows
  // by five seconds, here from 5 to 10.
  oauth.failNext('/token', 400, { error: 'slow_down' });
  expect(await check()).toMatchObject({ status: 'pending', interval: 10 });

  await oauth.confirmDevice(device, 'octo');
  expect(await check()).toMatchObject({
    status: 'ok',
    connection: { oauth: { signedIn: true, account: 'octo' } },
  });
  expectNoLeak(oauth.secrets());
});

test('the built-in Google client needs a loopback redirect or the desktop app', async () => {
  const start = `${await connect({ appId: 'gmail' })}/oauth/start`;
  // A public address as base is refused for this client. With `desktop` the same base is accepted,
  // but the redirect goes to the loopback address and the base does not appear in it.
  expect((await api('POST', start, { base: 'https://norv.example' })).status).toBe(409);
  const { body } = await api<{ url: string }>('POST', start, { base: 'https://norv.example', desktop: true });
  expect(new URL(body.url).searchParams.get('redirect_uri')).toBe('http://127.0.0.1:4317/oauth/callback');
  expectNoLeak(['google-secret']);
});

// The first case names a resource other than the tool server. The second adds only a query to the
// real issuer, so the test fails if the issuer is compared by origin or path alone. The text
// serves as the connection's name and as the expected part of the error.
test.each([
  ['eine fremde Ressource', () => ({ resource: 'https://mail.example/mcp' })],
  ['fremden Aussteller', () => ({ authorization_servers: [`${oauth.issuer}?tenant=2`] })],
])('metadata that name %s end the start before any registration', async (text, metadata) => {
  const tools = await startOAuthToolServer(oauth, { metadata: metadata() });
  onTestFinished(() => tools.close());
  // Taken before the start, because other tests register clients at the same server. An unchanged
  // count proves that the metadata are checked before the daemon registers itself.
  const registrations = oauth.count('/reg');
  const path = await connect({ name: text, url: tools.url, auth: 'oauth' });
  const { status, body } = await api('POST', `${path}/oauth/start`, { base: daemon.url });
  expect([status, JSON.stringify(body)]).toEqual([502, expect.stringContaining(`Metadaten nennen ${text}`)]);
  expect(oauth.count('/reg')).toBe(registrations);
});

test('an app is signed in at the SDK’s router in a browser', async () => {
  const { url, provider } = await startSdkServer();
  const path = await connect({ name: 'Demo', url, auth: 'oauth' });
  const page = await openSignIn(path);
  // There is no step for agreeing here, unlike in the test with `oidc-provider`: opening the
  // address leads on to the result page.
  await page.getByRole('heading', { name: 'Demo ist verbunden' }).waitFor();
  expect(await check(path)).toMatchObject({ health: 'ok', toolCount: 1, oauth: { refresh: false } });
  // `tokens` is private in the SDK's type, so it is read by reflection. Its keys are the access
  // tokens that were issued.
  expectNoLeak([...Reflect.get(provider, 'tokens').keys()]);
});

test('an app is signed in at oidc-provider in a browser, and renews after the daemon is killed', async () => {
  const tools = await startOAuthToolServer(oauth);
  onTestFinished(() => tools.close());
  // A token with less than a minute left counts as expired, so each request renews it.
  oauth.accessTokenSeconds = 59;
  const path = await connect({ name: 'Wiki', url: tools.url, auth: 'oauth' });
  const page = await openSignIn(path);
  await agreeInBrowser(page);
  await page.getByRole('heading', { name: 'Wiki ist verbunden' }).waitFor();
  expect(await check(path)).toMatchObject({
    health: 'ok',
    toolCount: 1,
    oauth: { account: 'anna@firma.example' },
  });
  // The answers of these two routes are fetched only so that `api` records them for the search
  // below.
  await api('GET', '/api/apps');
  await api('GET', '/api/vault');
  expectNoLeak(oauth.secrets());

  // SIGKILL leaves the daemon no time to save anything, so the renewal below works only with what
  // is already on disk.
  await daemon.kill('SIGKILL');
  const renewals = oauth.count('/token', 'refresh_token');
  // The same data folder carries the connection and its session over to the new process.
  daemon = await startDaemon({ dataDir: daemon.dataDir });
  expect(await check(path)).toMatchObject({ health: 'ok' });
  // More than one request may renew with so short a lifetime, so the test asks for an increase and
  // not for an exact number.
  expect(oauth.count('/token', 'refresh_token')).toBeGreaterThan(renewals);
  await daemon.kill();
});

/**
 * Requests to the daemon's routes should go through here: an answer fetched in another way would
 * be missing from the search in `expectNoLeak`.
 */
async function api<T>(method: string, path: string, body?: unknown) {
  const answer = await daemon.api<T>(method, path, body);
  answers.push(answer.body);
  return answer;
}

/** Creates a connection and returns its path. */
async function connect(values: object): Promise<string> {
  const { status, body } = await api<Connection>('POST', '/api/apps/connections', values);
  // The body is the message of a failed expectation, so the daemon's reason is visible.
  expect(status, JSON.stringify(body)).toBe(200);
  return `/api/apps/connections/${body.id}`;
}

async function check(path: string): Promise<Connection> {
  return (await api<{ connection: Connection }>('POST', `${path}/check`)).body.connection;
}

/** Starts a sign-in and opens its address. Scripts are off, because the result page would leave after a moment. */
async function openSignIn(path: string): Promise<Page> {
  const { body } = await api<{ url: string }>('POST', `${path}/oauth/start`, { base: daemon.url });
  const page = await browser.newPage({ javaScriptEnabled: false });
  page.setDefaultTimeout(120_000);
  // The page may load from the local servers only. Requests to other hosts are aborted, which
  // keeps the test off the network.
  await page.route(
    ({ hostname }) => hostname !== '127.0.0.1',
    (route) => route.abort(),
  );
  await page.goto(body.url);
  return page;
}

/** Searches the routes' answers, the log and the files of the database, which also hold the audit. */
function expectNoLeak(secrets: string[]): void {
  // The prefix also takes in files that lie beside the database, such as a write-ahead log, where
  // recent writes may still be.
  const files = readdirSync(daemon.dataDir).filter((name) => name.startsWith('norv.db'));
  // An empty list of secrets or files would make the search pass without having looked at
  // anything.
  expect([secrets.length, files.length]).not.toContain(0);
  // latin1 turns each byte into one character, so a plain ASCII secret is found even between
  // binary data.
  const stored = files.map((name) => readFileSync(join(daemon.dataDir, name), 'latin1'));
  const everything = [JSON.stringify(answers), daemon.log(), ...stored].join('\n');
  // The filter keeps the secrets that were found, so a failure shows which of them leaked.
  expect(secrets.filter((secret) => everything.includes(secret))).toEqual([]);
}

/** Tool server and authorization server in one: RFC 8414 metadata, an issuer with a trailing slash, no refresh token. */
async function startSdkServer() {
  const app = createMcpExpressApp();
  const http = createServer(app);
  // Listening comes before the routes, because provider and router need the address with its final
  // port. Express accepts routes that are added later.
  await once(http.listen(0, '127.0.0.1'), 'listening');
  // `close` alone waits for open connections, so they are ended as well.
  onTestFinished(() => http.close().closeAllConnections());
  const url = new URL(`http://127.0.0.1:${(http.address() as AddressInfo).port}/mcp`);
  // The provider accepts a request only when it names exactly this tool server as its resource.
  const provider = new DemoInMemoryAuthProvider((resource) => resource?.href === url.href);
  app.use(mcpAuthRouter({ provider, issuerUrl: new URL(url.origin), resourceServerUrl: url }));
  // A server and a transport are made for each request. Without a session id generator the
  // transport keeps no session, so nothing has to survive between two requests.
  app.post('/mcp', requireBearerAuth({ verifier: provider }), async (request, response) => {
    const server = new McpServer({ name: 'demo', version: '1' });
    server.registerTool('list_notes', {}, () => ({ content: [] }));
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    await server.connect(transport);
    // The body is passed on because the app's JSON parser has already read the stream.
    await transport.handleRequest(request, response, request.body);
  });
  return { url: url.href, provider };
}
