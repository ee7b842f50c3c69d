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

test.each([
  ['a year ahead', 365],
  ['in 1970', -20_000],
])('after nights with a clock that was %s, the backups of the last seven days stay', (_case, offDays) => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-retention-'));
  const dayMs = 86_400_000;
  const start = Date.parse('2026-03-01T03:30:00Z');
  const night = (day: number, clock: number) => {
    const name = `norv-night-${String(day).padStart(2, '0')}.tar.gz`;
    writeFileSync(join(folder, name), '');
    utimesSync(join(folder, name), new Date(clock), new Date(clock));
    expect(cleanUp(folder, clock + 1000)).toContain(name);
  };
  for (let day = 0; day < 32; day++) {
    const isWrong = day >= 8 && day < 22;
    night(day, start + (day + (isWrong ? offDays : 0)) * dayMs);
  }
  const lastSeven = [25, 26, 27, 28, 29, 30, 31].map((day) => `norv-night-${day}.tar.gz`);
  expect(readdirSync(folder)).toEqual(expect.arrayContaining(lastSeven));
  rmSync(folder, { recursive: true });
});
