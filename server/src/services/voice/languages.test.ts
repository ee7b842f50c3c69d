/*
 * Pins the inputs at the edges: tags and ids that must give null, and language lists that count as
 * speaking everything.
 */
import { expect, test } from 'vitest';
import { kokoroTraits, languageCode, speaksLanguage } from './languages.ts';

// "constructor" gives null because the lookup is a Map, which has no inherited words, and eleven
// letters do not fit the tag pattern.
test.each([
  [' German ', 'de'],
  ['zh-Hans-CN', 'zh'],
  ['portugiesisch', null],
  ['English (US)', null],
  ['constructor', null],
  [3, null],
])('the language %j', (raw, code) => {
  expect(languageCode(raw)).toBe(code);
});

test.each([
  ['bm_george', { language: 'en', gender: 'male' }],
  ['xf_test', null],
  ['AF_bella', null],
  ['af-bella', null],
])('the Kokoro voice %s', (id, traits) => {
  expect(kokoroTraits(id)).toEqual(traits);
});

test.each([
  [undefined, true],
  [[], true],
  [['en'], false],
  [['en', 'multilingual'], true],
])('a voice with the languages %j speaks French: %s', (languages, expected) => {
  expect(speaksLanguage(languages, 'fr')).toBe(expected);
});
