/*
 * Checks how an agent's `remove`, `merge` and `append` calls change nested entries of a dataset
 * that people also write. Both tables pass their rows to `change`, which stores a starting value,
 * sends the calls one after another and returns the joined answers with the final value. The first
 * table expects every call to be accepted and compares the whole dataset, so side effects on
 * neighbouring entries show up too. The second expects a refusal with a certain reason and an
 * unchanged dataset. The fixtures are shared between rows, so no test may alter them.
 */
import { expect, test } from 'vitest';
import { wakeScene } from '../testing.ts';

/**
 * The id is a number here, but a row removes it as '7', so ids have to match as text. The task has
 * an id of its own: merging `{ id: 't1', done: true }` must keep its text.
 */
const oven = { id: 7, title: 'Ofen', price: 49.9, tasks: [{ id: 't1', text: 'Bestellen' }] };
const clay = { id: 8, title: 'Ton', price: 5 };
const glaze = { id: 9, title: 'Glasur', price: 12 };
const board = { open: [oven, clay, glaze], done: [] };
/** Columns and cards may have the same numbers as ids. */
const columns = (open: unknown[], done: unknown[]) => [
  { id: 7, title: 'Offen', cards: open },
  { id: 8, title: 'Fertig', cards: done },
];
/**
 * Without ids, a column can only be addressed by its place, as in `x.columns.0.cards`.
 */
const unnamed = (open: unknown[], done: unknown[]) => ({
  columns: [
    { title: 'Offen', cards: open },
    { title: 'Fertig', cards: done },
  ],
});
/**
 * Ada appears in `rota` with `from: 8` on one day and `from: 9` on another, so moving her by id
 * must touch only the day named in the path. The key 'Mo 11.1.' contains dots itself, so a path
 * can't simply be split at each dot.
 */
const [ada, tom, eva] = [{ id: 'ada', from: 8 }, { id: 'tom' }, { id: 'eva', from: 12 }];
/** Several people work on several days. */
const rota = { 'Mo 11.1.': [ada, tom], di: [eva, tom], mi: [{ id: 'ada', from: 9 }] };
/**
 * Item ids are unique only within their order: both orders have an item 1, and order 18 can get an
 * item 2 although order 17 has one.
 */
const orders = [
  { id: 17, items: [{ id: 1, name: 'Ton' }, { id: 2 }] },
  { id: 18, items: [{ id: 1, name: 'Ofen' }] },
];
/**
 * Includes order 17 as it was, so a change that reaches its items fails the comparison.
 */
const order18 = (...items: unknown[]) => [orders[0], { id: 18, items }];

/**
 * With `to`, a `remove` becomes a move to that list. The `rev` values in the rows count the stored
 * value as 1 and each call as one more, hence 3 in a third call.
 */
type Call = [name: string, op: string, value: unknown, more?: { to?: string; rev?: number }];

/** Lets an agent change the dataset `x` of a page on which people write, too. Returns the answers and the value. */
async function change(stored: unknown, ...calls: Call[]) {
  const { live, ada: agent, chat, edit } = wakeScene({ datasets: { x: { writable: 'user' }, other: {} } });
  edit('x', stored);
  const answers: string[] = [];
  for (const [name, op, value, more] of calls) {
    const args = { id: 'art_1', name, op, value, ...more };
    // Awaited one by one, because later calls build on earlier ones: a card is moved to
    // `x.columns.1.cards` first and then merged there.
    const answer = await live.tool(agent, chat.id).handler(args, { signal: new AbortController().signal });
    // A refusal arrives as an answer and not as an exception, so the tests look for its text.
    answers.push(String(answer));
  }
  return { answers: answers.join('\n'), x: live.values('art_1').x };
}

