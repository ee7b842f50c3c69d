/*
 * Checks that a price named in inCents is shown as 1.250 Cent and not in euros, although a
 * currency is given.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { Fields } from './action-preview.tsx';

test('the lines of an order are in cents if the tool takes them so', () => {
  const orders = [{ shop: 'Huth', lines: [{ name: 'Stuhl', price: 1250 }] }];
  const fields = [
    { name: 'currency', value: 'EUR' },
    { name: 'orders', value: JSON.stringify(orders), inCents: ['price'] },
  ];
  // Tags become spaces so that neighbouring texts don't run together.
  const text = renderToStaticMarkup(<Fields fields={fields} />).replace(/<[^>]+>/g, ' ');
  expect(text).toContain('1.250 Cent');
  expect(text).not.toContain('€');
});
