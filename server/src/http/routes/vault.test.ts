/*
 * Checks the vault routes as the owner and as a member: who may change secrets, what each person
 * finds in the list, and which fields a change touches. Secrets are made both through the API and
 * directly in the engine, and the answers are then compared for both people.
 */
import type { Answer } from '@norv/shared/api/index';
import type { SecretInfo } from '@norv/shared/records/vault';
import { expect, test } from 'vitest';
import { startWithPeople } from '../../../../test/fakes/people.ts';

test('only the owner can add, change and delete secrets', async () => {
  const { mia } = await startWithPeople();
  const refusal = { status: 403, body: { error: 'Das darf nur der Besitzer.' } };
  // The ids are unknown and the bodies empty, so a 403 shows that the role is checked before the
  // secret is looked up or a field is read.
  for (const [method, path] of [
    ['POST', '/api/vault'],
    ['PATCH', '/api/vault/unknown'],
    ['PUT', '/api/vault/unknown/value'],
    ['DELETE', '/api/vault/unknown'],
  ] as const) {
    expect(await mia.api(method, path, {}), path).toMatchObject(refusal);
  }
});

test('people see only their own secrets, and nobody sees the values', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const values = { key: 'github token', value: 'ghp_ganzgeheim', name: 'GitHub' };
  const shared = (await owner.api<SecretInfo>('POST', '/api/vault', values)).body;
  // Made directly in the engine, because the route refuses members.
  const own = engine.vault.create({ key: 'NOTION', value: 'secret_ganzgeheim', owner: mia.id });
  const list = async (person: typeof mia) =>
    (await person.api<Answer<'GET /api/vault'>>('GET', '/api/vault')).body;
  // The key "github token" comes back as "GITHUB_TOKEN", and the hint ends with the last letters
  // of the value.
  expect(await list(owner)).toMatchObject({
    secrets: [{ key: 'GITHUB_TOKEN', hint: expect.stringMatching(/heim$/) }],
    key: { source: 'file', path: engine.vault.keyPath },
  });
  expect(await list(mia)).toMatchObject({ secrets: [{ key: 'NOTION' }], key: { path: null } });
  // Both values contain this word, so one search covers both lists. The "heim" at the end of a
  // hint is too short to match it.
  expect(JSON.stringify([await list(owner), await list(mia)])).not.toContain('ganzgeheim');

  // The owner can neither see nor change the secrets of members.
  const missing = { status: 404, body: { error: 'Secret nicht gefunden' } };
  for (const [method, path] of [
    ['PATCH', `/api/vault/${own.id}`],
    ['PUT', `/api/vault/${own.id}/value`],
    ['DELETE', `/api/vault/${own.id}`],
    ['GET', `/api/vault/${own.id}/accesses`],
  ] as const) {
    const body = method === 'GET' ? undefined : { value: 'neu' };
    expect(await owner.api(method, path, body), path).toMatchObject(missing);
  }
  expect((await mia.api('GET', `/api/vault/${own.id}/accesses`)).body).toEqual([]);
  // The separation holds in the other direction too: Mia gets the same 404 for the owner's secret.
  expect(await mia.api('GET', `/api/vault/${shared.id}/accesses`)).toMatchObject(missing);

  // Only the given fields change, and null removes a value.
  const change = async (body: object) => (await owner.api('PATCH', `/api/vault/${shared.id}`, body)).body;
  expect(await change({ description: 'Für die Doku' })).toMatchObject({
    name: 'GitHub',
    description: 'Für die Doku',
  });
  expect(await change({ name: 'GH' })).toMatchObject({ name: 'GH', description: 'Für die Doku' });
  expect(await change({ description: null })).toMatchObject({ name: 'GH', description: null });
});
