import { expect, test } from 'vitest';
import { compareVersions } from './version.ts';

test.each([
  ['v1.2', '1.2.0', 0],
  ['1.2.3-beta', '1.2.3', -1],
  ['1.10.0', '1.9.9', 1],
  ['1.2.3-beta-2', '1.2.3-beta', 0],
  ['1.2.3-rc.10', '1.2.3-rc.9', -1],
  ['1.x.3', '1.0.3', 0],
] as const)('%s beside %s', (a, b, order) => {
  expect(compareVersions(a, b)).toBe(order);
  expect(compareVersions(b, a)).toBe(order === 0 ? 0 : -order);
});
