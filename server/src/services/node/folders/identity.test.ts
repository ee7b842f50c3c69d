import { expect, test } from 'vitest';
import { type MachineFolder, meetFolder } from './index.ts';

const folder = (deviceId: string | null, identity: string | null): MachineFolder => ({ deviceId, identity });

test.each([
  [folder('dev_1', 'a'), folder('dev_1', 'a'), 'same'],
  [folder('dev_1', 'a'), folder('dev_2', 'a'), 'maybe-cleaned'],
  [folder('dev_1', 'a'), folder('dev_1', 'b'), 'other'],
  [folder('dev_1', 'a'), folder('dev_1', null), 'other'],
  // Version 0.40 stored no device id, and no identity of the copies of the server's folders.
  [folder(null, 'a'), folder('dev_1', 'a'), 'maybe-cleaned'],
  [folder(null, 'a'), folder('dev_1', 'b'), 'other'],
  [folder(null, null), folder('dev_1', 'a'), 'maybe-cleaned'],
  // A node program of version 0.40 does not tell the identity of its copies of the server's folders.
  [folder('dev_1', null), folder('dev_1', null), 'same'],
  [folder('dev_1', null), folder('dev_2', null), 'other'],
])('after a sync with %o, %o counts as %s', (last, now, expected) => {
  expect(meetFolder(last, now)).toBe(expected);
});
