/*
 * Runs the OAuth sign-in of connections from start to removal against a provider that lives in
 * memory. A test builds its own scene, signs in through the real start and callback functions, and
 * then checks the connection's health, the vault, the remembered grants and the watcher calls. The
 * provider looks up its answers at the time of a request, so a test can change them between two
 * steps to produce a failure or another account. The stubs are global, which is why they are
 * undone after each test.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { BlockedTarget, type GuardedFetch } from '#base/net-guard/index.ts';
import { grantKeyFor } from '#db/grant-keys.ts';
import { statement } from '#db/statements.ts';
import { testAgent } from '#db/store/testing.ts';
import { Apps, type NewConnection } from '../index.ts';
import { changeTool } from '../tools/change.ts';
import { syncCatalog } from '../tools/listing.ts';
import { detectSignIn } from './detect.ts';
import { listConnectionTools } from './records.ts';
import { oauthCallback, oauthDeviceCheck, oauthStart, signOutOauth } from './sign-in.ts';
import { connectionScene, MIA, refusal } from './testing.ts';
import { provisionSignIns } from './upkeep.ts';

const BASE = 'http://127.0.0.1:4317';
/**
 * A server outside the catalog with a public client, so signing in leaves no client secret in the
 * vault. The path `/mcp` must match the key in the scene's answers.
 */
const OWN: NewConnection = {
  url: 'https://notiz.example/mcp',
  auth: 'oauth',
  oauthClient: { clientId: 'a', clientSecret: null },
};
/**
 * A catalog app with the person's own client. Without `oauthClient`, the same app falls back to
 * the built-in client, which gets another redirect address.
 */
const GMAIL: NewConnection = { appId: 'gmail', oauthClient: OWN.oauthClient };

afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** An apps service whose requests all go to a provider in memory, with answers by path that a test may change. */
function signInScene() {
  const scene = connectionScene();
  const { apps } = scene;
  const issuer = 'https://login.example';
  // A number is a bare status without a body, and an object is a JSON body with status 200. A path
  // that is not listed answers 404.
  const answers: Record<string, object | number> = {
    '/mcp': 401,
    '/.well-known/oauth-protected-resource': { authorization_servers: [issuer] },
    '/.well-known/oauth-authorization-server': {
      authorization_endpoint: `${issuer}/authorize`,
      token_endpoint: `${issuer}/token`,
      revocation_endpoint: `${issuer}/revoke`,
    },
    '/token': { access_token: 'zugang', refresh_token: 'erneuerung', expires_in: 3600 },
    '/revoke': 200,
  };
  // Holds only the paths, without the host, and also those of refused requests, because a path is
  // recorded before its answer is chosen.
  const requested: string[] = [];
  const provider: GuardedFetch = async (url) => {
    const { pathname } = new URL(url);
    requested.push(pathname);
    const answer = answers[pathname] ?? 404;
    return typeof answer === 'number' ? new Response(null, { status: answer }) : Response.json(answer);
  };
  // Both ways out are replaced: the global `fetch`, and `memberFetch`, which serves requests made
  // for a member.
  vi.stubGlobal('fetch', provider);
  apps.memberFetch = provider;
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const watcher = { signInRequired: vi.fn(), signedIn: vi.fn(), grantsEnded: vi.fn(), removed: vi.fn() };
  apps.watcher = watcher;

  // Creates a new connection on every call, so two calls give two connections. The state comes
  // from the authorization address, because the callback finds its connection by it; a start
  // without a `url` leaves it null.
  const signIn = async (values: NewConnection, by = OWNER_ID) => {
    const started = await oauthStart(apps, apps.create(values, by).id, BASE);
    const state = 'url' in started ? new URL(started.url).searchParams.get('state') : null;
    return oauthCallback(apps, { code: 'code', state });
  };
  return { ...scene, answers, requested, watcher, signIn };
}

test('signing in binds the refresh token, and signing out revokes and deletes it', async () => {
  const { apps, vault, requested, watcher, signIn } = signInScene();
  const connection = await signIn(OWN, MIA);
  expect(connection).toMatchObject({
    ...{ health: 'unchecked', healthMessage: 'Angemeldet — wird getestet' },
    oauth: { signedIn: true, refresh: true, clientId: 'a' },
  });
  expect(watcher.signedIn).toHaveBeenCalledWith(connection.id);
  // The array must match in length too: with a public client, the refresh token is the only
  // secret.
  expect(vault.list(MIA)).toMatchObject([{ usages: [{ targetId: connection.id, path: 'oauth.refresh' }] }]);

  expect(await signOutOauth(apps, connection.id)).toMatchObject({
    ...{ health: 'sign_in_required', healthMessage: 'Abgemeldet' },
    oauth: { signedIn: false, since: null },
  });
  expect([requested.at(-1), vault.list(MIA)]).toEqual(['/revoke', []]);
});

