/*
 * Checks how trigger conditions read and compare JSON values, how the firing of a rule is put into
 * words, how a value is taken from a tool's answer, and how a change is described or its lost
 * parts are found. The tests hand plain values to the functions and compare the exact results, so
 * they share no state. Several fixtures carry a long text on purpose: up to 80 characters of JSON
 * a changed field is shown whole, and beyond that a list or an object is described from inside.
 */
import type { LiveRuleWhen } from '@norv/shared/records/live';
import { expect, test } from 'vitest';
import { appValue } from './app-value.ts';
import { describeChange, lostParts } from './change.ts';
import { evaluateCondition, pathValue, triggerKind, triggerWhenText } from './conditions.ts';

test('a path can read own fields and lengths, but no inherited properties', () => {
  const value = { items: [{ title: 'Eins' }] };
  const at = (path: string) => pathValue(value, path);
  // An array has `length` as an own property, while the length of a string is a case of its own in
  // `pathValue`. An empty path has no part to follow and gives the value itself.
  expect([at(''), at('items.length'), at('items.0.title'), at('items.0.title.length')]).toEqual([
    value,
    1,
    'Eins',
    4,
  ]);
  // A string answers to no part but `length`, so its character at 0 stays out of reach.
  expect([at('constructor'), at('items.0.title.0'), at('a.b')]).toEqual([undefined, undefined, undefined]);
});

// Plain numbers are tried first, so "21.375" stays below 30, and "12.500,00 €" falls through to
// the reading of amounts. Null and true become NaN, for which `>` and `<=` are both false. `==`
// compares JSON texts, so the order of keys counts.
test.each([
  [12, '>', 10, true],
  ['12', '>', 10, true],
  ['12.500,00 €', '>', 10_000, true],
  ['21.375', '>', 30, false],
  [null, '>', -1, false],
  [null, '<=', 0, false],
  [true, '>=', 1, false],
  [{}, 'empty', undefined, true],
  [undefined, 'empty', undefined, true],
  [0, 'empty', undefined, false],
  [false, 'notEmpty', undefined, true],
  [{ a: 1, b: 2 }, '==', { b: 2, a: 1 }, false],
  [[{ a: 1 }], 'contains', { a: 1 }, true],
  ['Rechnung 7', 'contains', 7, true],
  [7, 'contains', 7, false],
] as const)('%o %s %o is %s', (value, op, expected, result) => {
  expect(evaluateCondition(value, { op, value: expected })).toBe(result);
});

test('the length of a list counts an order once that a shop has sent several times', () => {
  // The ids 17 and "17" count as one, but equal entries without an id count singly: 1 + 2 + 2 = 5,
  // where the array's own length is 6.
  const sent = [{ id: 17 }, { name: 'Ohne id' }, { name: 'Ohne id' }, { id: '17', status: 'bezahlt' }, 5, 5];
  const holds = (value: number) => evaluateCondition(sent, { path: 'length', op: '==', value });
  expect([holds(6), holds(5)]).toEqual([false, true]);
});

// A rule with `red` names a dataset too, so its kind must be settled before the fallback to a
// condition. A schedule that cannot be parsed is shown as it was written.
test.each<[LiveRuleWhen, string, string]>([
  [{ schedule: 'jeden Tag um 7' }, 'schedule', 'täglich 07:00'],
  [{ schedule: 'irgendwann' }, 'schedule', 'irgendwann'],
  [{ task: {} }, 'task', 'wenn ein Auftrag fertig ist'],
  [
    { task: { agent: 'a', project: 'p' } },
    'task',
    'wenn ein Auftrag von agent:a im Projekt project:p fertig ist',
  ],
  [{ dataset: 'x', red: true }, 'red', 'wenn x rot wird (Fehler oder überfällig)'],
  [{ dataset: 'x', path: 'y', op: 'notEmpty' }, 'condition', 'wenn x.y nicht mehr leer ist'],
  [{ dataset: 'x', op: '==', value: 'ja' }, 'condition', 'wenn x == "ja"'],
])('names when %o fires', (when, kind, text) => {
  expect([triggerKind(when), triggerWhenText(when, (of, id) => `${of}:${id}`)]).toEqual([kind, text]);
});

