/*
 * Builds a data folder whose vault names another key than its `master.key`, and checks that
 * `assertKeyFits` throws without touching the key already in the archive.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { scratchFolder } from '../../../../test/scratch-folder.ts';
import { assertKeyFits } from './master-key-check.ts';

test('a wrong master key does not replace the one that was kept with the replaced data', () => {
  const dataDir = scratchFolder('norv-key-');
  const archive = join(dataDir, 'before-import-1');
  mkdirSync(archive);
  const db = new Database(join(dataDir, 'norv.db'));
  db.exec(
    `CREATE TABLE secret_versions (material TEXT); INSERT INTO secret_versions VALUES ('{"keyId":"used"}')`,
  );
  db.close();
  // This key is well-formed, but its id is not `used`, so the check gets as far as the archive.
  writeFileSync(join(dataDir, 'master.key'), Buffer.alloc(32, 1).toString('base64'));
  writeFileSync(join(archive, 'master.key'), 'kept');
  mkdirSync(join(dataDir, 'import-pending'));
  // The archive's path is taken from this record of the last import.
  writeFileSync(join(dataDir, 'import-pending/last.json'), JSON.stringify({ id: '1', archive }));

  expect(() => assertKeyFits({ dataDir, env: {} } as never)).toThrow('anderen Master-Key');
  expect(readFileSync(join(archive, 'master.key'), 'utf8')).toBe('kept');

  // Every key fits once all values are deleted.
  const emptied = new Database(join(dataDir, 'norv.db'));
  // Material without a `keyId` yields no used ids, so the check returns before it looks at the
  // key.
  emptied.exec("UPDATE secret_versions SET material = '{}'");
  emptied.close();
  expect(() => assertKeyFits({ dataDir, env: {} } as never)).not.toThrow();
});
