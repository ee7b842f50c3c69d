/**
 * Dates and times in the time zone of the machine that runs the code, which is the person's own in a browser. The daemon
 * may run in any zone and must not import this file: its texts use `server/src/base/time/berlin-time.ts`.
 */

import { recentAge } from './format.ts';
import { dateFormat } from './lazily.ts';

/** Formats a time as "09:05". */
export const clockFormat = dateFormat({ hour: '2-digit', minute: '2-digit' });

const MOMENT = {
  weekday: 'short',
  day: '2-digit',
  month: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
} as const;
const momentFormat = dateFormat(MOMENT);
const momentOfYearFormat = dateFormat({ ...MOMENT, year: '2-digit' });

/** Formats a date and time as "Do., 05.03., 09:05". See `formatDay` for the date. */
export function formatMoment(date: Date, now = Date.now()): string {
  return (needsYear(date, now) ? momentOfYearFormat : momentFormat).format(date);
}

const dayFormat = dateFormat({ day: '2-digit', month: '2-digit' });
const dayOfYearFormat = dateFormat({ day: '2-digit', month: '2-digit', year: '2-digit' });

/** Formats a date as "05.03.", and as "05.03.25" where that would mean a later year. */
export function formatDay(date: Date, now = Date.now()): string {
  return (needsYear(date, now) ? dayOfYearFormat : dayFormat).format(date);
}

/** Whether the day has come again since, so that people would take a date without its year for that one. */
export function needsYear(date: Date, now: number): boolean {
  const today = new Date(now);
  return date < new Date(today.getFullYear() - 1, today.getMonth(), today.getDate() + 1);
}

/** Parses an ISO time. Returns undefined for any other text. */
export function parseTime(time: string): Date | undefined {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** Returns the start of the local day that lies `days` before the given time. */
export function startOfDay(time: number | Date, days = 0): Date {
  const date = new Date(time);
  // Calculated with calendar days, because a day with a clock change has 23 or 25 hours.
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() - days);
}

/** Returns 0 for today, 1 for yesterday and undefined for any other day. */
export function daysAgo(date: Date, now: number): 0 | 1 | undefined {
  const day = startOfDay(date).getTime();
  if (day === startOfDay(now).getTime()) return 0;
  return day === startOfDay(now, 1).getTime() ? 1 : undefined;
}

/** Returns the time for today, "gestern" for yesterday, and the date of `formatDay` for any other day. */
export function formatShortDate(time: string, now = Date.now()): string {
  const date = parseTime(time);
  if (!date) return '–';
  switch (daysAgo(date, now)) {
    case 0:
      return clockFormat.format(date);
    case 1:
      return 'gestern';
    default:
      return formatDay(date, now);
  }
}

/** Returns "gerade eben", "vor 5 min" or "vor 3 h", and the short date from six hours on. */
export function formatRelative(time: string, now = Date.now()): string {
  return recentAge(time, now) ?? formatShortDate(time, now);
}
