import { expect, test } from 'vitest';
import { columnLetters, durationText, fmtEur, sizeText, thousands } from './format.ts';

test.each([
  [12.5, '12,50 €'],
  [1234.5, '1234,50 €'],
  [0, '0,00 €'],
  [0.004, '< 0,01 €'],
  [-3, '-3,00 €'],
  [1.005, '1,00 €'],
  [0.005, '0,01 €'],
  [0.1 + 0.2, '0,30 €'],
])('%d euro', (amount, text) => {
  expect(fmtEur(amount)).toBe(text);
});

test.each([
  [1023, '1023 B'],
  [1024, '1 KB'],
  [1536, '2 KB'],
  [1_048_575, '1024 KB'],
  [1_048_576, '1,0 MB'],
  [4_508_877, '4,3 MB'],
  [2_147_483_648, '2048,0 MB'],
])('%d bytes', (bytes, text) => {
  expect(sizeText(bytes)).toBe(text);
});

test('a duration has minutes and seconds, also beyond an hour', () => {
  expect([7_400, 59_600, 750_000, 3_725_000, -5].map(durationText)).toEqual([
    '0:07',
    '1:00',
    '12:30',
    '62:05',
    '0:00',
  ]);
});

test('thousands groups the digits in threes', () => {
  expect([999, 8192, 200_000, -1_048_576].map(thousands)).toEqual(['999', '8.192', '200.000', '-1.048.576']);
});

test('a column after Z has two letters', () => {
  expect([0, 25, 26, 27, 702].map(columnLetters)).toEqual(['A', 'Z', 'AA', 'AB', 'AAA']);
});
