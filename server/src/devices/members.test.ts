/*
 * Checks over HTTP and WebSocket what a member's access covers and how it ends. The first test
 * pairs a phone for an invited person, compares the chats it gets, then removes the person and
 * expects the socket, the token and an unredeemed pairing code to fail. The second test does the
 * same kind of check for a device's public key, which ties a device to one person.
 */
import { once } from 'node:events';
import type { Device } from '@norv/shared/records/devices';
import type { AppState } from '@norv/shared/records/state';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { FROM_OUTSIDE } from '../../../test/daemon/start.ts';
import { startWithPeople } from '../../../test/fakes/people.ts';
import { testAgent } from '../db/store/testing.ts';
import { inviteUser, removeUser } from '../engine/people.ts';

test('an invited person sees their own chats only, and is out at once when removed', async () => {
  const server = await startWithPeople();
  const { engine, devices, stranger } = server;
  testAgent(engine.store);
  const ida = inviteUser(engine, 'Ida');
  const pair = async (code: string) =>
    stranger.api<{ token: string; device: Device }>('POST', '/api/devices/pair', { code, platform: 'ios' });

  const { body } = await pair(devices.generatePairingCode(ida, true).code);
  const phone = server.withToken(body.token);
  const { chats } = (await phone.api<AppState>('GET', '/api/state')).body;
  expect(chats.length).toBeGreaterThan(0);
  expect(new Set(chats.map(({ userId }) => userId))).toEqual(new Set([ida]));

  // Generated before the removal, so that the last check shows that removing a person also voids
  // their open codes.
  const unused = devices.generatePairingCode(ida, true);
  const socket = new WebSocket(`${server.url.replace('http', 'ws')}/ws?token=${body.token}`, {
    headers: FROM_OUTSIDE,
  });
  // The first message proves that the server has accepted the socket. The close listener must
  // exist before `removeUser`, because `once` misses earlier events.
  await once(socket, 'message');
  const closed = once(socket, 'close');
  removeUser(engine, ida);
  expect((await closed)[0]).toBe(4001);
  expect((await phone.api('GET', '/api/state')).status).toBe(401);
  expect((await pair(unused.code)).status).toBe(403);
});

test("a member can't pass their device off as the owner's phone", async () => {
  const { devices, owner, mia, withToken } = await startWithPeople();
  const pubkey = 'ab'.repeat(32);
  await owner.api('PUT', '/api/devices/me', { pubkey });
  // The same key in capitals still counts as the owner's, so another spelling doesn't get round
  // the comparison.
  expect((await mia.api('PUT', '/api/devices/me', { pubkey: pubkey.toUpperCase() })).status).toBe(403);
  expect((await owner.api('GET', '/api/devices/me')).body).toMatchObject({
    device: { pubkey, revoked: null },
  });

  // The same person may bring the key again: the new device takes over, and the old token stops
  // working.
  const anew = devices.add({ name: 'Handy', platform: 'ios', userId: owner.id, pubkey });
  expect((await owner.api('GET', '/api/devices/me')).status).toBe(401);
  expect((await withToken(anew.token).api('GET', '/api/devices/me')).status).toBe(200);
});
