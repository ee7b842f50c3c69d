/** Tests the callback and the sessions with a scripted provider. `test/peers/oauth.test.ts` uses a real one. */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { deferred } from '#base/async/deferred.ts';
import { type OAuthReturn, type OAuthTarget, SignInRequired } from './index.ts';
import { refusal, type ScriptedAnswer, scriptedFetch, testBroker, UNREACHABLE } from './testing.ts';

const TOKEN = 'https://login.example/token';
const REVOKE = 'https://login.example/revoke';
const ENDPOINTS = {
  issuer: 'https://accounts.google.com',
  authorization: 'https://login.example/authorize',
  token: TOKEN,
  revocation: REVOKE,
};
/**
 * The two answers differ in both tokens, so a result tells which answer was stored. 3600 seconds
 * lies well beyond the 60-second renewal buffer, so neither token falls due by itself.
 */
const FIRST = { access_token: 'access-1', refresh_token: 'refresh-1', expires_in: 3600 };
const SECOND = { access_token: 'access-2', refresh_token: 'refresh-2', expires_in: 3600 };
const HOUR_MS = 3_600_000;

/**
 * Each call builds its own broker, scripted network and connected target. The revocation endpoint
 * answers with an empty object by default, while the token endpoint gets its answer from `signIn`,
 * `renew` or the test itself.
 */
function scene(values: Partial<OAuthTarget> = {}) {
  const net = scriptedFetch({ [REVOKE]: {} });
  const test = testBroker(net.fetch);
  const { broker } = test;
  broker.memberFetch = net.fetch;
  // A client without a secret authenticates with method `none`, so its id travels in the request
  // body instead of a Basic header.
  const custom = { clientId: 'own', clientSecretId: null };
  const target = test.connect({
    url: 'https://app.example',
    def: { endpoints: ENDPOINTS },
    custom,
    ...values,
  });
  const newState = async (of = target) => (await test.start(of)).searchParams.get('state');
  const callback = (query: OAuthReturn, of = target) => broker.callback(query, () => of);
  return {
    ...net,
    ...test,
    target,
    vid: target.vid,
    newState,
    callback,
    // Runs a whole sign-in: a fresh state, then the callback with a code. The answer stays on the
    // token route afterwards, so a later renewal gets the same one unless the route is set again.
    async signIn(answer: ScriptedAnswer = FIRST, of = target) {
      net.routes[TOKEN] = answer;
      return callback({ state: await newState(of), code: 'the-code' }, of);
    },
    // Passing `true` forces a renewal although the stored token is still valid.
    renew(answer: ScriptedAnswer) {
      net.routes[TOKEN] = answer;
      return broker.accessToken(target.vid, true);
    },
    refreshToken: () => test.vault.peek(broker.secretIds(target.vid).refresh ?? ''),
    liveSecrets: () => test.rows('secrets WHERE deleted IS NULL'),
  };
}

// A shifted clock, stubbed variable or silenced console left over from one test would change
// expiry times, clients and call counts in the next.
afterEach(() => {
  vi.useRealTimers().unstubAllEnvs().restoreAllMocks();
});

