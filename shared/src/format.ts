import { dateFormat } from './lazily.ts';

/**
 * Formats an amount in euro with two decimals and a comma, without a thousands separator: "1234,50 €". A cost that would
 * round to nothing becomes "< 0,01 €".
 */
export function fmtEur(amount: number): string {
  if (amount > 0 && amount < 0.005) return '< 0,01 €';
  return `${amount.toFixed(2).replace('.', ',')} €`;
}

const KB = 1024;
const MB = 1024 * KB;

/** Formats a size in bytes, whole kilobytes or megabytes with one decimal: "512 B", "24 KB", "4,3 MB". */
export function sizeText(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < MB) return `${Math.round(bytes / KB)} KB`;
  return `${(bytes / MB).toFixed(1).replace('.', ',')} MB`;
}

/** Formats an integer with a dot between groups of three digits: "20", "8.192", "200.000". */
export function thousands(n: number): string {
  return String(n).replace(/\B(?=(\d{3})+$)/g, '.');
}

/** Formats a duration as minutes and seconds, even beyond an hour: "0:07", "62:05". */
export function durationText(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** Formats a time as "09:05", in the local time zone. */
export const clockFormat = dateFormat({ hour: '2-digit', minute: '2-digit' });

/** Formats a date and time as "Do., 05.03., 09:05". */
export const momentFormat = dateFormat({
  weekday: 'short',
  day: '2-digit',
  month: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});

/** Formats a date as "05.03.". */
export const dayFormat = dateFormat({ day: '2-digit', month: '2-digit' });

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

/** Returns the time for today, "gestern" for yesterday, and a date such as "05.03." for any other day. */
export function formatShortDate(time: string, now = Date.now()): string {
  const date = parseTime(time);
  if (!date) return '–';
  switch (daysAgo(date, now)) {
    case 0:
      return clockFormat.format(date);
    case 1:
      return 'gestern';
    default:
      return dayFormat.format(date);
  }
}

/** Returns "gerade eben", "vor 5 min" or "vor 3 h", and the short date from six hours on. */
export function formatRelative(time: string, now = Date.now()): string {
  const seconds = Math.max(0, (now - Date.parse(time)) / 1000);
  if (seconds < 60) return 'gerade eben';
  if (seconds < 3600) return `vor ${Math.floor(seconds / 60)} min`;
  if (seconds < 6 * 3600) return `vor ${Math.floor(seconds / 3600)} h`;
  return formatShortDate(time, now);
}
