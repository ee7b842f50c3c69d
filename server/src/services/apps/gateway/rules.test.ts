/*
 * Pins down the gateway's rules that need no server: names, the cap on results, what a tool's
 * schema says about URLs, amounts and fixed inputs, and files in URL fields. Many cases sit right
 * at a limit or pair an accepted wording with a similar one that must not count. The tests share
 * no state. Those for files use a `resolver` in place of the disk, and the last one plans before
 * it embeds, because embedding needs the planned files.
 */
import { createHash } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { gatewayNameOf, slugOf } from './names.ts';
import { truncateResult } from './result.ts';
import { amountUnit, safeSchema, sourceInputProblem, urlFields } from './schema.ts';
import type { UrlFileResolver } from './types.ts';
import { embedFiles, planFiles } from './url-files.ts';

test('a gateway name has only safe characters, at most 53 of them, and keeps its slug', () => {
  // The emoji is two UTF-16 units, so it becomes two underscores.
  expect(gatewayNameOf('gmail-arbeit', '_a.b c😀')).toBe('gmail-arbeit___a_b_c__');
  expect(slugOf('gmail-arbeit___a_b_c__')).toBe('gmail-arbeit');
  // `s__` and 50 characters make exactly 53 and stay whole. With 51, the first 46 characters
  // remain (`s__` and 43 x), followed by `_` and six hash digits, which is 53 again.
  expect(gatewayNameOf('s', 'x'.repeat(50))).toBe(`s__${'x'.repeat(50)}`);
  const long = gatewayNameOf('s', 'x'.repeat(51));
  expect(long).toMatch(/^s__x{43}_[0-9a-f]{6}$/);
  // The hash covers the whole name, so two names with the same first 46 characters still differ.
  expect(gatewayNameOf('s', 'x'.repeat(52))).not.toBe(long);
});

test('a result is capped at 100,000 characters over all blocks, and other blocks stay', () => {
  const text = (value: string) => ({ type: 'text', text: value });
  const image = { type: 'image', data: 'AA==', mimeType: 'image/png' };
  // After 99,997 characters 3 are left: `b` and one emoji of two units. The next text is dropped,
  // since the cut block has used up the rest, but the image after it stays.
  const content = [text(''), text('a'.repeat(99_997)), text('b😀😀'), text('b'), image];
  expect(truncateResult({ content, isError: true, structuredContent: { n: 1 } })).toEqual({
    content: [content[1], text('b😀\n… (gekürzt)'), image],
    isError: true,
    structuredContent: { n: 1 },
  });
  expect(truncateResult({ content: [text('')], structuredContent: null })).toEqual({
    content: [text('(leer)')],
  });
});

test('URL fields are text fields with a URL format or a name that ends in url', () => {
  const properties = {
    imageUrl: { type: 'string' },
    count_url: { type: 'integer' },
    data: { type: ['string', 'null'], format: 'uri' },
    mask: { anyOf: [{ type: 'string', format: 'url' }, null] },
    prompt: { type: 'string' },
    broken_url: true,
  };
  expect(urlFields({ properties })).toEqual(['imageUrl', 'data', 'mask']);
  expect(urlFields(safeSchema(JSON.stringify({ type: 'array', properties })))).toEqual([]);
});

test('an amount is in cents if its name or description says so', () => {
  const properties = {
    amount: { type: 'integer', description: 'Amount in the smallest currency unit' },
    total: { type: 'number', description: 'In euros, not in cents' },
    payments: { type: 'array', items: { properties: { fee: { description: 'In cents' } } } },
  };
  const schema = { type: 'object', properties };
  const inCents = (names: string[]) => names.filter((name) => amountUnit(schema, name) === 'Cent');
  // `fee` lies within the items of an array, and the names from `price_cents` on are not in the
  // schema at all, so there the name alone decides.
  const names = ['amount', 'fee', 'price_cents', 'amountInCents', 'amount_minor', 'minor_units'];
  expect(inCents(names)).toEqual(names);
  expect(inCents(['total', 'x', 'discount_per_cent', 'minor_version', 'smallest_size'])).toEqual([]);
});

test("an amount is in cents if the tool's own description says so in the argument's line or sentence", () => {
  // The first sentence speaks of cents without naming an argument, so `total` gets no unit from
  // it; `fee` has a line of its own.
  const about =
    'Refund a charge in cents.\n\nArgs:\n    amount (int): Amount in cents\n    - `fee`: in euros';
  const schema = { properties: { amount: { type: 'integer' }, fee: {}, total: {} } };
  expect(['amount', 'fee', 'total'].map((name) => amountUnit(schema, name, about))).toEqual([
    'Cent',
    undefined,
    undefined,
  ]);
  expect(amountUnit(schema, 'amount', 'Refunds a payment. Amount in cents.')).toBe('Cent');
});

