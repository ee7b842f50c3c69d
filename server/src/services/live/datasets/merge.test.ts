import { expect, test } from 'vitest';
import { merged, withoutInside } from './merge.ts';

const oven = { id: 7, title: 'Ofen', price: 49.9, tasks: [{ id: 't1', text: 'Bestellen' }] };
const clay = { id: 8, title: 'Ton', price: 5 };
const glaze = { id: 9, title: 'Glasur', price: 12 };
const board = { open: [oven, clay, glaze], done: [] };
/** Columns and cards may have the same numbers as ids. */
const columns = (open: unknown[], done: unknown[]) => ({
  columns: [
    { id: 7, title: 'Offen', cards: open },
    { id: 8, title: 'Fertig', cards: done },
  ],
});
const unnamed = (open: unknown[], done: unknown[]) => ({
  columns: [
    { title: 'Offen', cards: open },
    { title: 'Fertig', cards: done },
  ],
});
const orders = [
  {
    id: 17,
    items: [
      { id: 1, name: 'Ton' },
      { id: 2, name: 'Glasur' },
    ],
  },
  { id: 18, items: [{ id: 1, name: 'Ofen' }] },
];

test.each<[string, unknown, unknown, unknown]>([
  [
    'moves a card with its price and tasks',
    board,
    { open: [], done: [{ id: 7, title: 'Ofen', tasks: [{ id: 't1' }, { id: 't2' }] }] },
    { open: [clay, glaze], done: [{ ...oven, tasks: [...oven.tasks, { id: 't2' }] }] },
  ],
  [
    'moves a card between columns with the same ids as cards',
    columns([oven, clay], [glaze]),
    {
      columns: [
        { id: 7, cards: [] },
        { id: 8, cards: [{ id: '7', by: 'Mia' }] },
      ],
    },
    columns([clay], [glaze, { ...oven, by: 'Mia' }]),
  ],
  [
    'moves a card between columns without ids, which are given whole',
    unnamed([oven, clay], []),
    unnamed([{ id: 8 }], [{ id: 7 }]),
    unnamed([clay], [oven]),
  ],
  [
    'moves a person from one day to another in a plan with several days of each',
    { mo: [{ id: 'ada', from: 8 }, { id: 'tom' }], di: [{ id: 'ada', from: 9 }], mi: [] },
    { mo: [], mi: [{ id: 'ada', to: 12 }] },
    { mo: [{ id: 'tom' }], di: [{ id: 'ada', from: 9 }], mi: [{ id: 'ada', from: 8, to: 12 }] },
  ],
  [
    'ticks off one task of one card',
    board,
    { open: [{ id: 7, tasks: [{ id: 't1', done: true }] }] },
    { open: [{ ...oven, tasks: [{ ...oven.tasks[0], done: true }] }, clay, glaze], done: [] },
  ],
  [
    'swaps two cards',
    { ...board, done: [{ id: 1, title: 'Rad' }] },
    { open: [{ id: 1 }], done: [{ id: 7 }] },
    { open: [clay, glaze, { id: 1, title: 'Rad' }], done: [oven] },
  ],
  ['sorts cards', board, { open: [{ id: 9 }, { id: 7 }] }, { open: [glaze, clay, oven], done: [] }],
  [
    'changes cards in any order and does not sort them',
    board,
    { open: [{ id: 9, price: 13 }, { id: 10 }, { id: 7 }] },
    { open: [oven, clay, { ...glaze, price: 13 }, { id: 10 }], done: [] },
  ],
  [
    'adds a card after the one before it',
    board,
    { open: [{ id: 7 }, { id: 10 }, { id: 8 }] },
    { open: [oven, { id: 10 }, clay, glaze], done: [] },
  ],
  [
    'adds a card without an id',
    board,
    { open: [{ title: 'Rad' }] },
    { open: [...board.open, { title: 'Rad' }], done: [] },
  ],
  ['deletes nothing in a list that is given empty', board, { open: [] }, board],
  [
    'renames a column',
    columns([oven], []),
    { columns: [{ id: 7, title: 'Neu' }] },
    { columns: [{ id: 7, title: 'Neu', cards: [oven] }, columns([], []).columns[1]] },
  ],
  [
    'keeps apart the items of two orders, which are both numbered from 1',
    orders,
    [
      { id: 17, items: [{ id: 1, done: true }] },
      { id: 18, items: [{ id: 2, name: 'Rad' }] },
    ],
    [
      {
        id: 17,
        items: [
          { id: 1, name: 'Ton', done: true },
          { id: 2, name: 'Glasur' },
        ],
      },
      {
        id: 18,
        items: [
          { id: 1, name: 'Ofen' },
          { id: 2, name: 'Rad' },
        ],
      },
    ],
  ],
  [
    'puts a product into the cart and leaves it in the shop',
    { products: [oven, clay], cart: [] },
    { products: [{ id: 7 }], cart: [{ id: 7, count: 2 }] },
    { products: [oven, clay], cart: [{ id: 7, count: 2 }] },
  ],
])('a merge %s', (_name, stored, given, expected) => {
  expect(merged(stored, given)?.value).toEqual(expected);
});

test('a merge that could delete an entry or take it from elsewhere is refused', () => {
  // The first guest of a party is not its first table.
  expect(() => merged({ tables: [{ id: 1 }], guests: [] }, { guests: [{ id: 1 }] })).toThrow('eigene id');
  expect(() => merged(board, { done: [{ id: 7 }] })).toThrow('seine bisherige Liste');
  // Each product has its own stock in the same shops.
  const stock = [
    {
      id: 'clay',
      shops: [
        { id: 'north', kg: 5 },
        { id: 'south', kg: 4 },
      ],
    },
    { id: 'glaze' },
  ];
  const counted = [
    { id: 'clay', shops: [{ id: 'north', kg: 3 }] },
    { id: 'glaze', shops: [{ id: 'south', kg: 6 }] },
  ];
  expect(() => merged(stock, counted)).toThrow('nenn ihn in beiden');
  expect(() => merged(board, { open: null })).toThrow('löscht keine Einträge');
  expect(() => merged(unnamed([oven], [clay]), unnamed([], [clay]))).toThrow('löscht keine Einträge');
});

test('a card is removed only if no other entry has its id', () => {
  expect(withoutInside(columns([oven, glaze], []), ['9'])).toEqual(columns([oven], []));
  expect(withoutInside(columns([oven, glaze], []), ['7'])).toBeNull();
  expect(withoutInside(board, ['7', '10'])).toBeNull();
  expect(withoutInside([oven], ['t1'])).toEqual([{ ...oven, tasks: [] }]);
  expect(withoutInside([oven], ['7', 't1'])).toBeNull();
});
