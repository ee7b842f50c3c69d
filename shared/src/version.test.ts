/*
 * Checks how two versions are ordered, whether they may work together, and which side a gap tells
 * to update. All cases are plain tables.
 */
import { expect, test } from 'vitest';
import { compareVersions, versionGap, versionsCompatible } from './version.ts';

test.each([
  ['v1.2', '1.2.0', 0],
  ['1.2.3-beta', '1.2.3', -1],
  ['1.10.0', '1.9.9', 1],
  ['1.2.3-beta-2', '1.2.3-beta', 0],
  ['1.2.3-rc.10', '1.2.3-rc.9', -1],
  ['1.x.3', '1.0.3', 0],
] as const)('%s compared with %s', (a, b, order) => {
  expect(compareVersions(a, b)).toBe(order);
  // Swapping the arguments must flip the sign. Zero is handled apart because `-0` is not `0` for
  // `toBe`.
  expect(compareVersions(b, a)).toBe(order === 0 ? 0 : -order);
});

test.each([
  ['0.39.0', '0.38.5', true],
  ['v0.39.0', '0.40.0-rc.1', true],
  ['0.39.0', '0.37.0', false],
  ['0.39.0', '1.39.0', false],
  ['2', '2', false],
])('%s works with %s: %s', (a, b, fits) => {
  expect(versionsCompatible(a, b)).toBe(fits);
});

// The interface number decides first: client 0.37.0 with `api` 4 counts as newer than the server
// with 3. Without it, the minor versions 37 and 39 differ by 2, which is a gap.
test.each([
  ['older interface', { version: '0.39.0', api: 2 }, { kind: 'api', clientOlder: true }],
  ['newer interface', { version: '0.37.0', api: 4 }, { kind: 'api', clientOlder: false }],
  ['without an interface number', { version: '0.37.1' }, { kind: 'minor', clientOlder: true }],
  ['much newer', { version: '0.41.0', api: 3 }, { kind: 'minor', clientOlder: false }],
  ['without a version', { version: null, api: 3 }, null],
  ['neighbour', { version: '0.38.0', api: 3 }, null],
])('a client beside server 0.39.0: %s', (_name, client, gap) => {
  expect(versionGap(client, { version: '0.39.0', api: 3 })).toEqual(gap);
});
