/*
 * Checks that initials keep a flag emoji whole and fall back to a question mark.
 */
import { expect, test } from 'vitest';
import { personInitials } from './rounds.ts';

test('the initials of a name never contain half a character', () => {
  expect(personInitials('anna von Berg')).toBe('AV');
  expect(personInitials('🇩🇪 team')).toBe('🇩🇪T');
  expect(personInitials('  ')).toBe('?');
});
