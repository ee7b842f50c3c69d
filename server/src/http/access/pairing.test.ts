/*
 * Posts to the pairing route and probes the device cookie, with a fresh server for each test. The
 * first three tests follow a pairing: who gets the token and in what form, which requests are
 * refused before the devices service is asked, and how the service's result becomes a status. The
 * last two add devices directly and look only at the `set-cookie` header. The route `/api/none`
 * doesn't exist, so a 404 shows that the request got past authentication to the router.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { raw } from '../testing.ts';

/**
 * Makes a request count as forwarded. Without it, a request from this machine passes without a
 * token, and the 404 probes would prove nothing.
 */
const PHONE = { 'x-forwarded-for': '192.168.1.7' };

test('an app gets its token, and a browser gets it only as a cookie', async () => {
  const server = await startWithPeople();
  const pair = (platform: string | undefined, headers = {}) => {
    const { code } = server.devices.generatePairingCode(server.mia.id);
    // The number 7 checks that a name is turned into text. `JSON.stringify` drops undefined
    // fields, so for the other platforms the route's own defaults apply.
    const body = JSON.stringify({ code, platform, deviceName: platform === 'ios' ? 7 : undefined });
    return raw(server, '/api/devices/pair', { method: 'POST', body, ...PHONE, ...headers });
  };
  const app = await pair('ios');
  const { token } = app.body as { token: string };
  expect(app).toMatchObject({ status: 200, body: { device: { name: '7', userId: server.mia.id } } });
  expect(app.headers['set-cookie']).toBeUndefined();
  expect((await server.withToken(token).api('GET', '/api/none')).status).toBe(404);

  const browser = await pair('web');
  // `toEqual` fails if the body also holds a token; `toMatchObject` would let that pass.
  expect(browser.body).toEqual({ device: expect.objectContaining({ name: 'Browser', platform: 'web' }) });
  const [cookie = ''] = browser.headers['set-cookie'] ?? [];
  expect(cookie).toMatch(/^norv_device=norv_[\w-]+; Path=\/; HttpOnly; SameSite=Strict; Max-Age=31536000$/);
  expect((await raw(server, '/api/none', { ...PHONE, cookie })).status).toBe(404);
  expect((await pair('web', { 'x-forwarded-proto': 'https' })).headers['set-cookie']?.[0]).toMatch(
    /; Secure$/,
  );
  expect((await pair(undefined)).body).toMatchObject({ device: { name: 'Handy', platform: 'unknown' } });
});

test("a page of another origin can't use up the attempts for a code", async () => {
  const server = await startWithPeople();
  const pair = vi.spyOn(server.devices, 'pair');
  // All attempts send the same wrong code, so only the headers can change the outcome.
  const attempt = (headers: Record<string, string>) =>
    raw(server, '/api/devices/pair', { method: 'POST', body: '{"code":"1"}', ...headers });
  const refused = { status: 403, body: { error: 'Fremder Ursprung' } };
  expect(await attempt({ ...PHONE, 'sec-fetch-site': 'cross-site' })).toMatchObject(refused);
  expect(await attempt({ ...PHONE, origin: 'http://other' })).toMatchObject(refused);
  // `PHONE` is left out because the check for a foreign host name covers only loopback requests
  // that were not forwarded.
  expect(await attempt({ host: 'rebound.example' })).toMatchObject(refused);
  expect(pair).not.toHaveBeenCalled();
  const wrong = { status: 403, body: { error: expect.stringMatching(/^Code ungültig oder abgelaufen\./) } };
  // This refusal is a 403 too, so only the text shows that the code was really checked.
  expect(await attempt({})).toMatchObject(wrong);
  // Converting such an object to a string throws a TypeError in JavaScript. The request must still
  // end as a wrong code.
  const names = '{"deviceName":{"toString":1},"platform":{"toString":1}}';
  expect(await raw(server, '/api/devices/pair', { method: 'POST', body: names })).toMatchObject(wrong);
});

test('the answer of the devices service is sent unchanged', async () => {
  const server = await startWithPeople();
  const waiting = {
    waiting: true as const,
    request: { id: 'prq_1', name: 'Handy', expires: '' },
    hint: 'Bestätige',
  };
  // The `waiting` key alone selects status 202, so the empty body sent here doesn't matter.
  server.devices.pair = () => waiting;
  expect(await server.stranger.api('POST', '/api/devices/pair', {})).toMatchObject({
    status: 202,
    body: waiting,
  });
  server.devices.pair = () => {
    throw new HttpError(429, 'Zu viele falsche Codes.');
  };
  expect(await server.stranger.api('POST', '/api/devices/pair', {})).toMatchObject({
    status: 429,
    body: { error: 'Zu viele falsche Codes.' },
  });
});

test('a cookie with the former name is replaced', async () => {
  const server = await startWithPeople();
  const { token } = server.devices.add({ name: 'Browser', platform: 'web', userId: OWNER_ID });
  const cookies = async (cookie: string, headers = PHONE) =>
    (await raw(server, '/api/none', { ...headers, cookie })).headers['set-cookie'];
  // The same token moves to the new name, and `Max-Age=0` makes the browser delete the old cookie.
  expect(await cookies(`norv_geraet=${token}`)).toEqual([
    `norv_device=${token}; Path=/; HttpOnly; SameSite=Strict; Max-Age=31536000`,
    'norv_geraet=; Path=/; HttpOnly; SameSite=Strict; Max-Age=0',
  ]);
  expect(await cookies(`norv_geraet=${token}; norv_device=${token}`)).toBeUndefined();
  // An empty object is needed here, since undefined would bring back the default `PHONE`. Without
  // a forwarding header no cookie is replaced.
  expect(await cookies(`norv_geraet=${token}`, {} as typeof PHONE)).toBeUndefined();
});

test('the cookie of a browser is renewed when the interface loads', async () => {
  const server = await startWithPeople();
  const cookies = async (platform: string, path: string, withBearer = false) => {
    const { token } = server.devices.add({ name: platform, platform, userId: OWNER_ID });
    const [name, value] = withBearer
      ? ['authorization', `Bearer ${token}`]
      : ['cookie', `norv_device=${token}`];
    const { headers } = await raw(server, path, { ...PHONE, [name]: value });
    // Tokens differ on each call, so a fixed word takes their place. `toString` joins several
    // cookies with commas, so an unexpected second one would show up.
    return headers['set-cookie']?.toString().replace(token, 'TOKEN');
  };
  expect(await cookies('web', '/api/devices/me')).toBe(
    'norv_device=TOKEN; Path=/; HttpOnly; SameSite=Strict; Max-Age=31536000',
  );
  // Renewal needs three things together: this path, a web device and a token that came as a
  // cookie. Each of these lines changes one of them.
  expect(await cookies('web', '/api/none')).toBeUndefined();
  expect(await cookies('mac', '/api/devices/me')).toBeUndefined();
  expect(await cookies('web', '/api/devices/me', true)).toBeUndefined();
});
