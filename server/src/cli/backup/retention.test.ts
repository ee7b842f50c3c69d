import { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { cleanUp } from './retention.ts';

test('seven daily and four weekly backups stay, and no other file is touched', () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-retention-'));
  const add = (name: string, time: string) => {
    writeFileSync(join(folder, name), '');
    utimesSync(join(folder, name), new Date(time), new Date(time));
  };
  // 30 days up to Saturday, 28 February, and a second backup on the last of them.
  for (let day = 0; day < 30; day++) {
    const time = new Date(Date.UTC(2026, 1, 28 - day, 3));
    add(`norv-${time.toISOString().slice(0, 10)}.tar.gz`, time.toISOString());
  }
  add('norv-2026-02-28-noon.tar.gz', '2026-02-28T12:00:00Z');
  add('alles.tar.gz', '2020-01-01T00:00:00Z');
  const days = ['28-noon', '27', '26', '25', '24', '23', '22'].map((day) => `norv-2026-02-${day}.tar.gz`);
  const sundays = ['02-21', '02-15', '02-08', '02-01'].map((day) => `norv-2026-${day}.tar.gz`);
  expect(cleanUp(folder, Date.parse('2026-02-28T12:00:00Z'))).toEqual([...days, ...sundays]);
  expect(readdirSync(folder).sort()).toEqual(['alles.tar.gz', ...days, ...sundays].sort());
  rmSync(folder, { recursive: true });
});
