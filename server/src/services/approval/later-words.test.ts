/*
 * Checks that 1000 messages with long preceding texts stay bounded, since `lengthMax` leaves each
 * part 40 characters.
 */
import { expect, test } from 'vitest';
import { quotedWords } from './later-words.ts';

test('a month of short answers fits into a prompt, also with what they answer', () => {
  const said = { text: 'Ja', saidTo: 'Ben', after: 'Soll ich das Angebot schicken? '.repeat(20) };
  expect(quotedWords(Array.from({ length: 1000 }, () => said)).join('\n').length).toBeLessThan(80_000);
});
