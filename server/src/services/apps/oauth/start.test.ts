/** Tests the start of a sign-in: discovery, the choice of client and the authorization URL. */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { deferred } from '#base/async/deferred.ts';
import { discoverAuthorizationServer } from './discovery.ts';
import type { OAuthTarget } from './index.ts';
import { REDIRECT, refusal, type ScriptedAnswer, scriptedFetch, testBroker, UNREACHABLE } from './testing.ts';

const MCP = 'https://app.example/v1/mcp';
/**
 * The well-known segment stands between the host and the path `/v1/mcp`. The same address without
 * that path is a separate candidate, which the first discovery test routes.
 */
const RESOURCE_METADATA = 'https://app.example/.well-known/oauth-protected-resource/v1/mcp';
const ISSUER = 'https://login.example';
const SERVER_METADATA = `${ISSUER}/.well-known/oauth-authorization-server`;
const REGISTER = `${ISSUER}/register`;
/**
 * The authorization endpoint brings its own query on purpose: `state=old` must give way to the new
 * state, while `tenant=7` must survive into the final URL.
 */
const SERVER = {
  issuer: ISSUER,
  authorization_endpoint: `${ISSUER}/authorize?state=old&tenant=7`,
  token_endpoint: `${ISSUER}/token`,
  registration_endpoint: REGISTER,
};

type Routes = Record<string, ScriptedAnswer>;

/**
 * Replaces the whole route of the resource metadata, so `values` is added to the default issuer,
 * or overrides it when it names `authorization_servers` itself.
 */
const resource = (values: object): Routes => ({
  [RESOURCE_METADATA]: { authorization_servers: [ISSUER], ...values },
});
/**
 * A value of `undefined` removes the field, because JSON leaves it out. The row without a
 * registration endpoint relies on this.
 */
const server = (values: object): Routes => ({ [SERVER_METADATA]: { ...SERVER, ...values } });
/**
 * A function, so that every request gets a new `Response`.
 */
const challenge = (header: string): Routes => ({
  [MCP]: () => new Response(null, { status: 401, headers: { 'www-authenticate': header } }),
});

/**
 * Builds a provider where everything works, and lets a test break one part: later spreads win, so
 * an entry in `routes` replaces the default for the same URL. `MCP` has no default route, so
 * without `challenge` the probe gets a 404 with no header.
 */
function scene(routes: Routes = {}, values: Partial<OAuthTarget> = {}) {
  const net = scriptedFetch({ ...resource({}), ...server({}), [REGISTER]: { client_id: 'c1' }, ...routes });
  const test = testBroker(net.fetch);
  // A function because `sent` grows with each request; a list filtered here would stay empty.
  const registrations = () => net.sent.filter(({ url }) => url === REGISTER);
  return { ...net, ...test, registrations, target: test.connect({ url: MCP, ...values }) };
}

// Without this, the Google client's variables would stay set for the tests that run afterwards.
afterEach(() => void vi.unstubAllEnvs());