describe('the callback', () => {
  // A provider's description takes precedence over its error code, and `access_denied` has its own
  // wording. The last case has neither an error nor a code.
  it.each([
    [{ error: 'access_denied' }, 'Anmeldung bei Wiki abgebrochen.'],
    [{ error: 'invalid_scope', error_description: 'Zu viel' }, 'Wiki: Zu viel'],
    [{ error: 'invalid_scope' }, 'Wiki: invalid_scope'],
    [{}, 'Kein Code vom Anbieter erhalten.'],
  ])('refuses %j and uses up the state', async (query, message) => {
    const { newState, callback, rows } = scene();
    const state = await newState();
    await expect(callback({ state, ...query })).rejects.toMatchObject({ status: 400, message });
    // Even a valid code cannot follow a failed callback, because the first one consumed the state.
    await expect(callback({ state, code: 'c' })).rejects.toThrow('Anmeldung abgelaufen oder unbekannt');
    // Only an error sent by the provider is written to the audit log, so the case without one
    // leaves no entry.
    expect(rows("audit WHERE action = 'oauth.rejected'")).toHaveLength('error' in query ? 1 : 0);
  });

  it('refuses the browser of somebody who did not start the sign-in, and uses up the state', async () => {
    const { newState, callback, broker, vid } = scene();
    const state = await newState();
    await expect(callback({ state, code: 'c', person: 'usr_mia' })).rejects.toMatchObject({
      status: 403,
      message: 'Diese Anmeldung hat jemand anderes begonnen. Norvd hat nichts verbunden.',
    });
    // The refused attempt has already used up the state, so changing the person does not help.
    await expect(callback({ state, code: 'c', person: OWNER_ID })).rejects.toThrow(
      'abgelaufen oder unbekannt',
    );
    expect(broker.session(vid)).toBeNull();
  });

  it('refuses a state after ten minutes', async () => {
    const { newState, callback } = scene();
    const state = await newState();
    // 600,000 ms are exactly ten minutes, so a state is already refused when it reaches that age.
    vi.setSystemTime(Date.now() + 600_000);
    await expect(callback({ state, code: 'c' })).rejects.toThrow('Anmeldung abgelaufen oder unbekannt');
  });

  // Only the middle part carries claims, as base64url JSON. The parts around it are filler.
  const idToken = (claims: object) => `x.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.y`;
  // `preferred_username` wins over `name` and the workspace. An unreadable id token falls back to
  // the team name, whose 200 letters are cut to 120. A lifetime of 1e300 seconds fits no date and
  // gives no expiry, while the string '60' counts as a number. Optional fields of a wrong type
  // count as absent and do not fail the sign-in.
  it.each([
    [
      { id_token: idToken({ name: 'Anna', preferred_username: 'änna' }), workspace_name: 'W' },
      { account: 'änna' },
    ],
    [{ id_token: 'kaputt', team: { name: 'T'.repeat(200) } }, { account: 'T'.repeat(120) }],
    [{ id_token: idToken({ sub: 'u1' }) }, { account: 'Konto bb8203' }],
    [{ access_token: idToken({ sub: 'u1' }) }, { account: 'Konto bb8203' }],
    [{ expires_in: 1e300, token_type: 'BEARER' }, { expiry: null }],
    [{ expires_in: '60' }, { expiry: expect.any(String) }],
    [
      { refresh_token: 5, scope: [], expires_in: {}, token_type: 1, error: {}, user: { name: {} } },
      { refresh: false, scope: null, expiry: null, account: null },
    ],
  ])('reads the token answer %j', async (answer, session) => {
    const { broker, signIn, vid } = scene();
    await signIn({ access_token: 'a', ...answer });
    expect(broker.session(vid)).toMatchObject(session);
  });

  it('authenticates with an own app’s secret, and masks what the provider echoes', async () => {
    const { vault, target, signIn, sent } = scene();
    // The client is set after the scene is built because its secret must first exist in the
    // scene's vault. The sign-in reads it later.
    target.custom = {
      clientId: 'a b',
      clientSecretId: vault.create({ key: 'OWN', value: 'sehr:geheim' }).id,
    };
    // The answer is a function because the code and verifier are known only once the request has
    // been sent.
    const echo = () => {
      const { code, code_verifier } = sent[0]?.body ?? {};
      return { error: 'invalid_request', error_description: `${code} ${code_verifier} sehr%3Ageheim` };
    };
    await expect(signIn(echo)).rejects.toThrow(/^Token abgelehnt: invalid_request — ••• ••• •••$/);
    // Id and secret are percent-encoded before they are joined, so the colon inside the secret
    // cannot be taken for the separator.
    expect(sent[0]?.headers.authorization).toBe(`Basic ${btoa('a%20b:sehr%3Ageheim')}`);
    expect(Object.keys(sent[0]?.body ?? {})).toEqual(['grant_type', 'code', 'redirect_uri', 'code_verifier']);
  });

  it('names the refresh secret after the slug, in the scope of the connection’s person', async () => {
    const { vault, signIn } = scene({ slug: '1password', owner: 'usr_mia' });
    // The plain key is already taken in the same person's scope, so the new secret has to get the
    // suffix `_2`.
    vault.create({ key: 'APP_1PASSWORD_OAUTH_REFRESH', value: 'alt', owner: 'usr_mia' });
    await signIn();
    expect(vault.perKey('APP_1PASSWORD_OAUTH_REFRESH_2', 'usr_mia')?.name).toBe(
      'Wiki — Anmeldung (Refresh-Token)',
    );
  });

  it('reuses the refresh secret for new sign-ins, and deletes it when a sign-in returns no refresh token', async () => {
    const { broker, vault, signIn, vid, refreshToken, liveSecrets } = scene();
    await signIn();
    const secretId = broker.secretIds(vid).refresh ?? '';
    vault.bind(secretId, { type: 'connection', id: vid }, 'oauth.refresh');
    await signIn(SECOND);
    // The id stays and only the value changes, because a new sign-in rotates the existing secret.
    // Whatever refers to that id keeps working.
    expect([broker.secretIds(vid).refresh, refreshToken()]).toEqual([secretId, 'refresh-2']);
    await signIn({ access_token: 'a' });
    expect([broker.session(vid)?.refresh, liveSecrets()]).toEqual([false, []]);
  });

  it.each(['sign-out', 'removal', 'newer sign-in'])(
    'ignores an answer that arrives after a %s',
    async (event) => {
      const { broker, db, signIn, vid, sent, liveSecrets, refreshToken } = scene();
      const answer = deferred<object>();
      const late = signIn(() => answer.promise);
      // The first exchange must have its sequence number before the event happens. It holds 1, and
      // the sign-out or newer sign-in then takes 2, which makes the late answer outdated.
      await expect.poll(() => sent).toHaveLength(1);
      if (event === 'sign-out') await broker.signOut(vid);
      else if (event === 'removal') db.exec('DELETE FROM connections');
      else await signIn(SECOND);
      answer.resolve(FIRST);

      // The check that the connection exists comes before the comparison of sequence numbers, so a
      // removal gives 404 and the other events give 400.
      await expect(late).rejects.toMatchObject({ status: event === 'removal' ? 404 : 400 });
      if (event === 'newer sign-in') expect(refreshToken()).toBe('refresh-2');
      else expect([broker.session(vid), liveSecrets()]).toEqual([null, []]);
    },
  );
});

