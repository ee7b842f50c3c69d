import type { SecretInfo } from '@norv/shared/records/vault';
import { expect, test } from 'vitest';
import { startWithPeople } from '../../../../test/fakes/people.ts';

const TOKEN = `sk-ant-oat01-${'x'.repeat(40)}`;

test('everybody sees the state of the logins, but only the owner can change them', async () => {
  const { owner, mia, eventsOf } = await startWithPeople();
  for (const path of ['/api/setup/claude', '/api/harness', '/api/harness/order']) {
    expect((await mia.api('GET', path)).status).toBe(200);
  }
  const refusal = { status: 403, body: { error: 'Das darf nur der Besitzer.' } };
  for (const [method, path] of [
    ['POST', '/api/setup/claude-token'],
    ['DELETE', '/api/setup/claude-token'],
    ['POST', '/api/setup/claude-check'],
    ['PUT', '/api/harness/order'],
    // A member gets the same refusal for an unknown harness, which does not reveal which ones exist.
    ['POST', '/api/harness/unknown/retry'],
    ['POST', '/api/harness/unknown/sign-in'],
    ['DELETE', '/api/harness/unknown/sign-in'],
    ['PUT', '/api/harness/unknown/api-key'],
    ['POST', '/api/harness/unknown/sign-out'],
    ['POST', '/api/vault'],
    ['PATCH', '/api/vault/unknown'],
    ['PUT', '/api/vault/unknown/value'],
    ['DELETE', '/api/vault/unknown'],
  ] as const) {
    expect(await mia.api(method, path, {}), path).toMatchObject(refusal);
  }
  expect((await owner.api('POST', '/api/harness/unknown/retry')).status).toBe(404);

  expect((await owner.api('POST', '/api/setup/claude-token', { token: ` ${TOKEN}\n` })).body).toMatchObject({
    name: 'mock',
    tokenSet: true,
  });
  expect((await owner.api('DELETE', '/api/setup/claude-token')).body).toMatchObject({ tokenSet: false });
  expect(eventsOf('harness.updated')).toHaveLength(2);
});

test('only the owner sees the link and the code of a running sign-in', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const [, codex] = await engine.harness.status();
  const signIn = {
    url: 'https://a.example/device',
    code: 'ABCD-1234',
    status: 'running',
    message: null,
  } as const;
  engine.harness.status = async () => [{ ...codex!, signIn }];
  expect((await owner.api('GET', '/api/harness')).body).toEqual([{ ...codex, signIn }]);
  expect((await mia.api('GET', '/api/harness')).body).toEqual([{ ...codex, signIn: null }]);
});

test('people see only their own secrets, and nobody sees the values', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const values = { key: 'github token', value: 'ghp_ganzgeheim', name: 'GitHub' };
  const shared = (await owner.api<SecretInfo>('POST', '/api/vault', values)).body;
  const own = engine.vault.create({ key: 'NOTION', value: 'secret_ganzgeheim', owner: mia.id });
  const list = async (person: typeof mia) =>
    (await person.api<{ secrets: SecretInfo[]; key: object }>('GET', '/api/vault')).body;
  expect(await list(owner)).toMatchObject({
    secrets: [{ key: 'GITHUB_TOKEN', hint: expect.stringMatching(/heim$/) }],
    key: { source: 'file', path: engine.vault.keyPath },
  });
  expect(await list(mia)).toMatchObject({ secrets: [{ key: 'NOTION' }], key: { path: null } });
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
