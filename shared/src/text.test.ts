/*
 * Checks the text helpers at the edges where they could break a text: inside a surrogate pair, at
 * invisible characters, and where escaping or unescaping depends on what else the text contains.
 * Several tests call the same pattern twice, because a pattern that keeps state between calls
 * would answer differently the second time.
 */
import { describe, expect, test } from 'vitest';
import {
  cleanName,
  cut,
  endOf,
  escapeHtml,
  INVISIBLE,
  isSingleEmoji,
  LINE_MAX,
  ofAgent,
  singleLine,
  theAgent,
  unescapeNewlines,
  unsafeName,
  visible,
} from './text.ts';

// "a😀b" has four code units, since the emoji takes two. A cut after 2 would keep only its first
// half, so the result falls back to "a".
test.each([
  ['Hallo', 10, 'Hallo'],
  ['Hallo', 5, 'Hallo'],
  ['Hallo', 2, 'Ha'],
  ['a😀b', 2, 'a'],
  ['a😀b', 3, 'a😀'],
  ['😀', 1, ''],
  ['😀', 0, ''],
  ['abc', -1, ''],
])('%s cut to %d units is whole', (text, units, expected) => {
  expect(cut(text, units)).toBe(expected);
});

// The "…" is not counted in the length. The last 2 units of "a😀b" begin with half an emoji, which
// is dropped, so only "b" follows.
test.each([
  ['Hallo', 5, 'Hallo'],
  ['Hallo', 2, '…lo'],
  ['a😀b', 2, '…b'],
  ['a😀b', 3, '…😀b'],
])('of %s, the last %d units are whole', (text, length, expected) => {
  expect(endOf(text, length)).toBe(expected);
});

test('only the CEO has an article', () => {
  const forms = (name: string) => [
    ofAgent(name),
    ofAgent(name, 'start'),
    theAgent(name),
    theAgent(name, 'start'),
    theAgent(name, 'accusative'),
    theAgent(name, 'dative'),
  ];
  expect(forms('Lukas')).toEqual(['von Lukas', 'Von Lukas', 'Lukas', 'Lukas', 'Lukas', 'Lukas']);
  expect(forms('CEO')).toEqual(['vom CEO', 'Vom CEO', 'der CEO', 'Der CEO', 'den CEO', 'dem CEO']);
});

test('a text becomes one line, and one of megabytes is cut first', () => {
  expect(singleLine(' a\n\tb  c ')).toBe('a b c');
  // This makes 3 million characters, which must be cut to `LINE_MAX` before the white space is
  // replaced.
  expect(singleLine('- a\n'.repeat(750_000)).length).toBeLessThanOrEqual(LINE_MAX);
});

describe('names', () => {
  // The joiner U+200D and the soft hyphen are allowed in names, while variation selectors and tag
  // characters are not.
  test.each([
    ['👩\u200D👩 Team', false],
    ['weiches\u00ADTrennen', false],
    ['Projekt\u200B', true],
    ['\u202Egpj.exe', true],
    ['\uFEFFName', true],
    ['zwei\nZeilen', true],
    ['Tab\there', true],
    ['Tags\u{E0041}', true],
    ['Herz\uFE0F', true],
    ['Variante\u{E0100}', true],
  ])('%j is unsafe: %s', (name, unsafe) => {
    expect(unsafeName(name)).toBe(unsafe);
    // Repeated on purpose: with the `g` flag, `test` would continue from `lastIndex` and could
    // miss the character.
    expect(unsafeName(name)).toBe(unsafe);
    expect(cleanName(name) === name).toBe(!unsafe);
    expect(unsafeName(cleanName(name))).toBe(false);
  });

  test('a name that consists of unsafe characters is empty after cleaning', () => {
    expect(cleanName('\u200B\u202E\uFEFF\u{E0041}')).toBe('');
  });
});

test('entities in a text are escaped for HTML', () => {
  // "&" has to be replaced first. Otherwise the "&" of a freshly written "&lt;" would be escaped
  // again.
  expect(escapeHtml(`&lt; <b title="x">it's</b>`)).toBe(
    "&amp;lt; &lt;b title=&quot;x&quot;&gt;it's&lt;/b&gt;",
  );
});

test('literal line breaks are converted only if the text has no real ones', () => {
  expect(unescapeNewlines('eins\\n\\tzwei')).toBe('eins\n\tzwei');
  expect(unescapeNewlines('a\\nb\nc')).toBe('a\\nb\nc');
  // A literal "\t" alone changes nothing. Only a literal "\n" starts the conversion, so this path
  // stays intact.
  expect(unescapeNewlines('C:\\temp')).toBe('C:\\temp');
});

test('invisible characters of a command line are shown as escapes', () => {
  // Code points above U+FFFF get braces, the others four digits padded with zeros.
  expect(visible('rm\n\u202Ea\u200Db\u{E0041}\u2028')).toBe('rm\\u000a\\u202ea\\u200db\\u{e0041}\\u2028');
  expect(visible('npx -y server')).toBe('npx -y server');
  expect([INVISIBLE.test('a\u00ADb'), INVISIBLE.test('a\u00ADb'), INVISIBLE.test('ab')]).toEqual([
    true,
    true,
    false,
  ]);
});

test('isSingleEmoji recognises one emoji, even one of several code points', () => {
  for (const emoji of ['👍', '👍🏽', '👨‍👩‍👧', '🇩🇪', '1️⃣', '#⃣', '❤️'])
    expect([emoji, isSingleEmoji(emoji)]).toEqual([emoji, true]);
  // "1" and a single flag letter are one segment each, but lack the keycap mark or the second
  // letter.
  for (const text of ['', 'a', '1', '👍👍', '👍a', '🇩'])
    expect([text, isSingleEmoji(text)]).toEqual([text, false]);
});
