/*
 * Pins how settings in the environment become the daemon's mode, visibility and access rules. Each
 * case passes its own object as `env`, so `process.env` is neither read nor changed.
 */
import { expect, test } from 'vitest';
import { authOff, confirmationRequired, loopbackAllowed, mode, visibility } from './mode.ts';

// An unknown value falls back instead of failing: 'Server-Modus' gives 'local', and 'public' on a
// server gives 'hidden'.
test.each([
  [{}, 'local', 'open'],
  [{ NORV_MODE: ' SERVER ' }, 'server', 'hidden'],
  [{ NORV_MODE: 'Server-Modus' }, 'local', 'open'],
  [{ NORV_MODE: 'Node', NORV_VISIBILITY: 'Invisible' }, 'node', 'invisible'],
  [{ NORV_MODE: 'server', NORV_VISIBILITY: 'OPEN' }, 'server', 'open'],
  [{ NORV_MODE: 'server', NORV_VISIBILITY: 'public' }, 'server', 'hidden'],
])('%o is %s and %s', (env, expected, reach) => {
  expect(mode(env)).toBe(expected);
  expect(visibility(env)).toBe(reach);
});

test('a server always requires authentication, whatever the environment says', () => {
  // 'yes' is not 'on', so the expected true comes from server mode alone.
  const env = { NORV_MODE: 'server', NORV_AUTH: 'off', NORV_PAIRING_CONFIRM: 'yes' };
  expect([loopbackAllowed(env), authOff(env), confirmationRequired(env)]).toEqual([false, false, true]);
});

test.each([
  [{}, false],
  [{ NORV_PAIRING_CONFIRM: 'on' }, true],
  [{ NORV_MODE: 'server', NORV_PAIRING_CONFIRM: 'off' }, false],
])('%o requires a confirmation of new devices: %s', (env, asks) => {
  expect(confirmationRequired(env)).toBe(asks);
});