test('a failed start is stored as the health, and a connection with a token cannot sign in', async () => {
  const { apps } = signInScene();
  const { id } = apps.create(OWN);
  // The base address is refused inside the `try` of `oauthStart`, so the error also becomes the
  // connection's health.
  await expect(oauthStart(apps, id, 'ftp://a')).rejects.toMatchObject({ status: 400 });
  expect(apps.connection(id)).toMatchObject({
    health: 'sign_in_required',
    healthMessage: 'base: nur http(s)',
  });

  const token = apps.create({ appId: 'exa' }).id;
  for (const attempt of [
    oauthStart(apps, token, BASE),
    oauthDeviceCheck(apps, token),
    signOutOauth(apps, token),
  ]) {
    await expect(attempt).rejects.toThrow('Diese Verbindung nutzt keine OAuth-Anmeldung.');
  }
  // The check for OAuth comes before the `try` in `oauthStart`, so this refusal leaves the health
  // alone.
  expect(apps.connection(token).health).toBe('unchecked');
});

test('an app that works goes on working if another sign-in fails to start', async () => {
  const { apps, answers, signIn } = signInScene();
  const { id, slug } = await signIn(OWN);
  apps.health(id, 'ok', null);
  // The session from the first sign-in still exists when the discovery fails, so `oauthStart`
  // throws but does not overwrite the health.
  answers['/.well-known/oauth-authorization-server'] = 500;
  await expect(oauthStart(apps, id, BASE)).rejects.toThrow();
  expect([apps.connection(id).health, apps.lacksSignIn(`mcp__apps__${slug}__send`)]).toEqual(['ok', null]);
});

test('the configured base address applies to an own app, but not to the built-in client', async () => {
  const { apps } = signInScene();
  vi.stubEnv('NORV_OAUTH_BASE_URL', 'https://norv.example');
  vi.stubEnv('NORV_OAUTH_DEFAULTS', '1');
  vi.stubEnv('NORV_GOOGLE_OAUTH_CLIENT_ID', 'eingebaut');
  vi.stubEnv('NORV_GOOGLE_OAUTH_SECRET', 'geheim');
  const start = (values: NewConnection) => oauthStart(apps, apps.create(values).id, BASE);
  // `oauthStart` passes the environment on only if no built-in client applies. Here the connection
  // has its own client, so the configured address wins over `BASE`.
  expect(await start(GMAIL)).toMatchObject({ redirectUri: 'https://norv.example/oauth/callback' });
  expect(await start({ appId: 'gmail' })).toMatchObject({ redirectUri: `${BASE}/oauth/callback` });
});

test('an own OAuth app keeps one secret through changes, and only the owner can set it', () => {
  const { apps, vault, stored } = signInScene();
  const { id } = apps.create(OWN);
  const set = (clientId: string, clientSecret: string | null) =>
    apps.setOauthClient(id, { clientId, clientSecret }, OWNER_ID).oauth?.clientId;
  // "eins" creates the secret, null keeps it while the client id changes, and "zwei" becomes
  // version 2 of the same secret.
  expect([set('b', 'eins'), set('c', null), set('c', 'zwei')]).toEqual(['b', 'c', 'c']);
  expect(vault.list(OWNER_ID)).toMatchObject([{ version: 2, usages: [{ path: 'oauth.client_secret' }] }]);
  // The blank id is trimmed to nothing, so the app is removed and "drei" is dropped before it
  // reaches the vault. The old secret stays at version 2 without a use.
  expect(set(' ', 'drei')).toBeNull();
  expect(vault.list(OWNER_ID)).toMatchObject([{ version: 2, usages: [] }]);

  const mias = apps.create(OWN, MIA).id;
  const before = stored();
  expect(refusal(() => apps.setOauthClient(mias, { clientId: 'b', clientSecret: 'x' }, MIA))).toContain(
    '403',
  );
  // The refusal comes from reading the input, before the transaction begins, so nothing has been
  // written.
  expect(stored()).toEqual(before);
});

