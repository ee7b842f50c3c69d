/*
 * Checks how the instance id is chosen from the environment and the data folder, and which
 * container labels an instance accepts as its own.
 */
import { expect, test } from 'vitest';
import { instanceId, ownsContainer } from './instance.ts';

// A blank name counts as unset, so development mode goes on to the path hash; '!?' is set but
// strips to nothing and yields the default.
test.each([
  [{}, 'default'],
  [{ NORV_INSTANCE: ' Test Instanz! ' }, 'TestInstanz'],
  [{ NORV_INSTANCE: 'a'.repeat(40) }, 'a'.repeat(32)],
  [{ NORV_INSTANCE: '!?', NORV_DEV: '1' }, 'default'],
  [{ NORV_INSTANCE: 'mine', NORV_DEV: '1' }, 'mine'],
  [{ NORV_INSTANCE: ' ', NORV_DEV: '1' }, '49aaeb4d'],
  [{ NORV_DEV: 'on' }, 'default'],
])('%o is the instance %s', (env, id) => {
  expect(instanceId('/srv/norv/../daten', env)).toBe(id);
});

test.each([
  ['default', undefined, true],
  ['default', ' standard ', true],
  ['default', 'mine', false],
  ['mine', ' mine', true],
  ['mine', '', false],
  ['mine', 'standard', false],
])('the instance %s owns a container labelled %s: %s', (instance, label, owns) => {
  expect(ownsContainer(instance, label)).toBe(owns);
});
