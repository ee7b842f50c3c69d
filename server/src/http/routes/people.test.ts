/*
 * Tests inviting, pairing, renaming and removing people through requests of the owner, of members
 * and of newly paired devices. The first test follows one invited person from the refused attempts
 * to the removal, and each step uses ids, secrets or tokens from the steps before. The others
 * check who may rename whom, which events follow, and who may see devices and costs.
 */
import type { PairingCode } from '@norv/shared/records/pairing';
import type { AppState, User } from '@norv/shared/records/state';
import { expect, test } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

test('an invited person finds their chats, and has no access after being removed', async () => {
  const { engine, owner, mia, stranger, withToken } = await startWithPeople();
  const shared = testAgent(engine.store).agent;
  const taxes = testAgent(engine.store, { name: 'Steuer' }).agent;
  // Belongs to Mia and is private, so it must not turn up among the chats of the invited person
  // later on.
  testAgent(engine.store, { name: 'Bo', visibility: 'private' }, mia.id);

  // Taken before the refused attempts, to show afterwards that none of them created a person.
  const before = engine.store.users().length;
  // A missing name is refused differently from null or blanks, and a name that an agent already
  // has is refused too.
  for (const [body, error] of [
    [{}, 'name muss Text oder null sein'],
    [{ name: null }, 'Wie heißt der Mensch, den du einlädst?'],
    [{ name: '  ' }, 'Wie heißt der Mensch, den du einlädst?'],
    [{ name: 'Ada' }, expect.stringContaining('So heißt schon dein Agent Ada')],
  ] as const) {
    expect(await owner.api('POST', '/api/users', body)).toMatchObject({ status: 400, body: { error } });
  }
  expect((await mia.api('POST', '/api/users', { name: 'Ida' })).status).toBe(403);
  expect(engine.store.users()).toHaveLength(before);

  // The spaces around the name must be gone in the answer, while `directUrl` has to come back in
  // the pairing code.
  const invite = { name: ' Ida ', directUrl: 'https://norv.lan' };
  const { user, code } = (await owner.api<{ user: User; code: PairingCode }>('POST', '/api/users', invite))
    .body;
  expect(user).toMatchObject({ name: 'Ida', role: 'member', devices: 0, monthEur: 0 });
  expect(code.directUrl).toBe('https://norv.lan');
  expect((await mia.api<object[]>('GET', '/api/people')).body).toContainEqual({ id: user.id, name: 'Ida' });
  // Exchanges the secret of a pairing code for the token of a new device.
  const pair = async (secret: string) =>
    (await stranger.api<{ token: string }>('POST', '/api/devices/pair', { secret, platform: 'ios' })).body
      .token;
  // The profile of an agent has the switch for this only once somebody is invited.
  const hidden = await owner.api('PATCH', `/api/agents/${taxes.id}`, { visibility: 'private' });
  expect(hidden.status).toBe(200);
  const phone = withToken(await pair(code.secret));
  const { chats } = (await phone.api<AppState>('GET', '/api/state')).body;
  // Of the three agents created above only the shared one remains: 'Steuer' has just been made
  // private, and 'Bo' is Mia's. `flatMap` with an empty array drops chats that have no agent.
  expect(chats.flatMap(({ agentId }) => agentId ?? [])).toEqual([shared.id]);

  const path = `/api/users/${user.id}`;
  // A second code pairs another device with the same person, so the removal can be shown to lock
  // out both.
  const second = await owner.api<PairingCode>('POST', `${path}/pairing-code`);
  const tablet = withToken(await pair(second.body.secret));
  // Only the owner removes people; even the invited person's own phone may not do it.
  expect((await phone.api('DELETE', path)).status).toBe(403);
  expect((await owner.api('DELETE', path)).body).toEqual({ ok: true });
  expect([await phone.api('GET', '/api/people'), await tablet.api('GET', '/api/people')]).toMatchObject([
    { status: 401 },
    { status: 401 },
  ]);
  // No new code is given out for somebody who has been removed.
  expect((await owner.api('POST', `${path}/pairing-code`)).status).toBe(404);
});

test('people can rename themselves, and the owner can rename everybody', async () => {
  const { owner, mia, tom, eventsOf } = await startWithPeople();
  const rename = (person: typeof mia, id: string, name: string) =>
    person.api('PATCH', `/api/users/${id}`, { name });
  // Tom may not rename Mia, and gets the same 404 as for an unknown id.
  expect(await rename(tom, mia.id, 'Mimi')).toMatchObject({
    status: 404,
    body: { error: 'Mensch nicht gefunden' },
  });
  expect((await rename(mia, mia.id, 'Mimi')).body).toMatchObject({ id: mia.id, name: 'Mimi' });
  expect((await rename(owner, tom.id, 'Thomas')).body).toMatchObject({ name: 'Thomas' });
  // Only the two successful renames are reported; the refused one sends nothing.
  expect(eventsOf('owner.updated').map(({ userId }) => userId)).toEqual([mia.id, tom.id]);
  expect(eventsOf('users.updated')).toHaveLength(2);

  // The path dates from the time when only the owner had a profile.
  expect((await mia.api('PUT', '/api/owner', { name: 'Mia' })).body).toEqual({ name: 'Mia' });
  // Mia's request changed her own profile. The owner's name is still unset.
  expect((await owner.api('GET', '/api/owner')).body).toEqual({ name: null });
  expect(eventsOf('users.updated')).toHaveLength(3);
});

test('only the owner gets the list of people with their active devices and costs', async () => {
  const { engine, owner, mia, tom } = await startWithPeople();
  // Leaves Tom without an active device. He must stay in the list with a count of 0.
  engine.devices.revoked(tom.device.id);
  const { body } = await owner.api<User[]>('GET', '/api/users');
  expect(body.map(({ id, devices, monthEur }) => [id, devices, monthEur])).toEqual([
    [owner.id, 1, 0],
    [mia.id, 1, 0],
    [tom.id, 0, 0],
  ]);
  expect((await mia.api('GET', '/api/users')).status).toBe(403);
});
