import { expect, test } from 'vitest';
import { startDaemon } from './start.ts';

test('answers who it is, and ends orderly when asked to', async () => {
  const daemon = await startDaemon();
  const health = await daemon.api('GET', '/api/health');
  expect(health).toMatchObject({
    status: 200,
    body: { ok: true, version: expect.stringMatching(/^\d+\.\d+\.\d+/) },
  });
  expect(await daemon.kill('SIGTERM')).toBe(0);
});

test('says what is wrong when its port is taken', async () => {
  const first = await startDaemon();
  const port = new URL(first.url).port;
  await expect(startDaemon({ env: { NORV_PORT: port } })).rejects.toThrow(/Port ist schon belegt/);
  expect((await first.api('GET', '/api/health')).status).toBe(200);
});
