/*
 * Checks both shape functions at their limits: a table runs `flatWithin` with four levels, and one
 * more test shows where `depthWithin` judges differently.
 */
import { expect, it } from 'vitest';
import { depthWithin, flatWithin } from './shape.ts';

const shared = { a: 1 };
/** A few kilobytes that describe 10¹² values. */
const repeated = [1, 2, 3, 4].reduce<unknown>((inner) => new Array(1000).fill(inner), 0);

// The repeated lists are only four levels deep, so it is the count of values that refuses them. It
// exceeds ten million after a few thousand list visits.
it.each<[string, () => unknown, boolean]>([
  ['leaves at the deepest level', () => ({ a: [[[1, 'x', true, null, undefined]]] }), true],
  ['one level too many', () => ({ a: [[[[]]]] }), false],
  ['the same object twice', () => [shared, shared], true],
  ['a byte array', () => ({ a: Buffer.of(1) }), false],
  ['a map', () => [new Map()], false],
  ['a big integer', () => [1n], false],
  ['a list with a hole', () => new Array(2), false],
  ['the longest possible list', () => new Array(2 ** 32 - 1), false],
  ['repeated references', () => repeated, false],
])('flatWithin four levels: %s', (_name, value, isFlat) => {
  expect(flatWithin(value(), 4)).toBe(isFlat);
});

// Each turn through the cycle counts as one level deeper, so level 17 ends the loop.
it('depthWithin takes byte arrays for leaves and ends on a cycle', () => {
  const cycle: unknown[] = [];
  cycle.push(cycle);
  expect(depthWithin({ a: [Buffer.of(1)] }, 2)).toBe(true);
  expect(depthWithin({ a: [{}] }, 2)).toBe(false);
  expect(depthWithin(cycle, 16)).toBe(false);
});