test('removing a person revokes their sign-ins after deleting them, and audits a refusal', async () => {
  const { apps, vault, answers, audited, signIn } = signInScene();
  answers['/token'] = { access_token: 'zugang', refresh_token: 'erneuerung', user: { name: 'mia' } };
  await signIn(OWN, MIA);
  await signIn(OWN, MIA);
  answers['/revoke'] = 500;
  // Not awaited on purpose. The deletion runs synchronously up to the first `await`, so rows and
  // secrets must be gone before the provider has answered.
  const done = apps.removeUserConnections(MIA);
  expect([apps.connections(), vault.list(MIA)]).toEqual([[], []]);
  await done;
  expect(audited('oauth.revoke_failed')).toEqual([
    { name: 'notiz.example', userId: MIA, error: 'Widerruf abgelehnt (HTTP 500)' },
    { name: 'notiz.example 2', userId: MIA, error: 'Widerruf abgelehnt (HTTP 500)' },
  ]);
});

test('the regular check asks for a new sign-in only for active connections', async () => {
  const { apps, answers, watcher, signIn } = signInScene();
  answers['/token'] = { access_token: 'zugang', expires_in: 3600 };
  const [active, draft] = [await signIn(OWN), await signIn(OWN)];
  apps.rows.update(active.id, { status: 'active' });
  // The check gets a time two hours ahead, while the token lasts 3600 seconds and has no refresh
  // token to renew it.
  await provisionSignIns(apps, Date.now() + 2 * 3_600_000);
  expect(watcher.signInRequired.mock.calls).toEqual([
    [active.id, expect.stringContaining('kein Refresh-Token')],
  ]);
  expect([active, draft].map(({ id }) => apps.connection(id).health)).toEqual([
    'sign_in_required',
    'unchecked',
  ]);
});

test('each sign-in counts as another account if the provider does not name it', async () => {
  // Only `Date` is faked. Real timers are still needed, since `vi.waitFor` polls further down.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2031-01-17T08:00:05Z') });
  onTestFinished(() => void vi.useRealTimers());
  const { apps, store, watcher, signIn, answers } = signInScene();
  const { id, slug } = await signIn(OWN);
  const { agent } = testAgent(store);
  // The account is part of the grant key and is read at the time of the call, so these grants
  // cover only the account that is signed in now.
  const allow = () => {
    for (const person of [OWNER_ID, MIA]) {
      const key = grantKeyFor(person, `mcp__apps__${slug}__send|account:${account()}`);
      store.addGrant(agent.id, key, 'send');
    }
  };
  const account = () => apps.accountOf(`mcp__apps__${slug}__send`);
  const signInAgain = async () => {
    const started = await oauthStart(apps, id, BASE);
    const state = 'url' in started ? new URL(started.url).searchParams.get('state') : null;
    await oauthCallback(apps, { code: 'code', state });
  };
  // 08:00:05 UTC is 09:00:05 in Berlin in January. The seconds keep two sign-ins within one minute
  // apart.
  expect(account()).toBe('Konto vom Fr., 17.01.31, 09:00:05');
  allow();
  vi.setSystemTime(Date.now() + 2000);
  await signInAgain();
  expect(account()).toBe('Konto vom Fr., 17.01.31, 09:00:07');
  expect([watcher.grantsEnded.mock.lastCall?.[1], store.grants(agent.id)]).toEqual([
    new Set([OWNER_ID, MIA]),
    [],
  ]);

  // With an id in the token, the same account is recognised again.
  const claims = Buffer.from(JSON.stringify({ sub: 'u1' })).toString('base64url');
  // Shaped like a JWT: the middle part carries the claims, and `sub` identifies the account.
  answers['/token'] = { access_token: `x.${claims}.y` };
  await signInAgain();
  const known = account();
  allow();
  syncCatalog(apps, id, [{ name: 'send' }]);
  const rule = () => listConnectionTools(apps, id)[0]?.rule;
  changeTool(apps, listConnectionTools(apps, id)[0]?.id ?? '', { rule: 'allow' });
  watcher.grantsEnded.mockClear();
  // The clock moves on, so an account named after the time would now get a different name.
  vi.setSystemTime(Date.now() + 2000);
  await signInAgain();
  expect([known, account()]).toEqual([known, known]);
  expect(store.grants(agent.id)).toHaveLength(2);
  expect([rule(), watcher.grantsEnded.mock.calls]).toEqual(['allow', []]);

  // The rule was meant for the first account. The connection's person reads that the tool asks again.
  const other = Buffer.from(JSON.stringify({ sub: 'u2' })).toString('base64url');
  answers['/token'] = { access_token: `x.${other}.y` };
  await signInAgain();
  expect(rule()).toBe('default');
  // The message follows the account lookup, which the callback does not await. It goes to the
  // connection's person alone, here the owner, as the connection is shared.
  await vi.waitFor(() => expect(watcher.grantsEnded.mock.calls).toMatchObject([[{ id }, [OWNER_ID]]]));

  // No name says whether this is the first account again.
  answers['/token'] = { access_token: 'x' };
  await signInAgain();
  // The grants for the first account were still stored after the second one signed in. Only an
  // account named after its time removes them, so both people are reported now.
  expect([rule(), watcher.grantsEnded.mock.lastCall?.[1]]).toEqual(['default', new Set([OWNER_ID, MIA])]);
});