describe('discovery', () => {
  // Each candidate fails in another way before the last one fits: an array instead of an object,
  // an unreachable host, then a `token_endpoint` that is a number. A `revocation_endpoint` of the
  // wrong type does not disqualify the server; it is read as null.
  it('tries the candidates in order, skips unsafe ones and cancels the probe’s body', async () => {
    // The stream calls this when its body is cancelled. An event stream that nobody reads would
    // otherwise keep its connection open.
    const cancel = vi.fn();
    const { fetch, sent } = scriptedFetch({
      [MCP]: new Response(new ReadableStream({ cancel }), {
        headers: { 'www-authenticate': 'Bearer resource_metadata="http://app.example/meta", scope="a b"' },
      }),
      [RESOURCE_METADATA]: [],
      'https://app.example/.well-known/oauth-protected-resource': { authorization_servers: [`${ISSUER}/t/`] },
      [`${SERVER_METADATA}/t`]: UNREACHABLE,
      [`${ISSUER}/.well-known/openid-configuration/t`]: { ...SERVER, token_endpoint: 5 },
      [`${ISSUER}/t/.well-known/openid-configuration`]: {
        ...SERVER,
        issuer: `${ISSUER}/t`,
        revocation_endpoint: {},
      },
    });
    expect(await discoverAuthorizationServer(MCP, fetch)).toMatchObject({
      issuer: `${ISSUER}/t`,
      resource: MCP,
      scopeHint: 'a b',
      revocationEndpoint: null,
    });
    // One probe, two resource addresses and three server addresses make six. A request to the
    // `http:` address from the challenge would be a seventh, since unrouted URLs are recorded too.
    expect(sent).toHaveLength(6);
    expect(cancel).toHaveBeenCalled();
  });

  // A DNS label holds at most 63 characters, so one made of 300 can't be resolved. The list of
  // sent requests ends with the metadata that named this host.
  it('sends no request to a host name that is too long to exist', async () => {
    const { fetch, sent } = scene(
      resource({ authorization_servers: [`https://${'ü'.repeat(300)}.example`] }),
    );
    await expect(discoverAuthorizationServer(MCP, fetch)).rejects.toMatchObject({ status: 502 });
    expect(sent.map(({ url }) => url)).toEqual([MCP, RESOURCE_METADATA]);
  });

  // Both metadata addresses would answer here, but `announced` stands only in the document that
  // the challenge names, so the result tells which one was read.
  it('prefers the metadata address of the challenge', async () => {
    const { fetch } = scene({
      ...challenge('Bearer resource_metadata="https://app.example/meta"'),
      'https://app.example/meta': { authorization_servers: [ISSUER], scopes_supported: ['announced'] },
    });
    expect((await discoverAuthorizationServer(MCP, fetch)).scopesSupported).toEqual(['announced']);
  });

  // The parameter name is in capitals and its value has no quotes, and it must still be read. The
  // scope makes the difference to the 422 row below, where the metadata is missing as well but no
  // challenge asks for anything.
  it('assumes the default paths for a server that asks for a scope and has no metadata', async () => {
    const { fetch } = scene({
      ...challenge('Bearer SCOPE=read, realm=x'),
      [RESOURCE_METADATA]: refusal(404),
    });
    expect(await discoverAuthorizationServer(MCP, fetch)).toMatchObject({
      issuer: 'https://app.example',
      tokenEndpoint: 'https://app.example/token',
      registrationEndpoint: 'https://app.example/register',
      scopeHint: 'read',
    });
  });

  // Builds a row of the table below for a resource that does not cover the MCP URL.
  const foreign = (url: string): [Routes, number, string] => [
    resource({ resource: url }),
    502,
    `Metadaten nennen eine fremde Ressource (${url}) — Anmeldung abgebrochen.`,
  ];
  // The third value is a part of the message. Among the foreign resources, another port is another
  // origin, `/v1/m` is a prefix of the text but not a whole path segment, and `/v1/mcp/other` lies
  // below the MCP URL instead of above it.
  it.each<[Routes, number, string]>([
    [{ [RESOURCE_METADATA]: refusal(404) }, 422, 'Der Server bietet keine OAuth-Anmeldung an'],
    [{ [SERVER_METADATA]: refusal(500) }, 502, `Anmeldeserver ${ISSUER} liefert keine OAuth-Metadaten.`],
    [resource({ authorization_servers: ['kaputt'] }), 502, 'Anmeldeserver kaputt liefert keine'],
    [
      server({ token_endpoint: 'http://login.example/t' }),
      502,
      'Unsicherer Endpunkt (token_endpoint): nur https.',
    ],
    [server({ authorization_endpoint: 'javascript:x' }), 502, 'Unsicherer Endpunkt (authorization_endpoint)'],
    [server({ issuer: 'https://b.example' }), 502, `fremden Aussteller (https://b.example statt ${ISSUER})`],
    [server({ code_challenge_methods_supported: ['plain'] }), 502, 'Wiki unterstützt kein PKCE S256.'],
    [server({ registration_endpoint: undefined }), 409, 'Wiki erlaubt keine automatische Registrierung.'],
    foreign('https://mail.example/v1/mcp'),
    foreign('https://app.example:8443/v1/mcp'),
    foreign('https://app.example/v1/m'),
    foreign('https://app.example/v1/mcp/other'),
    foreign('urn:mail'),
  ])('refuses before registering: %j', async (routes, status, text) => {
    const { start, target, registrations } = scene(routes);
    await expect(start(target)).rejects.toMatchObject({ status, message: expect.stringContaining(text) });
    // A refusal that came after the registration would leave an unused client at the provider.
    expect(registrations()).toEqual([]);
  });

  it.each(['https://app.example', 'https://app.example/v1/', `${MCP}/`])(
    'accepts the resource %s',
    async (url) => {
      const { start, target } = scene(resource({ resource: url }));
      expect((await start(target)).searchParams.get('resource')).toBe(url);
    },
  );

  // The table above refuses `urn:mail`. With `resource: false`, `CodeFlow.start` sets the resource
  // to null and skips that check.
  it('does not check the resource when none is sent', async () => {
    const { start, target } = scene(resource({ resource: 'urn:mail' }), { def: { resource: false } });
    expect((await start(target)).searchParams.has('resource')).toBe(false);
  });
});

