import { expect, test } from 'vitest';
import { address, inputRecipients } from './mail-recipients.ts';

test('finds every address, no matter what the field is called', () => {
  const input = {
    to: 'Ada <Ada@Example.com>, bo@example.com; cy@example.com',
    body: 'Grüße, signatur@example.com',
    from: 'me@example.com',
    threadId: '<id@mail.example.com>',
    bcc_list: ['dee@example.com', 'ada@example.com'],
    message: { body: 'egal@example.com', recipients: [{ mail: 'eve@example.com' }] },
    sender: ['fay@example.com'],
  };
  expect(inputRecipients(input)).toEqual(
    ['ada', 'bo', 'cy', 'dee', 'eve', 'fay'].map((name) => `${name}@example.com`),
  );
  expect(inputRecipients({ to: ['a@b.de_c@d.com'] })).toEqual(['a@b.de', '_c@d.com']);
  expect(inputRecipients(null)).toEqual([]);
});

test('finds addresses in every notation, but no prices or links', () => {
  const bcc = ['eve!@böse.de', '"eve"@evil.com', 'eve @evil.com', 'eve@ evil.com', 'jürgen@müller.de'];
  expect(inputRecipients({ message: { bcc } })).toEqual([
    '@böse.de',
    '@evil.com',
    '@ evil.com',
    'jürgen@müller.de',
  ]);
  expect(inputRecipients({ subject: '3 @ 12.50 EUR, @max, https://example.com/@max/a.html' })).toEqual([]);
});

test('searches at most seven levels', () => {
  const nested = (levels: number) => {
    let value: unknown = 'a@example.com';
    for (let level = 0; level < levels; level += 1) value = [value];
    return value;
  };
  expect(inputRecipients(nested(6))).toEqual(['a@example.com']);
  expect(inputRecipients(nested(7))).toEqual([]);
});

test('searches a long text in linear time', () => {
  expect(inputRecipients({ data: `${'a'.repeat(1_000_000)} a@b@c.de` })).toEqual(['b@c.de']);
  expect(inputRecipients({ data: `a@${'a.'.repeat(500_000)}${'@'.repeat(500_000)}` })).toEqual([]);
});

test('extracts the bare address from an entry', () => {
  expect(address(' "Ada" <Ada@Example.com> ')).toBe('ada@example.com');
  expect(address(' Ada@Example.com')).toBe('ada@example.com');
  expect(address('a < b@example.com')).toBe('a < b@example.com');
});