test('the regular check looks up a missing account name only once', async () => {
  const { apps, signIn } = signInScene();
  // The mock stores no name, so the account stays unknown. The sign-in makes the first call and
  // the first check the second; the second check must not add a third.
  const lookup = vi.spyOn(apps, 'resolveAccount').mockResolvedValue();
  apps.rows.update((await signIn(GMAIL)).id, { status: 'active' });
  expect(lookup).toHaveBeenCalledTimes(1);
  await provisionSignIns(apps);
  await provisionSignIns(apps);
  expect(lookup).toHaveBeenCalledTimes(2);
});

test('a start changes old sessions to the fixed endpoints and updates built-in tools, without a request', async () => {
  const { apps, store, vault, requested, signIn } = signInScene();
  vi.spyOn(apps, 'resolveAccount').mockResolvedValue();
  const [gmail, own] = [await signIn(GMAIL), await signIn(OWN)];
  apps.rows.update(gmail.id, { status: 'active' });
  store.db.exec("UPDATE oauth_sessions SET token_endpoint = 'alt', resource = 'alt'");
  // Emptied in place, because the provider goes on writing to this same array.
  requested.length = 0;

  await new Apps(store, apps.workspaceId, vault).close();
  const session = statement(
    store.db,
    'SELECT token_endpoint, resource FROM oauth_sessions WHERE connection_id = ?',
  );
  // Only the catalog app has fixed endpoints to return to. The own server keeps what its session
  // has stored.
  expect([session.get(gmail.id), session.get(own.id)]).toEqual([
    { token_endpoint: 'https://oauth2.googleapis.com/token', resource: null },
    { token_endpoint: 'alt', resource: 'alt' },
  ]);
  expect(listConnectionTools(apps, gmail.id).map(({ name }) => name)).toEqual([
    ...['gmail_create_draft', 'gmail_send'],
    ...['gmail_read', 'gmail_search'],
  ]);
  expect(requested).toEqual([]);
});

test.each([
  [200, { oauth: false, open: true, provider: null }],
  [500, { oauth: false, open: false, provider: null }],
  [401, { oauth: true, open: false, provider: 'login.example' }],
])('a server that answers the probe with %i is detected as %j', async (status, detection) => {
  const { apps, answers, requested } = signInScene();
  answers['/mcp'] = status;
  expect(await detectSignIn(apps, 'https://notiz.example/mcp')).toEqual(detection);
  // Only a 401 leads on to the metadata requests; with any other status here, the probe is the
  // last request.
  expect(requested.length > 1).toBe(detection.oauth);
});

test('a member cannot probe the local network', async () => {
  const { apps, requested } = signInScene();
  // This replaces the recording provider for members, so an empty `requested` at the end also
  // shows that no request fell back to the global `fetch`.
  apps.memberFetch = () => Promise.reject(new BlockedTarget('privates Ziel'));
  await expect(detectSignIn(apps, 'https://10.0.0.1/mcp', undefined, MIA)).rejects.toMatchObject({
    status: 403,
  });
  await expect(detectSignIn(apps, 'https://innen.example', undefined, MIA)).rejects.toThrow(
    'Besitzer (privates Ziel).',
  );
  await expect(detectSignIn(apps, 'http://notiz.example')).rejects.toThrow('Nur https-URLs');
  expect(requested).toEqual([]);
});
