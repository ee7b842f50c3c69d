import { clockFormat, fmtEur, momentFormat, sizeText } from '@norv/shared/format';
import { cut } from '@norv/shared/text';

/** An ISO time, as all records carry it. */
type Time = string;

const MISSING = '–';

const dayFormat = new Intl.DateTimeFormat('de-DE', { day: '2-digit', month: '2-digit' });
const longFormat = new Intl.DateTimeFormat('de-DE', { weekday: 'long', day: 'numeric', month: 'long' });

/** "1234,50 €"; what is there but under a cent reads "< 0,01 €". */
export function formatEuro(amount: number | null | undefined): string {
  if (amount === null || amount === undefined) return MISSING;
  return amount > 0 && amount < 0.01 ? '< 0,01 €' : fmtEur(amount);
}

/** "999 Tokens", "1,5 k Tokens", "12 k Tokens" */
export function formatTokens(count: number | null | undefined): string {
  if (count === null || count === undefined) return MISSING;
  if (count < 1000) return `${count} Tokens`;
  return `${(count / 1000).toFixed(count < 10_000 ? 1 : 0).replace('.', ',')} k Tokens`;
}

export { sizeText as formatBytes };

/** "09:05" */
export function formatClock(time: Time): string {
  const date = parse(time);
  return date ? clockFormat.format(date) : MISSING;
}

/** Today the clock, then "gestern", then "05.03." */
export function formatShortDate(time: Time, now = Date.now()): string {
  const date = parse(time);
  if (!date) return MISSING;
  switch (daysAgo(date, now)) {
    case 0:
      return clockFormat.format(date);
    case 1:
      return 'gestern';
    default:
      return dayFormat.format(date);
  }
}

/** "gerade eben", "vor 5 min", "vor 3 h", and from six hours on the short date. */
export function formatRelative(time: Time, now = Date.now()): string {
  const seconds = Math.max(0, (now - Date.parse(time)) / 1000);
  if (seconds < 60) return 'gerade eben';
  if (seconds < 3600) return `vor ${Math.floor(seconds / 60)} min`;
  if (seconds < 6 * 3600) return `vor ${Math.floor(seconds / 3600)} h`;
  return formatShortDate(time, now);
}

/** "Heute", "Gestern" or "Donnerstag, 5. März" */
export function formatDayHeading(time: Time, now = Date.now()): string {
  const date = parse(time);
  if (!date) return MISSING;
  switch (daysAgo(date, now)) {
    case 0:
      return 'Heute';
    case 1:
      return 'Gestern';
    default:
      return longDay(date);
  }
}

/** "Do., 05.03., 09:05" */
export function formatDateTime(time: Time | null | undefined): string {
  const date = time ? parse(time) : undefined;
  return date ? momentFormat.format(date) : MISSING;
}

/** "< 1 min", "25 min", "2 h 5 min"; nothing while the end is open. */
export function formatDuration(start: Time, end: Time | null | undefined): string | undefined {
  if (!end) return undefined;
  const elapsed = Date.parse(end) - Date.parse(start);
  if (!Number.isFinite(elapsed) || elapsed < 0) return undefined;
  if (elapsed < 60_000) return '< 1 min';
  const minutes = Math.round(elapsed / 60_000);
  if (minutes < 60) return `${minutes} min`;
  const rest = minutes % 60;
  return `${Math.floor(minutes / 60)} h${rest ? ` ${rest} min` : ''}`;
}

/** A text of at most `max` characters, the last of them "…" when something is missing. */
export function truncateText(text: string, max = 28): string {
  return text.length <= max ? text : `${cut(text, max - 1).trimEnd()}…`;
}

/** A message text as one line, without its Markdown. */
export function previewText(text: string): string {
  return text
    .replace(/^[^\S\n]*[-*+]\s+/gm, '')
    .replace(/[#*_`>|]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
}

/** Midnight at the beginning of the local day that lies `days` before the given time. */
export function startOfDay(time: number | Date, days = 0): Date {
  const date = new Date(time);
  // By the calendar: a day of a clock change has 23 or 25 hours.
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() - days);
}

function daysAgo(date: Date, now: number): 0 | 1 | undefined {
  const day = startOfDay(date).getTime();
  if (day === startOfDay(now).getTime()) return 0;
  return day === startOfDay(now, 1).getTime() ? 1 : undefined;
}

function parse(time: Time): Date | undefined {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

// A long chat asks for the same few days again and again.
const longDays = new Map<number, string>();

function longDay(date: Date): string {
  const day = startOfDay(date).getTime();
  const known = longDays.get(day);
  if (known) return known;
  if (longDays.size > 500) longDays.clear();
  const text = longFormat.format(date);
  longDays.set(day, text);
  return text;
}
