/*
 * Checks how raw wishes are filtered and how default wishes follow from a name and a role.
 */
import { expect, test } from 'vitest';
import { readVoiceWish, wishFrom } from './wishes.ts';

// In the character case, the unknown "loud" and the second "calm" go before the cut to three, so
// only "clear" is lost.
test.each([
  [7, null],
  [{}, null],
  [{ age: 'ancient', language: 'multilingual' }, null],
  [{ character: ['calm', 'loud', 'calm', 'warm', 'deep', 'clear'] }, { character: ['calm', 'warm', 'deep'] }],
  [
    { gender: 'male', language: 'de-DE' },
    { gender: 'male', language: 'de' },
  ],
])('the wish %j', (raw, expected) => {
  expect(readVoiceWish(raw)).toEqual(expected);
});

// "Sicherheit" matches the technical row by its ending "it", while "Italien" matches no row.
test.each([
  ['Greta Maria', 'Macht die Buchhaltung und den Support', 'female', ['factual', 'calm']],
  ['Theo', 'Kümmert sich um Sicherheit', 'male', ['clear', 'calm']],
  ['Livia', 'Plant Reisen nach Italien', 'female', ['friendly', 'clear']],
  ['Kolibri', '', 'neutral', ['friendly', 'clear']],
])('%s gets a default wish for the role "%s"', (name, role, gender, character) => {
  expect(wishFrom(name, role)).toEqual({ gender, character });
});
