import { type BerlinTime, berlin, berlinDays, berlinNoon, berlinTimestamp } from './berlin-time.ts';
import {
  dayMatches,
  QUIET_FROM,
  QUIET_UNTIL,
  type Schedule,
  type TimeOfDay,
  timeText,
} from './schedule-language.ts';

/**
 * Decides which occurrence of a schedule is due. These functions keep no state: the caller stores the returned slot key
 * and passes it as `last` to the next call, so that no occurrence runs twice.
 */
export interface LastOccurrence {
  /**
   * The time as ISO text: for heartbeats and triggers that of the tick that took the slot, for routines the planned
   * time.
   */
  time: string;
  slot: string | null;
}

export interface DueRun {
  slot: string;
  planned: Date;
}

interface QuietHours {
  /** Whether intervals pause from 22:00 to 06:59. Fixed times never do. */
  quietHours?: boolean;
}

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** How long after its time a missed fixed time still runs. */
export const BACKFILL_MS = 120 * MINUTE;
/** An interval counts as due this much early, because ticks are not exact. At most a tenth of the interval. */
const TOLERANCE_MS = 5_000;
/** If a routine is less late than this, its next run is planned from the original time and not from the late one. */
const GRID_LATE_MS = 2 * MINUTE;
const DAYS_AROUND = 8;

function inQuietHours(instant: Date | number): boolean {
  const { hour } = berlin(instant);
  return hour >= QUIET_FROM || hour < QUIET_UNTIL;
}

/**
 * The slot of an agent's heartbeat or a live artifact's trigger that is due now. Intervals count from the tick that
 * took the last slot. Of the day's fixed times, only the latest one that has passed counts.
 */
export function dueSlot(
  schedule: Schedule,
  now: Date,
  last: LastOccurrence | null,
  { quietHours = true }: QuietHours = {},
): string | null {
  switch (schedule.kind) {
    case 'off':
      return null;
    case 'interval': {
      if (quietHours && inQuietHours(now)) return null;
      const passed = last ? now.getTime() - Date.parse(last.time) : Number.POSITIVE_INFINITY;
      return passed < schedule.ms - tolerance(schedule.ms) ? null : intervalKey(now);
    }
    case 'times': {
      const today = berlin(now);
      if (!dayMatches(schedule.days, today.weekday)) return null;
      const reached = schedule.times.findLast((time) => instantOf(today, time) <= now);
      if (!reached || now.getTime() - instantOf(today, reached).getTime() > BACKFILL_MS) return null;
      const slot = slotKey(today, reached);
      return slot === last?.slot ? null : slot;
    }
  }
}

/**
 * Decides at a tick whether a heartbeat or trigger is due. Returns null if there is nothing to do. Otherwise returns
 * the slot to store with the time of the tick, and whether to run. Without a last slot the schedule is new, and times
 * before its first tick don't count.
 */
export function takeSlot(
  schedule: Schedule,
  now: Date,
  last: LastOccurrence | null,
): { slot: string | null; isDue: boolean } | null {
  const ahead = last ? Date.parse(last.time) - now.getTime() : 0;
  if (ahead > 0) {
    // The clock was set back. Fixed times that come a second time have already run. Everything else is counted from now
    // on, because otherwise nothing would run until the clock has caught up.
    const startsAnew = schedule.kind === 'interval' || ahead > DAY;
    return startsAnew ? { slot: dueSlot(schedule, now, null), isDue: false } : null;
  }
  const slot = dueSlot(schedule, now, last);
  return last && !slot ? null : { slot, isDue: last !== null };
}

/**
 * The run of a routine that is due now. Small delays don't shift the times of an interval, and a missed fixed time
 * still runs after midnight.
 */
export function dueRun(
  schedule: Schedule,
  now: Date,
  last: LastOccurrence | null,
  { quietHours = true }: QuietHours = {},
): DueRun | null {
  switch (schedule.kind) {
    case 'off':
      return null;
    case 'interval': {
      if (quietHours && inQuietHours(now)) return null;
      if (!last) return { slot: intervalKey(now), planned: now };
      const next = Date.parse(last.time) + schedule.ms;
      const late = now.getTime() - next;
      if (late < -tolerance(schedule.ms)) return null;
      // After a longer delay, count the interval from now. Otherwise the next run would follow the late one at once.
      const planned = late < Math.min(schedule.ms, GRID_LATE_MS) ? new Date(next) : now;
      return { slot: intervalKey(planned), planned };
    }
    case 'times': {
      const latest = plannedBetween(schedule, new Date(now.getTime() - BACKFILL_MS), now).at(-1);
      return latest && latest.slot !== last?.slot ? latest : null;
    }
  }
}

