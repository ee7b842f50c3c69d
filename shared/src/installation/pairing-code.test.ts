/*
 * Checks that `normalizeCode` brings different spellings of a code to one form, and input without
 * usable characters to an empty text.
 */
import { expect, test } from 'vitest';
import { normalizeCode } from './pairing-code.ts';

test('a code is the same however it is typed', () => {
  const typed = ['k7qo-zlm4-i9xs', ' K7Q0 Z1M4\t19XS.', 'K7Q0Z1M419XS'];
  expect(typed.map(normalizeCode)).toEqual(Array(3).fill('K7Q0Z1M419XS'));
  expect([null, undefined, '', '-ü-'].map(normalizeCode)).toEqual(['', '', '', '']);
});