describe('access tokens', () => {
  // With 59 seconds left the token is inside the 60-second buffer and is renewed; with 61 it is
  // handed out as stored. Without an expiry it never counts as due.
  it.each([
    [59, 'access-2'],
    [61, 'access-1'],
    [undefined, 'access-1'],
  ])('a token that expires in %s s gives %s', async (seconds, token) => {
    // Holds the clock still, so that the running time of the test cannot use up the one-second
    // margin.
    vi.setSystemTime(Date.now());
    const { broker, signIn, routes, vid, rows } = scene();
    await signIn({ ...FIRST, expires_in: seconds });
    routes[TOKEN] = SECOND;
    expect(await broker.accessToken(vid)).toBe(token);
    // Only a renewal reads the refresh secret, and that read is logged. Handing out the stored
    // access token logs nothing.
    expect(rows('secret_accesses')).toHaveLength(token === 'access-1' ? 0 : 1);
  });

  it('stores only changed refresh tokens, keeps three versions, and keeps the scope', async () => {
    const { broker, signIn, renew, rows, vid, refreshToken } = scene();
    await signIn({ ...FIRST, scope: 'read' });
    await renew(FIRST);
    await renew({ access_token: 'a' });
    // The same refresh token, or none, writes no version. The four rotations below would make five
    // versions, of which three remain.
    expect(rows('secret_versions')).toHaveLength(1);
    for (const n of [2, 3, 4, 5]) await renew({ access_token: 'a', refresh_token: `refresh-${n}` });
    expect([rows('secret_versions').length, refreshToken()]).toEqual([3, 'refresh-5']);
    expect(broker.session(vid)).toMatchObject({ scope: 'read', renewed: expect.any(String) });
  });

  // An error counts even with status 200 and a form-encoded body. A refusal without a body is
  // named by its status, and a token type that cannot be used ends the session too.
  it.each<[ScriptedAnswer, string]>([
    [refusal(400, { error: 'invalid_grant' }), 'invalid_grant'],
    [refusal(200, 'error=unauthorized_client'), 'unauthorized_client'],
    [refusal(401), 'HTTP 401'],
    [{ access_token: 'abc', token_type: 'mac' }, 'token_type'],
  ])('a final refusal marks the session: %#', async (answer, code) => {
    const { broker, signIn, renew, vid, states, sent, rows } = scene();
    await signIn();
    const message = `Anmeldung abgelaufen (${code}) — bitte neu anmelden.`;
    await expect(renew(answer)).rejects.toStrictEqual(new SignInRequired(message));
    await expect(broker.accessToken(vid)).rejects.toStrictEqual(new SignInRequired(message));
    // Two requests are the sign-in and the refused renewal. The second `accessToken` call fails
    // from the stored error without asking the provider.
    expect([states, sent.length]).toEqual([[null, message], 2]);
    expect(rows('oauth_sessions')).toMatchObject([{ access: null }]);
  });

  it.each<[ScriptedAnswer, string]>([
    [refusal(500), 'Token abgelehnt: HTTP 500'],
    [refusal(400, { error: 'busy', error_description: 'refresh-1' }), 'Token abgelehnt: busy — •••'],
    [UNREACHABLE, 'Token-Endpunkt nicht erreichbar: ECONNREFUSED'],
  ])('another failure changes nothing: %#', async (answer, message) => {
    const { signIn, renew, states } = scene();
    await signIn();
    await expect(renew(answer)).rejects.toMatchObject({ message, final: false });
    // The session was not marked, so the next renewal succeeds with the same refresh token. The
    // single null state comes from the sign-in.
    expect([await renew(SECOND), states]).toEqual(['access-2', [null]]);
  });

  it('keeps the row of a built-in client that the provider refuses', async () => {
    vi.stubEnv('NORV_GOOGLE_OAUTH_CLIENT_ID', 'built-in').stubEnv('NORV_GOOGLE_OAUTH_SECRET', 'geheim');
    const { signIn, renew, rows, sent } = scene({
      custom: null,
      def: { endpoints: ENDPOINTS, default: 'google' },
    });
    await signIn();
    // `invalid_client` makes `#mark` call `forgetRegistration`, which must spare the row of a
    // built-in client.
    await expect(renew(refusal(401, { error: 'invalid_client' }))).rejects.toThrow(SignInRequired);
    expect(sent[1]?.headers.authorization).toBe(`Basic ${btoa('built-in:geheim')}`);
    await expect(signIn(refusal(401, { error: 'invalid_client' }))).rejects.toThrow('invalid_client');
    expect(rows('oauth_clients')).toHaveLength(1);
  });

  it('does not treat an unwritable database like a missing refresh token', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const { db, signIn, renew, states } = scene();
    await signIn();
    // Reading the refresh secret now fails while its access is logged. That error must pass
    // through unchanged: treated as an absent token, it would mark the session as expired and
    // demand a new sign-in.
    db.exec("CREATE TRIGGER no_log BEFORE INSERT ON secret_accesses BEGIN SELECT RAISE(ABORT, 'voll'); END");
    await expect(renew(SECOND)).rejects.toMatchObject({ status: 503 });
    db.exec('DROP TRIGGER no_log');
    expect([await renew(SECOND), states]).toEqual(['access-2', [null]]);
  });

  it('lets callers wait until a rotated refresh token is stored', async () => {
    const outage = vi.spyOn(console, 'error').mockImplementation(() => {});
    const { broker, db, signIn, renew, vid, refreshToken, sent } = scene();
    await signIn();
    // The database turns read-only after the refresh token was read and before the new one is
    // saved, so just the storing fails and is retried.
    const first = renew(() => {
      db.pragma('query_only = ON');
      return SECOND;
    });
    await expect.poll(() => outage).toHaveBeenCalled();
    // This call joins the running renewal instead of sending `refresh-1` again, which is why two
    // requests suffice for the sign-in and both callers.
    const second = broker.accessToken(vid, true);
    db.pragma('query_only = OFF');
    expect([await first, await second, refreshToken(), sent.length]).toEqual([
      'access-2',
      'access-2',
      'refresh-2',
      2,
    ]);
  });

  it('recreates nothing when a renewal ends after the sign-out', async () => {
    const { broker, signIn, renew, vid, liveSecrets } = scene();
    await signIn();
    const answer = deferred<object>();
    const late = renew(() => answer.promise);
    await broker.signOut(vid);
    answer.resolve(SECOND);
    // The row is gone, so `#isCurrent` is false and `#storedToken` throws before anything is
    // written.
    await expect(late).rejects.toThrow('Nicht angemeldet — in Werkzeuge → Apps anmelden.');
    expect([broker.session(vid), liveSecrets()]).toEqual([null, []]);
  });

  // After 19 hours the token has expired, but the 20-hour precaution has not passed; after 21 it
  // is renewed. A token valid for 22 hours or without an expiry is left alone. An expired one
  // without a refresh token is marked at once, since waiting cannot help.
  it.each([
    [FIRST, 19, { renewed: null, error: null }],
    [FIRST, 21, { renewed: expect.any(String), error: null }],
    [{ ...FIRST, expires_in: 22 * 3600 }, 21, { renewed: null }],
    [{ access_token: 'a' }, 21, { error: null }],
    [{ access_token: 'a', expires_in: 60 }, 1, { error: expect.stringContaining('(kein Refresh-Token)') }],
  ])('the regular check with the token %j after %d hours', async (answer, hours, session) => {
    const { broker, signIn, vid } = scene();
    await signIn(answer);
    // The unknown id has no session and must not keep the check from reaching the next one.
    await broker.provision(['con_unknown', vid], Date.now() + hours * HOUR_MS);
    expect(broker.session(vid)).toMatchObject(session);
  });
});

