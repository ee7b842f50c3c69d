import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { listBackups } from '#services/installation/backups.ts';

/** Today and the ten days before it, so that people can restore a file up to ten days after its loss. */
const DAYS = 11;
const WEEKS = 4;
const WEEK_MS = 7 * 24 * 3_600_000;
/** The first Monday after the epoch, in UTC. */
const FIRST_MONDAY_MS = 4 * 24 * 3_600_000;

/**
 * Deletes old backups. All backups of the newest days that have any remain, because people notice a loss late, and
 * before that the newest of each of four more weeks. Backups that are younger than `sparedMs` stay and don't count.
 */
export function cleanUp(folder: string, { now = Date.now(), sparedMs = 0 } = {}): void {
  const days = new Set<string>();
  const weeks = new Set<number>();
  const isKept = (time: number) => {
    const day = new Date(time).toISOString().slice(0, 10);
    if (days.size < DAYS) days.add(day);
    if (days.has(day)) return true;
    const week = Math.floor((time - FIRST_MONDAY_MS) / WEEK_MS);
    if (weeks.size >= WEEKS || weeks.has(week) || now - time <= WEEK_MS) return false;
    weeks.add(week);
    return true;
  };
  for (const { name, time } of listBackups(folder, now - sparedMs)) {
    if (!isKept(time)) rmSync(join(folder, name), { force: true });
  }
}
