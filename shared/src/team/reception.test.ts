/*
 * Checks that case and one leading "@" don't matter for the reception's name, but a second "@"
 * does.
 */
import { expect, test } from 'vitest';
import { isReceptionName } from './reception.ts';

test.each([
  ['Norvd', true],
  ['@norvd', true],
  ['NORV', true],
  ['@@Norvd', false],
  ['Norva', false],
])('%s is the reception: %s', (name, expected) => {
  expect(isReceptionName(name)).toBe(expected);
});
