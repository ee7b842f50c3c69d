/*
 * Pins when a list of payments gets a total: each row needs one certain amount and all rows one
 * currency, otherwise the result is undefined.
 */
import { expect, test } from 'vitest';
import { sumOfRows } from './quotes.ts';

test.each<[unknown[], string | undefined]>([
  [['95.10', '95,20'], '190,30 €'],
  [
    [
      { value: '95.10', currency: 'EUR' },
      { value: '1250.00', currency: 'EUR' },
    ],
    '1.345,10 €',
  ],
  [[0.1, 0.2], '0,30 €'],
  // "1.250" can mean more than a thousand, or a little more than one.
  [['1.250', '95.00'], undefined],
  [[95, null], undefined],
  [['95 €', '95 USD'], undefined],
])('the sum of payments of %j is %s', (amounts, sum) => {
  // The payee holds no number, so the amount stays the only one in its row and can take EUR from
  // the units.
  const rows = amounts.map((amount) => ({ payee: 'Huth', amount }));
  expect(sumOfRows(rows, { units: { currency: 'EUR' } })).toBe(sum);
});

// A second number, such as quantity 2 beside 95, might multiply the amount.
test.each([{ amount: 95, quantity: '2' }, { amount: 95, stk: 3 }, { satz: '95 €' }, { amount: 95, fee: 5 }])(
  'the sum of order lines like %j is not certain',
  (row) => {
    expect(sumOfRows([row], { units: { currency: 'EUR' } })).toBeUndefined();
  },
);
