/*
 * Checks which size `readAmount` gets from a text and how surely it takes it for money, including
 * texts that it must refuse.
 */
import { expect, test } from 'vitest';
import { readAmount } from './amounts.ts';

// A currency changes the reading of a single mark: "$1,250" is 1250, but "1,250" alone is 1.25.
// Rows with null leave out the third value.
test.each<[string, number | null, string?]>([
  ['1.250,50', 1250.5, 'surely'],
  ['1,250.50', 1250.5, 'surely'],
  ['1.250.000', 1_250_000, 'surely'],
  ['1 250,5', 1250.5, 'surely'],
  ["1'250.50", 1250.5, 'surely'],
  ['900,50 €', 900.5, 'surely'],
  ['EUR 1.250', 1250, 'surely'],
  ['$1,250', 1250, 'surely'],
  ['-1.250,50 €', -1250.5, 'surely'],
  ['−95,00', -95, 'surely'],
  ['1.250,– €', 1250, 'surely'],
  ['20,-', 20, 'maybe'],
  ['12,5', 12.5, 'maybe'],
  ['12.5', 12.5, 'maybe'],
  ['-12.50', -12.5, 'maybe'],
  ['125000', 125_000, 'maybe'],
  ['512 345 678', 512_345_678, 'maybe'],
  [',5', 0.5, 'maybe'],
  // Amounts without a currency are read the German way.
  ['1.250', 1250, 'hardly'],
  ['1,250', 1.25, 'hardly'],
  ['0.125', 0.125, 'hardly'],
  ['1.0000', 1, 'hardly'],
  ['', null],
  ['-', null],
  [',-', null],
  ['€', null],
  ['zwölf', null],
  ['1.25o', null],
  ['1.2.3', null],
  ['1.250.50', null],
  ['1e3', null],
  ['0171', null],
])('the amount "%s" is %s, and %s money', (text, size, isMoney) => {
  // A refused text gives null and undefined here, which matches the rows without a third value.
  const amount = readAmount(text);
  expect([amount?.size ?? null, amount?.isMoney]).toEqual([size, isMoney]);
});
