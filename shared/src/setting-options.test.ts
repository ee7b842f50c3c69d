/*
 * Checks how stored setting values turn into labels and which fields offer options.
 */
import { expect, test } from 'vitest';
import { settingOptions, settingValueLabel } from './setting-options.ts';

test.each([
  ['computerUse', 'full', 'voll'],
  ['level', 'L2', 'L2 · Kollege'],
  ['inherits', 'false', 'Erbt nicht'],
  ['status', 'archived', 'archived'],
  ['role', 'L2', 'L2'],
])('%s %s reads as "%s"', (field, value, label) => {
  expect(settingValueLabel(field, value)).toBe(label);
});

test('free text has no options', () => {
  expect(settingOptions('role')).toBeNull();
  // A plain object would find an inherited `constructor` here; the map doesn't.
  expect(settingOptions('constructor')).toBeNull();
});
