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

test('a new login does not wait for the quota of the one before', async () => {
  const { engine, owner } = await startWithPeople();
  const resetAt = engine.now().getTime() + 3 * 24 * 3_600_000;
  for (const harness of ['claude', 'codex'] as const) {
    engine.harnessOrder.markExhausted(harness, { resetAt, kind: 'weekly' });
  }
  await owner.api('POST', '/api/setup/claude-token', { token: TOKEN });
  await owner.api('PUT', '/api/harness/codex/api-key', { key: 'sk-GUTERSCHLUESSEL0123456789' });
  expect(engine.harnessOrder.state(true).exhausted).toEqual({});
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
