/*
 * Drives the device sign-in through the broker, with scripted provider answers in place of a
 * network. A test builds a scene and starts a sign-in; `check` then sets the answer of the token
 * address and polls once. The cases follow the stored wait: starts that fail before creating it,
 * polls that keep it, refusals that remove it and a newer start that replaces it. `start` has to
 * succeed first, because a check without a wait ends in 410.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { deferred } from '#base/async/deferred.ts';
import { REDIRECT, refusal, type ScriptedAnswer, scriptedFetch, testBroker, UNREACHABLE } from './testing.ts';

const DEVICE = 'https://github.com/login/device/code';
const TOKEN = 'https://github.com/login/oauth/access_token';
const CODES = { device_code: 'device-code', user_code: 'AB-12', verification_uri: 'https://code.example' };

function scene(deviceAnswer: ScriptedAnswer = CODES) {
  vi.stubEnv('NORV_GITHUB_OAUTH_CLIENT_ID', 'client');
  const net = scriptedFetch({ [DEVICE]: deviceAnswer });
  const { broker, connect } = testBroker(net.fetch);
  const target = connect({ url: 'https://app.example', name: 'GitHub', def: { default: 'github' } });
  return {
    ...net,
    broker,
    vid: target.vid,
    start: () => broker.start(target, REDIRECT),
    check(answer: ScriptedAnswer = { error: 'authorization_pending' }) {
      net.routes[TOKEN] = answer;
      return broker.checkDevice(target);
    },
  };
}

afterEach(() => {
  vi.useRealTimers().unstubAllEnvs();
});

// The second answer is a refusal sent with status 200 and form-encoded, so the status alone must
// not count as success. In the third, a numeric `user_code` counts as missing, which leaves only
// the HTTP status to report.
it.each<[ScriptedAnswer, string]>([
  [UNREACHABLE, 'GitHub nicht erreichbar: ECONNREFUSED'],
  [
    refusal(200, 'error=off&error_description=Nicht+erlaubt'),
    'GitHub hat die Anmeldung abgelehnt: Nicht erlaubt',
  ],
  [{ ...CODES, user_code: 1 }, 'GitHub hat die Anmeldung abgelehnt: HTTP 200'],
  [{ ...CODES, verification_uri: 'javascript:x' }, 'Unsichere Bestätigungsadresse vom Anbieter.'],
])('reports a failed start: %#', async (answer, message) => {
  await expect(scene(answer).start()).rejects.toMatchObject({ status: 502, message });
});

it('polls less often when asked to or after a network error, and stops when the code expires', async () => {
  const { start, check, sent } = scene();
  // `CODES` names neither interval nor validity, so the defaults 5 and 900 appear. The exact match
  // also shows that the device code is not handed out.
  expect(await start()).toEqual({
    device: { userCode: 'AB-12', verificationUri: 'https://code.example', interval: 5, expiresIn: 900 },
  });
  expect(await check({ error: 'slow_down' })).toEqual({ status: 'pending', interval: 10 });
  expect(await check(UNREACHABLE)).toEqual({ status: 'pending', interval: 15 });
  expect(await check()).toEqual({ status: 'pending', interval: 15 });
  vi.setSystemTime(Date.now() + 900_000);
  await expect(check()).rejects.toMatchObject({ status: 410 });
  // One device request and three polls: the check after the expiry sends nothing.
  expect(sent).toHaveLength(4);
});

it.each([
  ['access_denied', 400, 'Anmeldung bei GitHub abgebrochen.'],
  ['expired_token', 410, 'Code abgelaufen — bitte in Norvd neu starten.'],
  ['unknown device-code', 502, 'Token abgelehnt: unknown •••'],
])('stops polling on %s', async (error, status, message) => {
  const { start, check } = scene();
  await start();
  await expect(check({ error })).rejects.toMatchObject({ status, message });
  // The refusal removed the wait, so this check fails with the general message before any request.
  await expect(check()).rejects.toThrow('Anmeldung abgelaufen — bitte in Norvd neu starten.');
});

it('two windows share one request, even if the account cannot be read', async () => {
  const { broker, vid, start, check, sent } = scene();
  await start();
  const results = await Promise.all([
    check({ access_token: 'a' }),
    check({ error: 'incorrect_device_code' }),
  ]);
  // Both windows get the first answer. Had the second one been requested, its error would have
  // rejected that check.
  expect(results.map(({ status }) => status)).toEqual(['ok', 'ok']);
  expect(sent.filter(({ url }) => url === TOKEN)).toHaveLength(1);
  expect(broker.session(vid)).toMatchObject({ account: null, ownApp: false });
});

it('a failed check of an older start does not end a newer one', async () => {
  const { start, check } = scene();
  await start();
  const answer = deferred<object>();
  // Holds the old poll open, so that the second start replaces its wait before the refusal
  // arrives.
  const old = check(() => answer.promise);
  await start();
  answer.resolve({ error: 'expired_token' });
  await expect(old).rejects.toMatchObject({ status: 410 });
  expect((await check()).status).toBe('pending');
});
