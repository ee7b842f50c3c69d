/*
 * Checks that `fieldsPreview` collects the names of cent amounts from nested rows too: `fee` in
 * the order, `price` in its lines.
 */
import { expect, test } from 'vitest';
import { fieldsPreview } from './text.ts';

test('a card knows which amounts in a list are in cents, also in lists within it', () => {
  const orders = [{ shop: 'Huth', fee: 90, lines: [{ name: 'Stuhl', price: 1250 }] }];
  const unitOf = (name: string) => (['fee', 'price'].includes(name) ? 'Cent' : undefined);
  expect(fieldsPreview({ orders }, unitOf).fields).toMatchObject([{ inCents: ['fee', 'price'] }]);
});
