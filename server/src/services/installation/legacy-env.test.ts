/*
 * Checks `migrateEnvRecord` on small records: the translated result, the number of reported
 * changes, and that a second run finds nothing left to do.
 */
import { expect, test } from 'vitest';
import { migrateEnvRecord } from './legacy-env.ts';

test('names and values of older versions are translated, and current ones win', () => {
  // A rename and a translated value count separately, so `NORV_MODUS: 'lokal'` gives 2 changes.
  // `constructor` must stay as it is, which a lookup on a plain object would break, because it
  // would find the inherited property.
  const cases: [before: Record<string, string>, after: Record<string, string>, changes: number][] = [
    [{ NORV_MODUS: 'lokal', NORV_MODE: 'server' }, { NORV_MODE: 'server' }, 1],
    [{ NORV_MODUS: 'lokal' }, { NORV_MODE: 'local' }, 2],
    [{ NORV_COMPUTER: 'An' }, { NORV_COMPUTER: 'on' }, 1],
    [{ NORV_VISIBILITY: 'Verborgen ' }, { NORV_VISIBILITY: 'hidden' }, 1],
    [{ NORV_VISIBILITY: 'constructor' }, { NORV_VISIBILITY: 'constructor' }, 0],
    [{ COMPOSE_PROFILES: 'web, gedaechtnis, x' }, { COMPOSE_PROFILES: 'web,memory, x' }, 1],
    [{ COMPOSE_PROFILES: 'web, x' }, { COMPOSE_PROFILES: 'web, x' }, 0],
  ];
  for (const [before, after, changes] of cases) {
    const entries = { ...before };
    expect(migrateEnvRecord(entries)).toHaveLength(changes);
    expect(entries).toEqual(after);
    expect(migrateEnvRecord(entries)).toEqual([]);
  }
});

test('the text about a renamed variable never contains its value', () => {
  expect(migrateEnvRecord({ NORV_BACKUP_PASSWORT: 'geheim' })).toEqual([
    'NORV_BACKUP_PASSWORT → NORV_BACKUP_PASSWORD',
  ]);
});
