import { describe, expect, test } from 'vitest';
import { durationText, fmtEur, sizeText, thousands } from './format.ts';
import { isUserId, memberOf, OWNER_ID } from './team/people.ts';
import {
  cleanName,
  cut,
  escapeHtml,
  INVISIBLE,
  isSingleEmoji,
  unescapeNewlines,
  unsafeName,
  visible,
} from './text.ts';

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

describe('names', () => {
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
    expect(unsafeName(name)).toBe(unsafe);
    expect(cleanName(name) === name).toBe(!unsafe);
    expect(unsafeName(cleanName(name))).toBe(false);
  });

  test('a name that consists of unsafe characters is empty after cleaning', () => {
    expect(cleanName('\u200B\u202E\uFEFF\u{E0041}')).toBe('');
  });
});

test('entities in a text are escaped for HTML', () => {
  expect(escapeHtml(`&lt; <b title="x">it's</b>`)).toBe(
    "&amp;lt; &lt;b title=&quot;x&quot;&gt;it's&lt;/b&gt;",
  );
});

test('literal line breaks are converted only if the text has no real ones', () => {
  expect(unescapeNewlines('eins\\n\\tzwei')).toBe('eins\n\tzwei');
  expect(unescapeNewlines('a\\nb\nc')).toBe('a\\nb\nc');
  expect(unescapeNewlines('C:\\temp')).toBe('C:\\temp');
});

test('invisible characters of a command line are shown as escapes', () => {
  expect(visible('rm\n\u202Ea\u200Db\u{E0041}\u2028')).toBe('rm\\u000a\\u202ea\\u200db\\u{e0041}\\u2028');
  expect(visible('npx -y server')).toBe('npx -y server');
  expect([INVISIBLE.test('a\u00ADb'), INVISIBLE.test('a\u00ADb'), INVISIBLE.test('ab')]).toEqual([
    true,
    true,
    false,
  ]);
});

test.each([
  [12.5, '12,50 €'],
  [1234.5, '1234,50 €'],
  [0, '0,00 €'],
  [0.004, '< 0,01 €'],
  [-3, '-3,00 €'],
  [1.005, '1,00 €'],
  [0.005, '0,01 €'],
  [0.1 + 0.2, '0,30 €'],
])('%d euro', (amount, text) => {
  expect(fmtEur(amount)).toBe(text);
});

test.each([
  [1023, '1023 B'],
  [1024, '1 KB'],
  [1536, '2 KB'],
  [1_048_575, '1024 KB'],
  [1_048_576, '1,0 MB'],
  [4_508_877, '4,3 MB'],
  [2_147_483_648, '2048,0 MB'],
])('%d bytes', (bytes, text) => {
  expect(sizeText(bytes)).toBe(text);
});

test('a duration has minutes and seconds, also beyond an hour', () => {
  expect([7_400, 59_600, 750_000, 3_725_000, -5].map(durationText)).toEqual([
    '0:07',
    '1:00',
    '12:30',
    '62:05',
    '0:00',
  ]);
});

test('thousands groups the digits in threes', () => {
  expect([999, 8192, 200_000, -1_048_576].map(thousands)).toEqual(['999', '8.192', '200.000', '-1.048.576']);
});

test('the owner counts as no member, and a round as no person', () => {
  expect([null, undefined, '', OWNER_ID, 'usr_1'].map(memberOf)).toEqual([null, null, null, null, 'usr_1']);
  expect([null, '', OWNER_ID, 'usr_1', 'chat_1'].map(isUserId)).toEqual([false, false, true, true, false]);
});

test('isSingleEmoji recognises one emoji, even one of several code points', () => {
  for (const emoji of ['👍', '👍🏽', '👨‍👩‍👧', '🇩🇪', '1️⃣', '#⃣', '❤️'])
    expect([emoji, isSingleEmoji(emoji)]).toEqual([emoji, true]);
  for (const text of ['', 'a', '1', '👍👍', '👍a', '🇩'])
    expect([text, isSingleEmoji(text)]).toEqual([text, false]);
});