test('describes a change by entries, fields or whole values', () => {
  const before: object[] = [
    { id: 1, title: 'Miete', done: false },
    { id: 2, name: 'Strom' },
  ];
  const after: object[] = [
    { id: 3, constructor: 1 },
    { id: 1, title: 'Miete', done: true },
  ];
  expect(describeChange(before, after)).toBe(
    '+ id 3 neu: {"id":3,"constructor":1}\n~ „Miete“ (id 1): done false → true\n- „Strom“ (id 2) entfernt',
  );
  // Reordering changes the JSON, so the result is not null, but each entry finds its equal and
  // leaves no line.
  expect(describeChange(before, [...before].reverse())).toBe('');
  expect(describeChange(undefined, null)).toBeNull();
  // Objects inherit `toString`, so the old value must be read as an own field to come out as null.
  // The 80 characters kept are the opening quote and 79 of the text.
  expect(describeChange({ a: 1 }, { a: 1, toString: 'x'.repeat(90) })).toBe(
    `toString null → "${'x'.repeat(79)}…`,
  );
  expect(describeChange([1], [2])).toBe('[1] → [2]');
  // Of 45 lines the first 40 stay, f0 to f39, and one more line counts the other 5.
  const many = Object.fromEntries(Array.from({ length: 45 }, (_, i) => [`f${i}`, i]));
  expect(describeChange({}, many)?.split('\n').slice(39)).toEqual(['f39 null → 39', '… und 5 weitere']);
});

test('a change names the card of a board or the task of a day that has changed, and its earlier value', () => {
  const [oven, clay] = [
    { id: 1, title: 'Ofen', price: 49.9, note: 'x'.repeat(90) },
    { id: 2, title: 'Ton' },
  ];
  const board = (open: object[], done: object[]) => ({
    columns: [
      { id: 'a', cards: open },
      { id: 'b', cards: done },
    ],
  });
  expect(describeChange(board([oven], []), board([{ ...oven, price: 5 }], [clay]))).toBe(
    'columns (~ id a: cards (~ „Ofen“ (id 1): price 49.9 → 5); ~ id b: cards [] → [{"id":2,"title":"Ton"}])',
  );
  expect(describeChange({ mo: [oven, clay] }, { mo: [oven] })).toBe('mo (- „Ton“ (id 2) entfernt)');
  // A moved card that has lost its price.
  const moved = { ...oven, price: undefined };
  // The card is found again by its depth and id, so the old column says that it has moved and the
  // new one adds its changes. An undefined price is described as null.
  expect(describeChange(board([oven], [clay]), board([], [clay, moved]))).toBe(
    'columns (~ id a: cards (- „Ofen“ (id 1) verschoben); ~ id b: cards (~ „Ofen“ (id 1) hierher verschoben, price 49.9 → null))',
  );
  // Forty cards give about 1200 characters for a day, so seven days would exceed the 2000 allowed
  // inside one field.
  const week = (price: number) =>
    Object.fromEntries(Array.from({ length: 7 }, (_, day) => [day, Array(40).fill({ ...oven, price })]));
  expect(describeChange({ week: week(1) }, { week: week(2) })?.length).toBeLessThan(2100);
});

// A column without an id is recognised by its other fields, so only its lost card is returned.
// Tasks that are mere texts belong to those fields, so the whole day counts as replaced. In the
// last row two equal entries have become one, and the missing one is reported as lost instead of
// moved.
test.each([
  [[{ name: 'Offen', cards: [{ id: 1 }, { id: 2 }] }], [{ name: 'Offen', cards: [{ id: 2 }] }], [{ id: 1 }]],
  [[{ day: 'Mo', tasks: ['Kasse'] }], [{ day: 'Mo', tasks: [] }], [{ day: 'Mo', tasks: ['Kasse'] }]],
  [[5], [7], [5]],
  // Ada works on several days.
  [
    { mo: [{ id: 'ada' }], di: [{ id: 'ada', from: 9 }], mi: [] },
    { mo: [], di: [{ id: 'ada', from: 9 }], mi: [{ id: 'ada' }] },
    [],
  ],
  [{ mo: [{ id: 'ada' }], di: [{ id: 'ada' }] }, { mo: [], di: [{ id: 'ada' }] }, [{ id: 'ada' }]],
])('of %j, %j lacks %j', (before, after, lost) => {
  expect(lostParts(before, after)).toEqual(lost);
});

test('a change of an order that a shop has sent several times is compared with its latest state', () => {
  const order = (id: number, status: string, more = {}) => ({ id, status, ...more });
  const sent = [order(17, 'offen'), order(17, 'bezahlt')];
  expect(describeChange(sent, [...sent, order(18, 'offen')])).toBe('+ id 18 neu: {"id":18,"status":"offen"}');
  // The third call equals the first one, but it must be compared with the merged state after the
  // second, which is "bezahlt".
  expect(describeChange(sent, [...sent, order(17, 'offen')])).toBe('~ id 17: status "bezahlt" → "offen"');
  // Shops test a webhook with a call that has no order's id.
  const tested = [{ webhook_id: '5' }, ...sent];
  expect(describeChange(tested, [...tested, order(17, 'offen')])).toBe('~ id 17: status "bezahlt" → "offen"');
  expect(describeChange(sent, tested)).toBe('+ Eintrag 1 neu: {"webhook_id":"5"}');
  const done = sent.map((entry) => ({ ...entry, done: true }));
  // Both copies were edited, so they are paired in order. Compared with the merged state, the
  // first would also seem to change its status.
  expect(describeChange(sent, done)).toBe(Array(2).fill('~ id 17: done null → true').join('\n'));
  // The shop doesn't know what people have noted. Pages still show it.
  expect(describeChange(done, [...done, order(17, 'versandt')])).toBe(
    '~ id 17: status "bezahlt" → "versandt"',
  );
  expect(describeChange([], sent)).toBe(
    '+ id 17 neu: {"id":17,"status":"offen"}\n~ id 17: status "offen" → "bezahlt"',
  );
});

