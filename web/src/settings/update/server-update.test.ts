/*
 * Checks which version counts as newer and what an update falls back to when the daemon sends only
 * part of the details.
 */
import { expect, test } from 'vitest';
import { serverUpdate, serverUpdateVersion } from './server-update.ts';

// With both latest and current, their comparison decides, even against available, as the second
// row shows; otherwise available is taken as it is.
test.each([
  [{ latest: '0.40.0', current: '0.39.0', available: null }, '0.40.0'],
  [{ latest: '0.39.0', current: '0.39.0', available: '0.40.0' }, null],
  [{ latest: '0.38.0', current: '0.39.0' }, null],
  [{ available: '0.40.0' }, '0.40.0'],
  [{}, null],
  [null, null],
])('of %o the newer version is %s', (info, version) => {
  expect(serverUpdateVersion(info)).toBe(version);
});

test('an update names the command and the instructions, which an old daemon does not send', () => {
  const info = { latest: '0.40.0', current: '0.39.0', command: 'norvd update', docs: 'https://docs.example' };
  const update = { version: '0.40.0', command: 'norvd update', docs: 'https://docs.example' };
  expect(serverUpdate(info)).toEqual(update);
  expect(serverUpdate({ available: '1.0.0' })?.command).toBe('sudo norvd update');
});
