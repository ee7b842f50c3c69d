/*
 * Covers `asText` for null, numbers, arrays and objects, including one whose `toString` is no
 * function.
 */
import { expect, test } from 'vitest';
import { asText } from './text.ts';

test.each([
  [null, ''],
  [0, '0'],
  [['Mail', 'Finder'], 'Mail,Finder'],
  [{ wer: 'Ada' }, '{"wer":"Ada"}'],
  [[{ toString: 0 }], '{"toString":0}'],
])('the argument %j reads as %j', (value, text) => {
  expect(asText(value)).toBe(text);
});