describe('registration', () => {
  // Each text is the full rest of the message after `Registrierung bei Wiki`. Line breaks in the
  // provider's text collapse to one space, and an error's `code` is shown instead of its message.
  // Status 200 is still a failure if `client_id` is missing or not a text.
  it.each<[ScriptedAnswer, string]>([
    [UNREACHABLE, ' nicht erreichbar: ECONNREFUSED'],
    [Object.assign(new Error('Ziel'), { code: 'ENORVBLOCKED' }), ' nicht erreichbar: ENORVBLOCKED'],
    [refusal(500), ' abgelehnt (HTTP 500).'],
    [
      refusal(403, 'no\n  redirect'),
      ' abgelehnt (HTTP 403). Der Anbieter lässt nur freigegebene Clients zu. no redirect',
    ],
    [
      refusal(400, 'Redirect!'),
      ` abgelehnt (HTTP 400). Die Redirect-URI ${REDIRECT} wird nicht akzeptiert (meist nur 127.0.0.1/localhost oder https). Redirect!`,
    ],
    [refusal(200, '<html>'), ': keine client_id erhalten.'],
    [{ client_id: 7 }, ': keine client_id erhalten.'],
  ])('reports a failure and stores nothing: %#', async (answer, text) => {
    const { start, target, rows } = scene({ [REGISTER]: answer });
    await expect(start(target)).rejects.toMatchObject({
      status: 502,
      message: `Registrierung bei Wiki${text}`,
    });
    expect(rows('oauth_clients')).toEqual([]);
  });

  // The secret decides before the announced method does: without one the client is `none`, and
  // with one an announced `none` becomes `client_secret_basic`.
  it.each([
    [{ token_endpoint_auth_method: 'client_secret_post' }, 'none'],
    [{ client_secret: 'geheim', token_endpoint_auth_method: 'none' }, 'client_secret_basic'],
    [{ client_secret: 'geheim', token_endpoint_auth_method: 'client_secret_post' }, 'client_secret_post'],
  ])('stores %j as %s without a plain secret', async (answer, method) => {
    const { start, target, rows } = scene({
      [REGISTER]: { client_id: 'c1', registration_access_token: 'geheim', ...answer },
    });
    await start(target);
    expect(rows('oauth_clients')).toMatchObject([{ client_id: 'c1', auth_method: method }]);
    // Searches the rows as text, so the secret and the registration token would be found in any
    // column, including the audit data.
    expect(JSON.stringify([rows('oauth_clients'), rows('audit')])).not.toContain('geheim');
  });

  // Both starts find no stored client and register, so the provider hands out `c1` and `c2`. One
  // row is kept and both URLs use it; the third start reads that row, and the count stays at two.
  it('two simultaneous starts share one client, and a later start needs no request', async () => {
    let count = 0;
    const { start, target, rows, registrations } = scene({
      [REGISTER]: () => ({ client_id: `c${++count}` }),
    });
    const urls = [...(await Promise.all([start(target), start(target)])), await start(target)];
    expect(urls.map((url) => url.searchParams.get('client_id'))).toEqual(['c1', 'c1', 'c1']);
    expect(registrations()).toHaveLength(2);
    expect(rows('oauth_clients')).toHaveLength(1);
  });

  it('registers a member separately, and only through the members’ client', async () => {
    const { broker, start, target, connect, routes, sent } = scene();
    await start(target);
    const member = scriptedFetch({ ...routes, [REGISTER]: { client_id: 'own' } });
    broker.memberFetch = member.fetch;
    // Empties the array in place, because the fetch function keeps pushing to this same one.
    // Whatever it holds at the end was sent past the members' client.
    sent.length = 0;
    const url = await start(connect({ url: MCP, owner: 'usr_mia' }));
    expect(url.searchParams.get('client_id')).toBe('own');
    expect(sent).toEqual([]);
  });

  it('stores no client for a connection that was removed during the request', async () => {
    const answer = deferred<object>();
    const { db, start, target, rows, registrations } = scene({ [REGISTER]: () => answer.promise });
    const started = start(target);
    // `start` checks the connection once before it chooses a client. Waiting for the request puts
    // the deletion after that check, so the 404 must come from a second one made after the answer.
    await expect.poll(registrations).toHaveLength(1);
    db.exec('DELETE FROM connections');
    answer.resolve({ client_id: 'c1' });
    await expect(started).rejects.toMatchObject({ status: 404 });
    expect(rows('oauth_clients')).toEqual([]);
  });
});

