import { fmtEur, sizeText } from '@norv/shared/format';
import {
  clockFormat,
  daysAgo,
  formatDay,
  formatMoment,
  needsYear,
  parseTime,
  startOfDay,
} from '@norv/shared/local-time';
import { plainText } from '@norv/shared/messages/plain-text';
import { cut } from '@norv/shared/text';

/** An ISO time, as all records carry it. */
type Time = string;

const MISSING = '–';

/** More characters of a message than any list has room for. Chats come with their whole last message. */
const PREVIEW_MAX = 5000;

const longFormat = new Intl.DateTimeFormat('de-DE', { weekday: 'long', day: 'numeric', month: 'long' });

/** Formats an amount as "1234,50 €". Positive amounts below one cent become "< 0,01 €". */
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

export { formatRelative, formatShortDate, startOfDay } from '@norv/shared/local-time';
export { sizeText as formatBytes };

/** Formats a time as "09:05". */
export function formatClock(time: Time): string {
  const date = parseTime(time);
  return date ? clockFormat.format(date) : MISSING;
}

/** "Heute", "Gestern" or "Donnerstag, 5. März", with the year where that would mean a later one */
export function formatDayHeading(time: Time, now = Date.now()): string {
  const date = parseTime(time);
  if (!date) return MISSING;
  switch (daysAgo(date, now)) {
    case 0:
      return 'Heute';
    case 1:
      return 'Gestern';
    default:
      return needsYear(date, now) ? `${longDay(date)} ${date.getFullYear()}` : longDay(date);
  }
}

/** Formats a time as "Do., 05.03., 09:05". See `formatDay` for the date. */
export function formatDateTime(time: Time | null | undefined): string {
  const date = time ? parseTime(time) : undefined;
  return date ? formatMoment(date) : MISSING;
}

/** Formats a time as "05.03., 09:05". See `formatDay` for the date. */
export function formatShortDateTime(time: Time): string {
  const date = parseTime(time);
  return date ? `${formatDay(date)}, ${clockFormat.format(date)}` : MISSING;
}

/** Returns "< 1 min", "25 min" or "2 h 5 min", or undefined if there is no end yet. */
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

/** Shortens a text to at most `max` characters. A shortened text ends in "…". */
export function truncateText(text: string, max = 28): string {
  return text.length <= max ? text : `${cut(text, max - 1).trimEnd()}…`;
}

/** Returns the beginning of a message text as one line without Markdown. */
export function previewText(text: string): string {
  return plainText(cut(text, PREVIEW_MAX))
    .replace(/^[^\S\n]*[-+]\s+/gm, '')
    .replace(/[|\s]+/g, ' ')
    .trim();
}

// Formatting is slow, and a long chat shows the same few days many times, so the results are cached.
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
