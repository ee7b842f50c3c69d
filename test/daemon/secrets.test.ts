import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startDaemon } from './start.ts';

test('a login is stored and logged nowhere in plain text, whether it was accepted or refused', async () => {
  const daemon = await startDaemon();
  const answers: unknown[] = [];
  const send = async (method: string, path: string, body?: object) => {
    const answer = await daemon.api(method, path, body);
    answers.push(answer.body);
    return answer.status;
  };
  const good = ['sk-GUTERSCHLUESSEL0123456789', `sk-ant-oat01-${'GUTESTOKEN'.repeat(4)}`] as const;
  const bad = ['xx-FALSCHERSCHLUESSEL01234567', `sk-ant-api03-${'FALSCHESTOKEN'.repeat(4)}`] as const;

  expect(await send('PUT', '/api/harness/codex/api-key', { key: good[0] })).toBe(200);
  expect(await send('PUT', '/api/harness/codex/api-key', { key: bad[0] })).toBe(400);
  expect(await send('POST', '/api/setup/claude-token', { token: good[1] })).toBe(200);
  expect(await send('POST', '/api/setup/claude-token', { token: bad[1] })).toBe(400);
  expect(await send('GET', '/api/vault')).toBe(200);
  // The logged path of a refused request may contain a secret.
  const foreign = { origin: 'http://fremd.example' };
  expect((await daemon.api('POST', `/api/${good[0]}`, {}, foreign)).status).toBe(403);
  await expect.poll(daemon.log).toContain('403 Fremder Ursprung POST /api/•••');
  // Check the stored and logged texts while both logins are in use, and after they were removed.
  const stored = () => JSON.stringify([answers, daemon.log()]) + databaseIn(daemon.dataDir);
  const inUse = stored();
  expect(await send('PUT', '/api/harness/codex/api-key', { key: ' ' })).toBe(200);
  expect(await send('DELETE', '/api/setup/claude-token')).toBe(200);
  await daemon.kill();
  const text = inUse + stored();
  expect(text).toContain('harness.api_key_removed');
  for (const secret of [...good, ...bad]) expect(text).not.toContain(secret.slice(3));
});

test('an invalid master key is reported, and the daemon does not start', async () => {
  await expect(startDaemon({ env: { NORV_SECRETS_MASTER_KEY: 'x' } })).rejects.toThrow(
    '(exit code 1). It printed:\n[norvd] NORV_SECRETS_MASTER_KEY ist ungültig (erwartet: 32 Byte als base64 oder 64 Hex-Zeichen).\n',
  );
});

/** Returns the content of the database files as text, including the write-ahead log. */
function databaseIn(folder: string): string {
  return readdirSync(folder)
    .filter((name) => name.startsWith('norv.db'))
    .map((name) => readFileSync(join(folder, name), 'latin1'))
    .join('\n');
}
