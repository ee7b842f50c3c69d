/*
 * Checks how `readSettings` turns environment variables into settings: defaults, addresses, number
 * limits and the computers' lists. Each test passes its own environment object and warning
 * function, so variables of the machine that runs the tests have no influence.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readSettings } from './env.ts';

const silent = () => {};

test('returns defaults for all missing variables', () => {
  const warnings: string[] = [];
  const dataDir = join(homedir(), '.norv');
  // `toMatchObject` ignores fields that are not listed, so settings that depend on the platform
  // can stay out.
  expect(readSettings({}, (line) => warnings.push(line))).toMatchObject({
    dataDir,
    host: '127.0.0.1',
    port: 4317,
    heartbeatMs: 60_000,
    setupCode: null,
    runtime: { mock: false, keepApiKey: false },
    engine: {
      dataDir,
      usdEur: 0.86,
      conciergeModel: 'haiku',
      defaultModel: 'sonnet',
      selfUrl: 'http://127.0.0.1:4317',
      waitMs: 600_000,
      warmChatIdleMs: 600_000,
      containerUrl: 'http://host.docker.internal:4317',
      claudeLocation: 'auto',
      containerApiKey: false,
    },
  });
  expect(warnings).toEqual([]);
});

test.each([
  ['0.0.0.0', 'http://0.0.0.0:4400', 'http://127.0.0.1:4400'],
  ['::', 'http://[::]:4400', 'http://127.0.0.1:4400'],
  ['::1', 'http://[::1]:4400', 'http://[::1]:4400'],
  ['[fd00::2]', 'http://[fd00::2]:4400', 'http://[fd00::2]:4400'],
  ['norv.example', 'http://norv.example:4400', 'http://norv.example:4400'],
])('with the host %s, its address is %s, and %s for its own runs', (host, url, selfUrl) => {
  const settings = readSettings({ NORV_HOST: host, NORV_PORT: '4400' }, silent);
  expect([settings.url, settings.engine.selfUrl]).toEqual([url, selfUrl]);
  expect(settings.host).not.toContain('[');
});

// Minutes become milliseconds: 2.5 gives 150,000, and 99999999 would give 5,999,999,940,000, so it
// is capped at the longest timer delay without a warning. Zero is valid for the two waiting times,
// but not for the port, heartbeat or exchange rate.
test.each([
  ['NORV_WAIT_MIN', '', 600_000, 'warns'],
  ['NORV_WAIT_MIN', '-1', 600_000, 'warns'],
  ['NORV_WAIT_MIN', 'zehn', 600_000, 'warns'],
  ['NORV_WAIT_MIN', '0', 0, 'takes it'],
  ['NORV_WAIT_MIN', ' 2.5 ', 150_000, 'takes it'],
  ['NORV_WARM_CHAT_MIN', '0', 0, 'takes it'],
  ['NORV_WARM_CHAT_MIN', '99999999', 2 ** 31 - 1, 'takes it'],
  ['NORV_PORT', '0', 4317, 'warns'],
  ['NORV_PORT', '70000', 4317, 'warns'],
  ['NORV_HEARTBEAT_SEC', '0', 60_000, 'warns'],
  ['NORV_HEARTBEAT_SEC', '5', 5000, 'takes it'],
  ['NORV_USD_EUR', '0', 0.86, 'warns'],
  ['NORV_USD_EUR', '0.9', 0.9, 'takes it'],
])('%s=%j is read as %d and %s', (name, value, expected, reaction) => {
  const warnings: string[] = [];
  const { port, heartbeatMs, engine } = readSettings({ [name]: value }, (line) => warnings.push(line));
  const read: Record<string, unknown> = {
    NORV_WAIT_MIN: engine.waitMs,
    NORV_WARM_CHAT_MIN: engine.warmChatIdleMs,
    NORV_PORT: port,
    NORV_HEARTBEAT_SEC: heartbeatMs,
    NORV_USD_EUR: engine.usdEur,
  };
  expect(read[name]).toBe(expected);
  // An unusable value causes exactly one warning, which names the variable.
  expect(warnings).toEqual(reaction === 'warns' ? [expect.stringContaining(name)] : []);
});

test('reads the lists and switches of the computers', () => {
  // The gateway is set to 1 because its default depends on the platform. `env` is spread last, so
  // a case can override it.
  const read = (env: Record<string, string>) =>
    readSettings({ NORV_CONTAINER_HOST_GATEWAY: '1', ...env }, silent).computers;
  expect(read({ NORV_COMPUTER: 'off' })).toBeNull();
  // Blank parts disappear from lists: `A, B,,` gives A and B. An image name of only spaces counts
  // as missing.
  expect(
    read({
      NORV_COMPUTER_DOCKER_ARGS: ' --network  norv ',
      NORV_CONTAINER_ENV: 'A, B,,',
      NORV_COMPUTER_IMAGE: ' ',
    }),
  ).toMatchObject({
    dockerBin: 'docker',
    idleMs: 1_200_000,
    image: undefined,
    extraArgs: ['--network', 'norv'],
    passThrough: ['A', 'B'],
    listensOnBridge: true,
  });
  // Each of these three cases breaks one of the conditions for the second listener: a loopback
  // host, no container URL of its own, and the host gateway.
  expect(read({ NORV_HOST: '0.0.0.0' })?.listensOnBridge).toBe(false);
  expect(read({ NORV_CONTAINER_URL: 'http://norvd:4317' })?.listensOnBridge).toBe(false);
  expect(read({ NORV_CONTAINER_HOST_GATEWAY: '0' })?.listensOnBridge).toBe(false);
});
