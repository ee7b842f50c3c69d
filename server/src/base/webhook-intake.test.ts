/*
 * Follows a webhook call from its token to the quoted body. Tokens are created, matched by hash
 * and decrypted again. Bodies go from raw bytes through `bodyText` to `readBody`, whose result
 * `excerpt` shortens together with the raw text. Several cases use input that a sender could
 * choose freely, such as extreme nesting or odd field names.
 */
import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  bodyText,
  deeperThan,
  excerpt,
  hookTokenMatches,
  mimeOf,
  newHookToken,
  openHookToken,
  readBody,
} from './webhook-intake.ts';

/**
 * 100,000 nested lists in 200,000 characters, which is deep enough to make `JSON.stringify` fail.
 */
const DEEP = '['.repeat(100_000) + ']'.repeat(100_000);

test('a token matches its own webhook, and can be decrypted only with the key that encrypted it', () => {
  const key = randomBytes(32);
  const [one, other] = [newHookToken(key), newHookToken(key)];
  // 24 random bytes give exactly 32 base64url characters, without padding.
  expect(one.token).toMatch(/^[\w-]{32}$/);
  expect(JSON.stringify([one.hash, one.sealed])).not.toContain(one.token);
  expect(hookTokenMatches(one.hash, one.token)).toBe(true);
  for (const [hash, token] of [
    [other.hash, one.token],
    [null, one.token],
    [one.hash, ''],
  ]) {
    expect(hookTokenMatches(hash, token)).toBe(false);
  }
  expect(openHookToken(key, one.sealed)).toBe(one.token);
  // The first two return early, "{" fails as JSON, and "{}" parses but holds nothing to decrypt.
  for (const sealed of [null, '', '{', '{}']) expect(openHookToken(key, sealed)).toBeNull();
  expect(openHookToken(randomBytes(32), one.sealed)).toBeNull();
});

test('a body is parsed by its content, whatever its content type says', () => {
  const form = 'application/x-www-form-urlencoded';
  // `payload` replaces the whole form only if it parses as JSON. A JSON null counts as parsed, so
  // the field `a` beside it is dropped, while "kaputt" stays an ordinary field.
  const cases: [string, string | undefined, unknown][] = [
    [' \n', 'application/json', null],
    ['{"x":1}', 'text/plain', { x: 1 }],
    [' [1] ', undefined, [1]],
    ['7', 'application/vnd.x+JSON', 7],
    ['{kaputt', 'application/json', '{kaputt'],
    [' Hallo ', undefined, 'Hallo'],
    ['a=1&a=2&b=3', form, { a: ['1', '2'], b: '3' }],
    ['payload=%7B%22x%22%3A1%7D', form, { x: 1 }],
    ['payload=null&a=1', form, null],
    ['payload=kaputt', form, { payload: 'kaputt' }],
    ['name=J%FCrgen+Gro%DF&preis=%80+5', form, { name: 'Jürgen Groß', preis: '€ 5' }],
    ['name=J%C3%BCrgen&ort=K%c3%b6ln', form, { name: 'Jürgen', ort: 'Köln' }],
  ];
  // The text is part of both sides so that a failure shows which case it was.
  for (const [text, type, value] of cases) expect([text, readBody(text, type)]).toEqual([text, value]);
  // Field names such as `__proto__` must neither disappear nor change the object's prototype.
  const hostile = readBody('__proto__=x&payload=', form);
  // Compared as entries, because `__proto__` in an object literal would not create a field of that
  // name.
  expect(Object.entries(hostile as object)).toEqual([
    ['__proto__', 'x'],
    ['payload', ''],
  ]);
});

