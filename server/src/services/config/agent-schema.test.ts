/*
 * These tests check that checkComputerUse tidies valid settings and answers invalid ones with an
 * HttpError 400 and an exact message.
 */
import { expect, test } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { checkComputerUse } from './agent-schema.ts';

// ' Mail' is trimmed before duplicates are dropped, so it merges with 'Mail'.
test('settings for a person’s own computer are normalised', () => {
  expect(
    checkComputerUse({ computerUseApps: [' Mail', 'Mail', ''], computerUseDirs: [], computerUse: 'see' }),
  ).toEqual({ apps: ['Mail'], dirs: [], level: 'see' });
});

// Only undefined counts as not given, so a null autonomy is refused. The lower-case ~/library is
// refused like ~/Library.
test.each([
  [{ computerUse: 'all' }, 'computerUse: off, see, operate oder full'],
  [{ computerUseApps: 'Mail' }, 'computerUseApps muss eine Liste sein'],
  [
    { computerUseDirs: ['/etc'] },
    '/etc: Nur Ordner in deinem Home-Ordner oder auf einem Laufwerk unter /Volumes.',
  ],
  [
    { computerUseDirs: ['~/library/Messages'] },
    '~/library/Messages: Nicht in ~/Library oder versteckten Ordnern.',
  ],
  [{ computerUseAutonomy: null }, 'computerUseAutonomy: careful, independent oder autopilot'],
])('%o is refused', (patch, message) => {
  expect(() => checkComputerUse(patch)).toThrow(new HttpError(400, message));
});
