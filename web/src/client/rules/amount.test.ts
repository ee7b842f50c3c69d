/*
 * Checks which spellings of an amount are read, with comma or dot as the decimal sign, and which
 * give null.
 */
import { expect, test } from 'vitest';
import { parseAmount } from './amount.ts';

test.each([
  ['12,5', 12.5],
  ['12.5', 12.5],
  ['1.000', 1000],
  ['1.000,50 €', 1000.5],
  ['1.000.000', 1_000_000],
  ['0.125', 0.125],
  ['1.0000', 1],
  [',5', 0.5],
  ['', null],
  ['zwölf', null],
  ['-5', null],
  ['1,000.50', null],
  ['1.2.3', null],
  ['1e3', null],
])('the amount "%s" is %s', (text, amount) => {
  expect(parseAmount(text)).toBe(amount);
});