/** The fixed times after `from` and up to `to`, oldest first. Goes back at most eight days. */
export function plannedBetween(schedule: Schedule, from: Date, to: Date): DueRun[] {
  if (schedule.kind !== 'times' || to <= from) return [];
  return berlinDays(from, to, DAYS_AROUND)
    .filter((day) => dayMatches(schedule.days, day.weekday))
    .flatMap((day) =>
      schedule.times.map((time) => ({ slot: slotKey(day, time), planned: instantOf(day, time) })),
    )
    .filter(({ planned }) => planned > from && planned <= to)
    .sort((a, b) => a.planned.getTime() - b.planned.getTime());
}

/**
 * The occurrences of an interval after `last` that no tick served: those whose successor is due by now, too. The latest
 * occurrence is not included, because it runs now.
 */
export function missedIntervals(
  schedule: Schedule,
  last: string,
  now: Date,
  { quietHours = true, max = 1000, tickMs = MINUTE }: QuietHours & { max?: number; tickMs?: number } = {},
): { count: number; first: Date | null } {
  let count = 0;
  let first: Date | null = null;
  if (schedule.kind !== 'interval') return { count, first };

  const { ms } = schedule;
  const start = Date.parse(last) + ms;
  const until = now.getTime() - ms;
  const onlyDrift = ms <= tickMs && until - start < tickMs;
  if (onlyDrift) return { count, first };

  for (let step = 0; step < 4 * max && count < max; step++) {
    const planned = start + step * ms;
    if (planned > until) break;
    // The tick for the last occurrence in the evening may already be in the quiet hours.
    if (quietHours && (inQuietHours(planned) || inQuietHours(planned + tickMs))) continue;
    first ??= new Date(planned);
    count++;
  }
  return { count, first };
}

/** When a schedule runs next, as ISO text for display. `last` is the time of its last occurrence. */
export function nextHeartbeat(
  schedule: Schedule,
  now: Date,
  last: string | null,
  { quietHours = true }: QuietHours = {},
): string | null {
  switch (schedule.kind) {
    case 'off':
      return null;
    case 'interval': {
      const next = Math.max(now.getTime(), (last ? Date.parse(last) : now.getTime()) + schedule.ms);
      return new Date(quietHours ? afterQuietHours(next) : next).toISOString();
    }
    case 'times': {
      const today = berlin(now);
      for (let offset = 0; offset < DAYS_AROUND; offset++) {
        const day = berlinNoon(today, offset);
        if (!dayMatches(schedule.days, day.weekday)) continue;
        const next = schedule.times.map((time) => instantOf(day, time)).find((instant) => instant > now);
        if (next) return next.toISOString();
      }
      return null;
    }
  }
}

/** Moves a time in the quiet hours to the first minute from 07:00 on, and keeps its seconds. */
function afterQuietHours(instant: number): number {
  const { year, month, day, hour } = berlin(instant);
  if (hour < QUIET_FROM && hour >= QUIET_UNTIL) return instant;
  const morning = berlinTimestamp(year, month, hour >= QUIET_FROM ? day + 1 : day, QUIET_UNTIL, 0);
  return morning.getTime() + (instant % MINUTE);
}

function tolerance(interval: number): number {
  return Math.min(TOLERANCE_MS, interval / 10);
}

function instantOf({ year, month, day }: BerlinTime, [hour, minute]: TimeOfDay): Date {
  return berlinTimestamp(year, month, day, hour, minute);
}

function intervalKey(instant: Date): string {
  return `iv:${instant.toISOString()}`;
}

/** "2026-12-01 08:00" */
function slotKey(day: BerlinTime, time: TimeOfDay): string {
  return `${day.date} ${timeText(time)}`;
}
