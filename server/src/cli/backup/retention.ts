import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { listBackups } from '#services/installation/backups.ts';

const DAYS = 7;
const WEEKS = 4;
const WEEK_MS = 7 * 24 * 3_600_000;
/** The first Monday after the epoch, in UTC. */
const FIRST_MONDAY_MS = 4 * 24 * 3_600_000;

/**
 * Deletes old backups and returns the names of the remaining ones. These are the newest backup of each of the last
 * seven days with a backup, and before that the newest of each of four more weeks.
 */
export function cleanUp(folder: string, now = Date.now()): string[] {
  const days = new Set<string>();
  const weeks = new Set<number>();
  const isKept = (time: number) => {
    const day = new Date(time).toISOString().slice(0, 10);
    if (days.size < DAYS && !days.has(day)) {
      days.add(day);
      return true;
    }
    const week = Math.floor((time - FIRST_MONDAY_MS) / WEEK_MS);
    if (weeks.size >= WEEKS || weeks.has(week) || now - time <= WEEK_MS) return false;
    weeks.add(week);
    return true;
  };
  return listBackups(folder, now).flatMap(({ name, time }) => {
    if (isKept(time)) return name;
    rmSync(join(folder, name), { force: true });
    return [];
  });
}
