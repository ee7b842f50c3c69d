/*
 * Pins down how the XML scanner treats both regular and malformed text. Small literal inputs go
 * through one function at a time, except that the element test first strips prefixes, since
 * `elements` matches bare names. The last test runs the scanners over huge repetitive inputs and
 * checks only the time.
 */
import { expect, test } from 'vitest';
import { attr, decode, elements, first, unprefix, without } from './xml.ts';

test.each([
  ['&lt;b&GT; &#65;&#x42; &quot;&apos;&amp;lt;', '<b> AB "\'&lt;'],
  ['&constructor; &nbsp; &unfinished', '&constructor; &nbsp; &unfinished'],
  ['a&#x110000;b&#0;c\x07d\te', 'abcd\te'],
  ['&#xD83D;&#xDE00; &#xD83D;', '😀 \ufffd'],
  ['_x000D_', '_x000D_'],
])('decodes %j', (text, decoded) => {
  // Decoding is a single pass, so `&amp;lt;` ends as `&lt;` and not as `<`.
  expect(decode(text)).toBe(decoded);
});

test('decodes the escapes of SpreadsheetML on request', () => {
  // `_x005f_` becomes an underscore that is not scanned again, so `_x0041_` stays literal.
  expect(decode('a_x000A_b_x005f_x0041_', true)).toBe('a\nb_x0041_');
});

test('finds attributes with and without their prefix', () => {
  const tag = '<sheet name="A &amp; B" r:id="r1" id="2" note=\'x\'>';
  // `id` gives `r1` because the first match wins, prefixed or not.
  expect(['name', 'id', 'r:id', 'note', 'nam'].map((name) => attr(tag, name))).toEqual([
    'A & B',
    'r1',
    'r1',
    null,
    null,
  ]);
  expect(attr(`<a b="${'x'.repeat(65_537)}">`, 'b')).toBeNull();
});

test('yields elements in order, up to one that is never closed', () => {
  const xml = unprefix('<x:rows/><x:row r="a>b">1<c/></x:row><x:row/><row\n>2</row><row>3');
  expect([...elements(xml, 'row')]).toEqual([
    { tag: '<row r="a>b">', body: '1<c/>' },
    { tag: '<row/>', body: '' },
    { tag: '<row\n>', body: '2' },
  ]);
  expect(first('<row a="', 'row')).toBeUndefined();
});

test.each([
  ['1<f>a<f>b</f>c</f>2<f/>3<fg>4</fg>', '123<fg>4</fg>'],
  ['1</f>2<f a="</f>">x</f>3', '1</f>23'],
  ['1<f>2<f>3</f>4', '1'],
  ['1<f a="2', '1'],
])('cuts elements out of %j', (xml, rest) => {
  // A stray closing tag stays; an unclosed element removes everything after it.
  expect(without(xml, 'f')).toBe(rest);
});

/** A search with quadratic time would take minutes for these inputs. */
test.each(['<', '<row ', '<row>', '<row><row/>', '<c a="', "<row a='", '&#', '<a:b', '<a', '</row>', '"'])(
  'scans 10 MB of %j in linear time',
  (piece) => {
    const xml = Buffer.from(piece.repeat(10_000_000 / piece.length)).toString();
    const begun = performance.now();
    decode(xml, true);
    unprefix(xml);
    attr(xml, 'r');
    attr(xml, 'r:id');
    // The generator is lazy, so only looping over it makes it scan.
    for (const _ of elements(xml, 'row'));
    without(xml, 'row');
    expect(performance.now() - begun).toBeLessThan(10_000);
  },
);