// Cents must be the unit itself: a ban on them, a rounding step or cents beside euros does not
// count, while `not in euros` after them does no harm.
test.each([
  ['Amount in cents, not in euros', 'Cent'],
  ['Betrag in Cent (nicht in Euro)', 'Cent'],
  ['In the smallest currency unit, no decimals', 'Cent'],
  ['Betrag in der kleinsten Währungseinheit', 'Cent'],
  ['Price (cents)', 'Cent'],
  ['Amount, in the lowest denomination for the currency (e.g. pence in GBP, cents in EUR).', 'Cent'],
  ['Betrag in ct', 'Cent'],
  ['Amount in US cents', 'Cent'],
  ['Integer cents', 'Cent'],
  ['Amount to charge (integer, cents)', 'Cent'],
  ['Cent-Betrag der Zahlung', 'Cent'],
  ['In euros. Do not use cents', undefined],
  ['The lowest unit price to offer', undefined],
  ['In dollars and cents, such as 12.50', undefined],
  ['Betrag in Euro, auf den Cent genau', undefined],
  ['Amount in euros, rounded to the nearest cent', undefined],
  ['In Euro mit Cent, zum Beispiel 12.50', undefined],
])('the unit of an amount with the description "%s" is %s', (description, unit) => {
  expect(amountUnit({ properties: { amount: { description } } }, 'amount')).toBe(unit);
});

// `constructor` is missing although `{}` inherits one, so only own fields count. Nothing is
// converted: the text "5" is no integer, and the text "1" is not the number 1 of the enum.
test.each([
  [{ required: ['query', 'constructor', 5] }, {}, 'Es fehlt: query, constructor.'],
  [{ additionalProperties: false }, { limit: 1 }, 'Unbekannte Felder: limit (erlaubt: keine).'],
  [{ properties: { limit: { type: 'number' } } }, { limit: 5, other: 1 }, null],
  [
    { properties: { limit: { type: ['integer', 'null'] } } },
    { limit: '5' },
    'limit muss integer oder null sein, ist string.',
  ],
  [{ properties: { sort: { enum: ['up', 1] } } }, { sort: '1' }, 'sort ist einer von "up", 1.'],
])('the schema %j and the fixed input %j give %s', (schema, input, problem) => {
  expect(sourceInputProblem(schema, input)).toBe(problem);
});

describe('files in URL fields', () => {
  const FIELDS = ['a', 'b', 'c', 'd', 'e'];
  // `size` can be given apart from the content, which lets three files of 9 MB exceed the limit
  // with three bytes each.
  const resolver =
    (content = 'PNG', size = content.length): UrlFileResolver =>
    (value) => {
      // Null means that the value names no file, so it stays in the input as it is.
      if (value.startsWith('https:')) return null;
      if (value.startsWith('/')) return { error: 'außerhalb' };
      const sha256 = createHash('sha256').update(content).digest('hex');
      return {
        file: { path: `/run/${value}`, name: value, mime: 'image/png', size, sha256 },
        data: Buffer.from(content),
      };
    };
  const inputWith = (count: number) =>
    Object.fromEntries(FIELDS.slice(0, count).map((field) => [field, 'x.png']));

  test.each([
    [inputWith(5), 1, 'Höchstens 4 Dateien je Aufruf — nichts gesendet.'],
    [inputWith(3), 9 * 1024 * 1024, 'Die Dateien sind zusammen größer als 25,0 MB — nichts gesendet.'],
    [{ a: 'x.png', b: '/etc/passwd' }, 1, 'außerhalb'],
  ])('planning refuses %j with %d bytes each', (input, size, error) => {
    expect(planFiles(input, FIELDS, resolver('PNG', size))).toEqual({ error });
  });

  test('only a file with the approved field, path and content is embedded', () => {
    const input = { a: 'x.png', b: 'https://example.com/y.png', c: 5, other: 'x.png' };
    const planned = planFiles(input, FIELDS, resolver());
    const bound = 'files' in planned ? planned.files : [];
    expect(embedFiles(input, FIELDS, bound, resolver())).toEqual({
      input: { ...input, a: 'data:image/png;base64,UE5H' },
      names: ['x.png'],
    });
    const notBound = { error: expect.stringContaining('war bei der Freigabe nicht dabei') };
    // The file was approved for `a` only, so it is refused in `b`; null in place of the approved
    // files refuses it, too.
    expect(embedFiles({ b: 'x.png' }, FIELDS, bound, resolver())).toEqual(notBound);
    expect(embedFiles(input, FIELDS, null, resolver())).toEqual(notBound);
    // `GIF` is as long as `PNG`, so size, path and field still match and only the hash tells the
    // change.
    expect(embedFiles(input, FIELDS, bound, resolver('GIF'))).toEqual({
      error: expect.stringContaining('hat sich seit der Freigabe geändert'),
    });
  });
});
