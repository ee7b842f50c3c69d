/*
 * Checks where the hint about a newer release comes from: the record in the data folder, the
 * release server, or neither inside the desktop app. A local HTTP server plays the release server;
 * it gives the answer that a test has set and notes the requested paths. Those paths show whether
 * a result was cached or asked for again, so they are emptied before each test.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { VERSION } from '@norv/shared/version';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { updateChannel, updateInfo } from './update-hint.ts';

const asked: string[] = [];
let answer: { status: number; text: string };
const server = createServer((request, response) => {
  asked.push(request.url ?? '');
  response.writeHead(answer.status).end(answer.text);
});
let dataDir: string;

beforeEach(async () => {
  asked.length = 0;
  dataDir = mkdtempSync(join(tmpdir(), 'norv-hint-'));
  // Port 0 lets the system choose a free port. The module caches answers by server address, so a
  // different port also keeps tests from reading each other's answers.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  vi.stubEnv('NORV_RELEASES', `http://127.0.0.1:${port}/`);
  vi.stubEnv('NORV_CHANNEL', '');
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  rmSync(dataDir, { recursive: true });
  server.close();
  server.closeAllConnections();
});

test('all callers share one request, which is repeated after six hours, or ten minutes after a failure', async () => {
  // Only the date is faked, as the cache compares expiry times with it; the request itself still
  // needs real timers.
  vi.useFakeTimers({ toFake: ['Date'] });
  const pass = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000);
  // The request succeeds, but the text is no version, so it counts as a failure and expires after
  // ten minutes.
  answer = { status: 200, text: '<html>' };
  const none = { available: null, latest: null, checked: null, channel: 'stable', current: VERSION };
  const all = await Promise.all([updateInfo(dataDir), updateInfo(dataDir)]);
  expect(all).toEqual([expect.objectContaining(none), expect.objectContaining(none)]);
  expect(asked).toEqual(['/stable/latest']);

  answer = { status: 200, text: '99.0.0\n' };
  // At minute 9 the failure still holds. At minute 11 the server is asked again, and that answer
  // holds until minute 371.
  pass(9);
  expect(await updateInfo(dataDir)).toMatchObject(none);
  pass(2);
  const found = { available: '99.0.0', latest: '99.0.0', checked: expect.any(String) };
  expect(await updateInfo(dataDir)).toMatchObject(found);

  answer = { status: 200, text: '0.1.0' };
  // This is minute 311, so the old answer stays. Minute 372 brings the third request, whose 0.1.0
  // is reported as latest but not as available.
  pass(5 * 60);
  expect(await updateInfo(dataDir)).toMatchObject(found);
  pass(61);
  expect(await updateInfo(dataDir)).toMatchObject({ available: null, latest: '0.1.0' });
  expect(asked).toHaveLength(3);
});

test('a recorded update needs no request, unless the record is damaged or the update is installed', async () => {
  answer = { status: 500, text: '' };
  const file = join(dataDir, 'update-available.json');
  writeFileSync(file, '{"version":"99.0.0","channel":"beta","checked":"2026-01-01T04:00:00.000Z"}');
  expect(await updateInfo(dataDir)).toMatchObject({
    available: '99.0.0',
    latest: '99.0.0',
    channel: 'beta',
    checked: '2026-01-01T04:00:00.000Z',
  });
  expect(asked).toEqual([]);
  // A record of the running version is no update, so the server is asked and fails. The damaged
  // record below falls back to that same cached failure, hence a single request.
  writeFileSync(file, JSON.stringify({ version: VERSION, channel: 'stable', checked: '' }));
  expect(await updateInfo(dataDir)).toMatchObject({ available: null });
  writeFileSync(file, '{"version":');
  expect(await updateInfo(dataDir)).toMatchObject({ available: null });
  expect(asked).toEqual(['/stable/latest']);
});

test.each([
  ['inside the desktop app, which updates it', 'Resources/norvd', null],
  ['that was installed on its own', 'norvd/package-0.40.0', '99.0.0'],
])('a daemon %s', async (_place, folder, available) => {
  answer = { status: 200, text: '99.0.0' };
  mkdirSync(join(dataDir, folder, 'runtime'), { recursive: true });
  vi.stubEnv('NORV_ROOT', join(dataDir, folder));
  // The import below then loads a fresh copy of the module and its dependencies, with NORV_ROOT
  // already set.
  vi.resetModules();
  const hint = await import('./update-hint.ts');
  expect(await hint.updateInfo(dataDir)).toMatchObject({ available, latest: available });
});

test('a pre-release searches for pre-releases unless a channel is set', () => {
  expect(updateChannel({}, '0.40.0-beta.2')).toBe('beta');
  expect(updateChannel({ NORV_CHANNEL: 'stable' }, '0.40.0-beta.2')).toBe('stable');
  // An unknown channel is ignored, and a version without a hyphen leads to stable.
  expect(updateChannel({ NORV_CHANNEL: 'nightly' }, '0.40.0')).toBe('stable');
});
