/*
 * Checks that `presentName` and `namesInPage` agree in both directions over one history of
 * renames, in which a former name was reused.
 */
import { expect, test } from 'vitest';
import type { LiveSchema } from '../records/live.ts';
import { namesInPage, presentName } from './rules.ts';

// Version 2 renamed "orders" to "sales", and version 4 "notes" to "orders".
const SCHEMA: LiveSchema = {
  datasets: { sales: {}, orders: {}, stock: {} },
  renamed: [
    { from: 'orders', into: 'sales', version: 2 },
    { from: 'notes', into: 'orders', version: 4 },
    { from: 'old', into: 'gone', version: 4 },
  ],
};

// The renames are walked once in list order, so `notes` of version 1 stops at `orders`: the entry
// that leads on to `sales` has already passed.
test.each([
  [1, 'orders', 'sales'],
  [1, 'notes', 'orders'],
  [1, 'stock', 'stock'],
  [1, 'old', 'gone'],
  [4, 'orders', 'orders'],
  // The agent renamed the dataset without changing the page.
  [4, 'notes', 'orders'],
])('a page of version %i means by "%s" the dataset "%s"', (version, used, present) => {
  expect(presentName(SCHEMA, version, used)).toBe(present);
  expect(namesInPage(SCHEMA, version, present)).toContain(used);
});

test('an old page gets no other data under a name that was given away', () => {
  // In version 1, `orders` itself leads to `sales`, so it is dropped here.
  expect(namesInPage(SCHEMA, 1, 'orders')).toEqual(['notes']);
  expect(namesInPage(SCHEMA, 4, 'sales')).toEqual(['sales']);
});
