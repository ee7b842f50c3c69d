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
    const time = new Date(Date.UTC(2026, 1, 28 - day, 3)).toISOString();
    add(`norv-${time.slice(0, 10)}T03-00-00.tar.gz`, time);
  }
  add('norv-2026-02-28T12-00-00.tar.gz', '2026-02-28T12:00:00Z');
  // An export in this folder is newer than that day's backup.
  const others = ['alles.tar.gz', 'norv-export-2026-02-28.tar.gz'];
  for (const name of others) add(name, '2026-02-28T12:00:00Z');
  const days = ['28T12', '27T03', '26T03', '25T03', '24T03', '23T03', '22T03'];
  const sundays = ['21T03', '15T03', '08T03', '01T03'];
  const kept = [...days, ...sundays].map((hour) => `norv-2026-02-${hour}-00-00.tar.gz`);
  expect(cleanUp(folder, Date.parse('2026-02-28T12:00:00Z'))).toEqual(kept);
  expect(readdirSync(folder).sort()).toEqual([...others, ...kept].sort());
  rmSync(folder, { recursive: true });
});

test.each([
  ['a year ahead', 365],
  ['in 1970', -20_000],
])('after nights with a clock that was %s, the backups of the last seven days stay', (_case, offDays) => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-retention-'));
  const dayMs = 86_400_000;
  const start = Date.parse('2026-03-01T03:30:00Z');
  const nameOf = (day: number) => `norv-2026-03-${String(day).padStart(2, '0')}T03-30-00.tar.gz`;
  const night = (day: number, clock: number) => {
    const name = nameOf(day);
    writeFileSync(join(folder, name), '');
    utimesSync(join(folder, name), new Date(clock), new Date(clock));
    expect(cleanUp(folder, clock + 1000)).toContain(name);
  };
  for (let day = 0; day < 32; day++) {
    const isWrong = day >= 8 && day < 22;
    night(day, start + (day + (isWrong ? offDays : 0)) * dayMs);
  }
  const lastSeven = [25, 26, 27, 28, 29, 30, 31].map(nameOf);
  expect(readdirSync(folder)).toEqual(expect.arrayContaining(lastSeven));
  rmSync(folder, { recursive: true });
});