describe('signing out', () => {
  it('sends a prepared revocation after the session is deleted', async () => {
    const { broker, signIn, vid, sent, routes } = scene();
    await signIn();
    // The token and client are read now, because they are gone after the delete. Whether other
    // sessions would suffer is decided when the function runs; before the delete, the session's
    // own row would count as another one and suppress the revocation.
    const revoke = broker.revocation(vid);
    broker.deleteSession(vid);
    routes[REVOKE] = refusal(400);
    await expect(revoke?.()).rejects.toThrow('Widerruf abgelehnt (HTTP 400)');
    expect(sent[1]?.body).toEqual({ token: 'refresh-1', token_type_hint: 'refresh_token', client_id: 'own' });
  });

  it.each([
    [FIRST, 1],
    [{ access_token: 'a' }, 0],
  ])('ends the session of %j although the provider is unreachable', async (answer, warnings) => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { broker, signIn, vid, routes, rows, liveSecrets } = scene();
    await signIn(answer);
    routes[REVOKE] = UNREACHABLE;
    // The first call deletes the session before it waits for the provider, so the second finds no
    // row and neither logs nor revokes.
    await Promise.all([broker.signOut(vid), broker.signOut(vid)]);
    expect([broker.session(vid), liveSecrets()]).toEqual([null, []]);
    expect(rows("audit WHERE action = 'oauth.signed_out'")).toHaveLength(1);
    expect(warn).toHaveBeenCalledTimes(warnings);
  });

  // Revoking could end the other app's sign-in if both use the same account. An unknown account
  // may be the same, so only a different one lets the revocation through.
  it.each([
    ['the same account', 'anna', 0],
    ['an account that is not known yet', null, 0],
    ['another account', 'berta', 1],
  ])('with another app of the client signed in to %s', async (_, account, revocations) => {
    const { broker, signIn, connect, target, vid, sent } = scene();
    // The copied target keeps the issuer and client id, which is what makes the two sessions
    // related.
    const other = connect({ ...target, vid: 'con_other' });
    await signIn({ ...FIRST, user: { name: 'anna' } });
    await signIn({ ...SECOND, ...(account && { user: { name: account } }) }, other);
    const revoked = () => sent.filter(({ url }) => url === REVOKE).map(({ body }) => body.token);
    await broker.signOut(vid);
    expect([revoked().length, broker.session(vid)]).toEqual([revocations, null]);
    await broker.signOut(other.vid);
    // No other session is left by now, so the last sign-out does revoke its token.
    expect(revoked().at(-1)).toBe('refresh-2');
  });
});
