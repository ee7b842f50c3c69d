/*
 * Checks two safeguards of the test setup itself: which environment a test daemon gets, and what
 * happens to tests whose programs are not installed. Both tests stub variables of their own
 * process and watch the effect, so the stubs are undone after each one.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { hasPrograms } from '../programs.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { CLOSED_ADDRESSES } from './environment.ts';
import { startDaemon } from './start.ts';

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test('a test daemon gets its own home folder and no variable outside the allow list', async () => {
  vi.stubEnv('SOME_VENDOR_KEY', 'secret');
  // This variable has an entry in `CLOSED_ADDRESSES`, which must win over the value of the person
  // who runs the tests.
  vi.stubEnv('ANTHROPIC_BASE_URL', 'https://vendor.example');
  // Node runs this module before the daemon's script, so the first line of the log is the
  // environment as JSON.
  const printEnv = 'data:text/javascript,console.log(JSON.stringify(process.env))';
  const daemon = await startDaemon({
    args: ['--import', printEnv, process.env.TEST_DAEMON ?? ''],
    env: { OPENAI_BASE_URL: 'http://127.0.0.1:5' },
  });

  const env = JSON.parse(daemon.log().split('\n')[0] ?? '');
  expect(env.SOME_VENDOR_KEY).toBeUndefined();
  expect(env).toMatchObject({ ...CLOSED_ADDRESSES, OPENAI_BASE_URL: 'http://127.0.0.1:5' });
  expect(env.HOME).not.toBe(homedir());
  expect(readdirSync(env.HOME)).toEqual([]);
  await expect(fetch(env.ANTHROPIC_BASE_URL)).rejects.toMatchObject({ cause: { code: 'ECONNREFUSED' } });
});

test('a test whose program is missing is skipped with the name of its package, and fails with CI=true', async () => {
  const folder = scratchFolder('norv-skipped-');
  vi.stubEnv('TEST_SKIPPED', join(folder, 'skipped'));
  // Comes before PATH is replaced below, because finding `git` needs the real one.
  expect(hasPrograms('git')).toBe(true);
  expect(() => hasPrograms('unlisted')).toThrow('DEBIAN_PACKAGES');

  vi.stubEnv('PATH', '');
  vi.stubEnv('CI', '');
  expect(hasPrograms('prlimit')).toBe(false);
  const { folder: skipped, reason } = JSON.parse(readFileSync(join(folder, 'skipped'), 'utf8'));
  expect([skipped, reason]).toEqual([import.meta.dirname, expect.stringContaining('install util-linux')]);

  vi.stubEnv('CI', 'true');
  expect(() => hasPrograms('prlimit')).toThrow('apt-get install util-linux');
});
