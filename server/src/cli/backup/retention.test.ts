import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileStamp } from '@norv/shared/installation/package-check';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { cleanUp } from './retention.ts';

const DAY_MS = 86_400_000;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'norv-retention-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Writes an empty backup. All files get today's date, as after a copy of the data folder. */
function add(time: number | string): string {
  const name = `norv-${fileStamp(new Date(time))}.tar.gz`;
  writeFileSync(join(folder, name), '');
  return name;
}

test('all backups of eleven days stay and four weekly ones, and no other file is touched', () => {
  // One backup a day on the 30 days up to Saturday, 28 February. One of the last eleven days has two more, and an
  // earlier day has one more.
  for (let day = 0; day < 30; day++) add(Date.UTC(2026, 1, 28 - day, 3));
  for (const time of ['2026-02-26T09:00Z', '2026-02-26T11:00Z', '2026-02-16T10:00Z']) add(time);
  const files = [
    'alles.tar.gz',
    'norv-export-2026-02-28.tar.gz',
    'norv-2026-02-99T03-00-00.tar.gz',
    'sicherung-1',
  ];
  for (const name of files) writeFileSync(join(folder, name), '');
  // A backup that somebody has unpacked for a single file.
  const unpacked = 'norv-2025-12-20';
  mkdirSync(join(folder, unpacked));
  const others = [...files, unpacked];
  const days = ['28', '27', '26', '25', '24', '23', '22', '21', '20', '19', '18'].map((day) => `${day}T03`);
  const weekly = ['17T03', '15T03', '08T03', '01T03'];
  const kept = [...days, '26T09', '26T11', ...weekly].map((hour) => `norv-2026-02-${hour}-00-00.tar.gz`);

  // A backup by hand deletes none that the night has left, even if it is the first one of its day.
  const now = Date.parse('2026-02-28T05:00Z');
  cleanUp(folder, { now });
  expect(readdirSync(folder).sort()).toEqual([...others, ...kept].sort());
  const byHand = add('2026-03-01T10:00Z');
  cleanUp(folder, { now: Date.parse('2026-03-01T10:05Z'), sparedMs: DAY_MS });
  expect(readdirSync(folder).sort()).toEqual([...others, ...kept, byHand].sort());
});

test.each([
  ['a year ahead', 365],
  ['in 1970', -20_000],
])('after nights with a clock that was %s, the backups of the last ten days stay', (_case, offDays) => {
  const start = Date.parse('2026-03-01T03:30:00Z');
  const names = Array.from({ length: 32 }, (_, day) => {
    const isWrong = day >= 8 && day < 22;
    const clock = start + (day + (isWrong ? offDays : 0)) * DAY_MS;
    const name = add(clock);
    cleanUp(folder, { now: clock + 1000 });
    expect(readdirSync(folder)).toContain(name);
    return name;
  });
  expect(readdirSync(folder)).toEqual(expect.arrayContaining(names.slice(-10)));
});