test('a change names the new messages of a contact form, which have no ids', () => {
  const message = (nr: number) => ({ name: `Kunde ${nr}`, text: 'Mein Rad quietscht. '.repeat(9) });
  const [first, second] = [message(1), message(2)];
  const start = (nr: number) => `{"name":"Kunde ${nr}","text":"Mein Rad quietscht.`;
  const lines = (before: unknown, after: unknown) =>
    describeChange(before, after)
      ?.split('\n')
      .map((line) => line.replace(/(quietscht\.).*…/, '$1'));
  expect(lines(null, [first])).toEqual([`+ Eintrag 1 neu: ${start(1)}`]);
  // An old entry can be matched once, so the second copy of the first message counts as new.
  expect(lines([first], [first, second, first])).toEqual([
    `+ Eintrag 2 neu: ${start(2)}`,
    `+ Eintrag 3 neu: ${start(1)}`,
  ]);
  expect(lines([first, second], [{ ...first, done: true }, second, 'Hallo'])).toEqual([
    '~ Eintrag 1: done null → true',
    '+ Eintrag 3 neu: "Hallo"',
  ]);
  expect(lines([first, second], [second])).toEqual([`- ${start(1)} entfernt`]);
});

test('a new message is not taken for a changed one whose place it has, nor a changed one that has moved up for a new one', () => {
  const [ole, nils, ida] = ['Ole', 'Nils', 'Ida'].map((name, nr) => ({
    name,
    phone: `0151 ${nr}`,
    day: 'Mo',
  }));
  expect(describeChange([ole, nils], [ole, ida])).toBe(
    '+ Eintrag 2 neu: {"name":"Ida","phone":"0151 2","day":"Mo"}\n- {"name":"Nils","phone":"0151 1","day":"Mo"} entfernt',
  );
  // Place 2 held Nils, who is still there. The search goes on through the removed places, rejects
  // Ole, who shares one field of three, and finds Ida by her name.
  expect(describeChange([ole, nils, ida], [nils, { ...ida, called: true }])).toBe(
    '~ Eintrag 2: called null → true\n- {"name":"Ole","phone":"0151 0","day":"Mo"} entfernt',
  );
  expect(describeChange([ole, nils], [ole, { ...nils, phone: '0170', day: 'Di' }])).toBe(
    '~ Eintrag 2: phone "0151 1" → "0170", day "Mo" → "Di"',
  );
  const cut = (who: string, phone: string) => [ole, { title: 'Haarschnitt', who, phone }];
  expect(describeChange(cut('Ute', '0151'), cut('Jan', '0170'))).toMatch(
    /^\+ Eintrag 2 neu: .*Jan.*\n- .*Ute/,
  );
  // A day with nothing but a list has no plain fields to compare, and 0 of 0 counts as the same
  // entry, so the change is described inside its tasks.
  const days = (who: string) => [{ tasks: [{ id: 1, who, note: 'x'.repeat(90) }] }];
  expect(describeChange(days('Levi'), days('Jule'))).toBe('~ Eintrag 1: tasks (~ id 1: who "Levi" → "Jule")');
});

test('extracts a value from a tool’s answer', () => {
  const text = (...texts: string[]) => ({ content: texts.map((part) => ({ type: 'text', text: part })) });
  expect(appValue(text(' [1,', '2]'), 'length')).toMatchObject({ ok: true, value: 2 });
  expect(appValue(text('1,2'), null)).toMatchObject({ ok: true, value: '1,2' });
  // Structured content takes precedence over the text, and a null found at the path is a value,
  // not a miss.
  expect(appValue({ structuredContent: { a: null }, ...text('x') }, 'a')).toMatchObject({
    ok: true,
    value: null,
  });
  expect(appValue(text('{"a":1}'), 'b')).toEqual({
    ok: false,
    error: 'pick „b“ trifft in der Antwort nichts.',
    raw: { a: 1 },
  });
  // The limit counts bytes: 500,000 times "ä" is 1,000,000 bytes in UTF-8, and the quotes of the
  // JSON text exceed it.
  expect(appValue(text('ä'.repeat(500_000)), null)).toMatchObject({
    ok: false,
    error: expect.stringContaining('(1000 kB, max. 1 MB)'),
  });
  expect(appValue(text('x'.repeat(4_000_001)), null)).toMatchObject({
    ok: false,
    error: expect.stringContaining('mit engerer Eingabe'),
  });
});
