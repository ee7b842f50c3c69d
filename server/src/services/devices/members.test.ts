/*
 * Plays through pairing and removal of devices against a running server, with the owner, a member
 * and a not yet paired stranger as separate clients. Usually the owner obtains an invitation over
 * HTTP, the stranger redeems it, and the test checks the status, the new token or the resulting
 * messages. Each test starts its own server, so only environment stubs could carry over between
 * them.
 */
import { once } from 'node:events';
import type { Device } from '@norv/shared/records/devices';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { AppState, User } from '@norv/shared/records/state';
import { CEO_ID } from '@norv/shared/team/people';
import { afterEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { testAgent } from '#db/store/testing.ts';
import { FROM_OUTSIDE } from '../../../../test/daemon/start.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

afterEach(() => void vi.unstubAllEnvs());

// The phone reads its state right after pairing, with no confirmation in between, although the
// server mode would ask for one.
test('an invited person sees only their own chats, and loses access as soon as they are removed', async () => {
  // In server mode, new devices need a confirmation.
  vi.stubEnv('NORV_MODE', 'server');
  const server = await startWithPeople();
  const { owner, stranger } = server;
  testAgent(server.engine.store);
  const pair = async (code: string) =>
    stranger.api<{ token: string; device: Device }>('POST', '/api/devices/pair', { code, platform: 'ios' });

  const invited = await owner.api<{ user: User; code: PairingCode }>('POST', '/api/users', { name: 'Ida' });
  const { id: ida } = invited.body.user;
  const { body } = await pair(invited.body.code.code);
  const phone = server.withToken(body.token);
  const { chats } = (await phone.api<AppState>('GET', '/api/state')).body;
  expect(chats.length).toBeGreaterThan(0);
  expect(new Set(chats.map(({ userId }) => userId))).toEqual(new Set([ida]));

  // This code and the socket exist before the removal. The code would otherwise stay valid for ten
  // minutes, so the final 403 shows that open invitations end with the person.
  const unused = await owner.api<PairingCode>('POST', `/api/users/${ida}/pairing-code`);
  const socket = new WebSocket(`${server.url.replace('http', 'ws')}/ws?token=${body.token}`, {
    headers: FROM_OUTSIDE,
  });
  // The first message proves that the connection stands. The wait for the close starts before the
  // DELETE, because `once` misses events that were emitted earlier.
  await once(socket, 'message');
  const closed = once(socket, 'close');
  await owner.api('DELETE', `/api/users/${ida}`);
  expect((await closed)[0]).toBe(4001);
  expect((await phone.api('GET', '/api/state')).status).toBe(401);
  expect((await pair(unused.body.code)).status).toBe(403);
});

test('a member learns of a further device that the owner has connected for them', async () => {
  const { engine, owner, stranger } = await startWithPeople();
  const { store } = engine;
  testAgent(store, { id: CEO_ID, name: 'Carla' });
  const { user, code } = (
    await owner.api<{ user: User; code: PairingCode }>('POST', '/api/users', { name: 'Ida' })
  ).body;
  // Checks the status itself, since a failed pairing would also leave the chat without a message
  // and let the first expectation below pass.
  const pair = async ({ secret }: { secret: string }, deviceName: string) =>
    expect((await stranger.api('POST', '/api/devices/pair', { secret, deviceName })).status).toBe(200);
  const lines = () => store.messages(store.norvChat(null, user.id)?.id ?? '').map(({ text }) => text);
  await pair(code, 'Idas Handy');
  await pair(
    engine.devices.generatePairingCode(user.id, false, engine.devices.list(user.id)[0]?.id),
    'Laptop',
  );
  // Neither the invitation from Ida's creation nor the one made with her own first device leads to
  // a message. Only the code that the owner requests next does.
  expect(lines()).toEqual([]);
  await pair((await owner.api<PairingCode>('POST', `/api/users/${user.id}/pairing-code`)).body, 'Firefox');
  expect(lines()).toEqual([expect.stringContaining('„Firefox“')]);
});

// The upper-case key shows that a different spelling of the same hex digits is refused too.
test("a member can't pass their device off as the owner's phone", async () => {
  const { devices, owner, mia, withToken } = await startWithPeople();
  const pubkey = 'ab'.repeat(32);
  await owner.api('PUT', '/api/devices/me', { pubkey });
  expect((await mia.api('PUT', '/api/devices/me', { pubkey: pubkey.toUpperCase() })).status).toBe(403);
  expect((await owner.api('GET', '/api/devices/me')).body).toMatchObject({
    device: { pubkey, revoked: null },
  });

  // Adding a device with the same key for the same person replaces the earlier one: its token
  // stops working and the new one is accepted.
  const anew = devices.add({ name: 'Handy', platform: 'ios', userId: owner.id, pubkey });
  expect((await owner.api('GET', '/api/devices/me')).status).toBe(401);
  expect((await withToken(anew.token).api('GET', '/api/devices/me')).status).toBe(200);
});

test('a revoked device cannot pair again with invitations that it created', async () => {
  const { devices, owner, mia, stranger } = await startWithPeople();
  const pair = async ({ secret }: { secret: string }) =>
    (await stranger.api('POST', '/api/devices/pair', { secret, pubkey: 'cd'.repeat(32) })).status;
  // `bound` names the key that `pair` sends, so a mismatch of keys can't explain the later
  // refusal.
  const own = await owner.api<PairingCode>('POST', '/api/devices/pairing-code');
  const bound = { pubkey: 'cd'.repeat(32), name: 'Zweites Handy' };
  const vouched = await owner.api<PairingCode>('POST', '/api/devices/invitation-for', bound);
  const forMia = await owner.api<PairingCode>('POST', `/api/users/${mia.id}/pairing-code`);
  const elsewhere = devices.generatePairingCode(owner.id);

  // What counts is the device that made an invitation, not the person it is for: Mia's ends too,
  // while the owner's other one, made without a device, still works.
  expect((await owner.api('DELETE', `/api/devices/${owner.device.id}`)).status).toBe(200);
  for (const { body } of [own, vouched, forMia]) expect(await pair(body)).toBe(403);
  expect(await pair(elsewhere)).toBe(200);
});