test('a form that a website sends with a script is parsed like any other form', async () => {
  const form = new FormData();
  const values = [
    ['name', 'Jürgen "Jo" Groß'],
    ['notiz', 'Bremse\r\n\r\nLicht'],
    ['tag', 'Mo'],
    ['tag', 'Di'],
    ['leer', ''],
  ] as const;
  for (const [name, value] of values) form.append(name, value);
  // `Response` writes the multipart text and chooses the boundary. `readBody` takes the separator
  // from the body's first line, not from the header.
  const sent = new Response(form);
  const type = sent.headers.get('content-type');
  const body = await sent.text();
  const read = { name: 'Jürgen "Jo" Groß', notiz: 'Bremse\r\n\r\nLicht', tag: ['Mo', 'Di'], leer: '' };
  expect(readBody(body, type)).toEqual(read);
  // Without a blank line after a part's head there are no fields, so the text itself comes back.
  expect(readBody('kaputt', type)).toBe('kaputt');
});

test('files in a form leave the other fields readable, and pictures only their names', async () => {
  const form = new FormData();
  form.append('name', 'Jürgen');
  // The zero byte among these marks the file as no text, so only its name is kept.
  form.append('foto', new File([Buffer.from('ffd8ffe000104a46', 'hex')], 'Straße.jpg'));
  // On Windows, spreadsheet programs save lists in that system's encoding.
  form.append('möbel', new File([Buffer.from('Stühle;2\r\n', 'latin1')], 'liste.csv'));
  form.append('ort', 'Köln');
  const sent = new Response(form);
  const type = sent.headers.get('content-type');
  // Passes on the raw bytes, because `text()` would decode everything as UTF-8 and lose the "ü" of
  // the Latin-1 file.
  const text = bodyText(Buffer.from(await sent.arrayBuffer()), type);
  const foto = 'Straße.jpg (Datei nicht gespeichert)';
  expect(readBody(text, type)).toEqual({ name: 'Jürgen', foto, möbel: 'Stühle;2\r\n', ort: 'Köln' });
});

test('a very deep body can be measured and quoted without recursion', () => {
  expect([deeperThan({}, 0), deeperThan({}, 1), deeperThan('x', 0), deeperThan(null, 0)]).toEqual([
    true,
    false,
    false,
    false,
  ]);
  // Each repetition adds an object and a list, so `levels` must be even, and 66 is the next depth
  // after 64.
  const nested = (levels: number) => JSON.parse('{"a":['.repeat(levels / 2) + ']}'.repeat(levels / 2));
  expect([deeperThan(nested(64), 64), deeperThan(nested(66), 64)]).toEqual([false, true]);
  const deep = readBody(DEEP, 'application/json');
  expect([deeperThan(deep, 64), deeperThan(deep, 100_000)]).toEqual([true, false]);
  // `JSON.stringify` cannot handle this depth, so the quote is cut from the raw text instead.
  expect(excerpt(deep, DEEP, 3, 200_000)).toBe('[[[\n… (gekürzt, 200000 Bytes insgesamt)');
});

test('a quoted body is compact, and a shortened one mentions its size', () => {
  // Objects are written anew without spaces, whereas a text body is quoted exactly as it arrived.
  expect(excerpt({ a: [1, 2] }, '{ "a": [1, 2] }', 100, 15)).toBe('{"a":[1,2]}');
  expect(excerpt('Hallo', ' Hallo ', 100, 7)).toBe(' Hallo ');
  expect(excerpt('x', 'x'.repeat(5000), 2000, 5000)).toBe(
    `${'x'.repeat(2000)}\n… (gekürzt, 5000 Bytes insgesamt)`,
  );
  // The text is never cut in the middle of a surrogate pair.
  expect(excerpt('x', 'ab😀', 3, 6)).toBe('ab\n… (gekürzt, 6 Bytes insgesamt)');
});

// The match must begin at the first character, so a leading space gives null, and it ends before a
// quotation mark.
test('the media type is taken from a header without its parameters', () => {
  const types = ['application/json; charset=utf-8', 'text/plain">', ' text/plain', '', undefined];
  expect(types.map(mimeOf)).toEqual(['application/json', 'text/plain', null, null, null]);
});