describe('the authorization URL', () => {
  it('has the standard parameters, which those of the catalogue may replace', async () => {
    const def = { scopes: ['a', 'b'], parameter: { prompt: 'consent', response_type: 'code id_token' } };
    const { start, target } = scene(challenge('Bearer scope=hint'), { def });
    // The order matters: `set` replaces `state` where the endpoint had it, and a catalogue value
    // keeps the place of the parameter it replaces, while `prompt` is appended. Without padding,
    // 24 random bytes give 32 characters and a SHA-256 hash gives 43. The catalogue's scopes win
    // over the challenge's `hint`.
    expect([...(await start(target)).searchParams]).toEqual([
      ['state', expect.stringMatching(/^[\w-]{32}$/)],
      ['tenant', '7'],
      ['response_type', 'code id_token'],
      ['client_id', 'c1'],
      ['redirect_uri', REDIRECT],
      ['code_challenge', expect.stringMatching(/^[\w-]{43}$/)],
      ['code_challenge_method', 'S256'],
      ['scope', 'a b'],
      ['resource', MCP],
      ['prompt', 'consent'],
    ]);
  });

  it('uses the built-in Google client only at its issuer, and never in place of an own app', async () => {
    vi.stubEnv('NORV_GOOGLE_OAUTH_CLIENT_ID', 'built-in').stubEnv('NORV_GOOGLE_OAUTH_SECRET', 'secret');
    const { start, target } = scene({}, { def: { default: 'google' } });
    // The issuer variable is not stubbed yet, so the test server does not count as Google's.
    await expect(start(target)).rejects.toThrow(`Wiki meldet einen unerwarteten Anmeldeserver (${ISSUER})`);
    vi.stubEnv('NORV_GOOGLE_OAUTH_ISSUER', ISSUER);
    expect((await start(target)).searchParams.get('client_id')).toBe('built-in');

    // Keeps `default: 'google'` in the target, so both clients are possible and the own app must
    // win. A null secret id is an app without a secret; `sec_gone` names one that the vault does
    // not have, which must fail and not fall back to the built-in client.
    const own = (clientSecretId: string | null) => ({
      ...target,
      custom: { clientId: 'own', clientSecretId },
    });
    expect((await start(own(null), 'https://norv.example/cb')).searchParams.get('client_id')).toBe('own');
    await expect(start(own('sec_gone'))).rejects.toThrow(
      'Client-Secret der eigenen OAuth-App fehlt im Tresor.',
    );
  });
});