test.each<[string, unknown, Call[], unknown]>([
  [
    'moves a card with its price and tasks, and changes it meanwhile',
    board,
    [['x.open', 'remove', { id: '7', by: 'Mia' }, { to: 'x.done' }]],
    { open: [clay, glaze], done: [{ ...oven, by: 'Mia' }] },
  ],
  [
    'moves a card between columns with the same ids as cards',
    columns([oven, clay], [glaze]),
    [['x.7.cards', 'remove', 8, { to: 'x.8.cards' }]],
    columns([oven], [glaze, clay]),
  ],
  [
    'moves and changes cards in columns without ids',
    unnamed([oven, clay], []),
    [
      ['x.columns.0.cards', 'remove', [7], { to: 'x.columns.1.cards' }],
      ['x.columns.1.cards', 'merge', { id: 7, price: 5 }],
    ],
    unnamed([clay], [{ ...oven, price: 5 }]),
  ],
  [
    'swaps two people on a rota',
    rota,
    [
      ['x.Mo 11.1.', 'remove', 'ada', { to: 'x.di' }],
      ['x.di', 'remove', 'eva', { to: 'x.Mo 11.1.' }],
    ],
    { ...rota, 'Mo 11.1.': [tom, eva], di: [tom, ada] },
  ],
  [
    'adds somebody to a day who also works on others',
    rota,
    [['x.mi', 'append', tom]],
    { ...rota, mi: [...rota.mi, tom] },
  ],
  [
    'plans another week with the same people',
    rota,
    [['x', 'merge', { 'Mo 18.1.': [ada], 'Di 19.1.': [tom] }, { rev: 1 }]],
    { ...rota, 'Mo 18.1.': [ada], 'Di 19.1.': [tom] },
  ],
  [
    'ticks off one task of one card, and adds another one',
    board,
    [
      ['x', 'merge', { open: [{ id: 7, tasks: [{ id: 't1', done: true }] }] }],
      ['x.open.7.tasks', 'append', { id: 't2' }],
      ['x.open', 'merge', { id: 8, tasks: [{ id: 't1' }] }, { rev: 3 }],
    ],
    {
      open: [
        { ...oven, tasks: [{ ...oven.tasks[0], done: true }, { id: 't2' }] },
        { ...clay, tasks: [{ id: 't1' }] },
        glaze,
      ],
      done: [],
    },
  ],
  [
    'changes one item of an order',
    orders,
    [['x', 'merge', [{ id: 18, items: [{ id: 1, count: 2 }] }]]],
    order18({ id: 1, name: 'Ofen', count: 2 }),
  ],
  [
    'adds and deletes an item of an order, whose number those of other orders have, too',
    orders,
    [
      ['x.18.items', 'append', { id: 2, name: 'Rad' }],
      ['x.18.items', 'remove', 1],
    ],
    order18({ id: 2, name: 'Rad' }),
  ],
  [
    'deletes nothing that a merge gives as empty, and keeps the order',
    board,
    [['x', 'merge', { open: [{ id: 9, price: 13 }, { id: 7 }], done: [] }]],
    { open: [oven, clay, { ...glaze, price: 13 }], done: [] },
  ],
])('an agent %s', async (_name, stored, calls, expected) => {
  const { answers, x } = await change(stored, ...calls);
  // Covers the answers of all calls, and comes before the comparison so that a failure shows the
  // reason for the refusal.
  expect(answers).not.toContain('Nicht gespeichert');
  expect(x).toEqual(expected);
});

test.each<[string, unknown, Call, string]>([
  ['as a merge', board, ['x', 'merge', { open: [], done: [{ id: 7 }] }], '(to: "x.done")'],
  [
    'into a list that has it',
    rota,
    ['x.di', 'remove', 'tom', { to: 'x.Mo 11.1.' }],
    'gibt es schon Einträge',
  ],
  ['from a list that lacks it', board, ['x.done', 'remove', 7, { to: 'x.open' }], 'fehlt ein Eintrag'],
  [
    'into an entry that is gone',
    columns([oven], []),
    ['x.7.cards', 'remove', 7, { to: 'x.9.cards' }],
    'gibt es dort',
  ],
  ['of an unknown column', board, ['x', 'remove', 7, { to: 'other' }], 'Nenn auch die Liste darin'],
  ['with its column', columns([oven], []), ['x', 'remove', { id: 7, cards: [{ id: 7 }] }], 'nur die ids'],
  ['that would be replaced', unnamed([oven], []), ['x', 'merge', unnamed([], [oven])], 'merge löscht keine'],
  ['with all others', board, ['x', 'merge', { open: null }], 'merge löscht keine'],
  [
    'that has taken the place of another one',
    [{ name: 'Ada' }],
    ['x.0', 'merge', { name: 'Tom' }],
    'gib rev an',
  ],
])('an agent moves, adds or deletes no entry %s', async (_name, stored, call, refusal) => {
  const { answers, x } = await change(stored, call);
  // The pattern is anchored to the start of the joined text, which is enough because each row here
  // has a single call.
  expect(answers).toMatch(/^Nicht gespeichert/);
  expect(answers).toContain(refusal);
  // A refused move must not have taken the entry out of its old list either.
  expect(x).toEqual(stored);
});
