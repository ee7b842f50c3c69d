import { berlin } from './berlin-time.ts';

const ISO_TIME =
  /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d)(?:(:\d\d)(?:[.,](\d{1,9}))?)?(?:(Z)|([+-]\d\d)(?::?(\d\d))?)?$/i;

/** Summer time comes first, so a time in the hour that repeats in autumn means its first occurrence. */
const BERLIN_OFFSETS = ['+02:00', '+01:00'];

/**
 * Parses an ISO 8601 date with a time of day; without a zone it is Berlin time. Returns null for any other text and
 * for a day or time that does not exist. Use this instead of `new Date(text)`, which reads "05.01.2027" as 1 May
 * and turns 30 February into a day in March.
 */
export function parseIsoTime(text: string): Date | null {
  const match = ISO_TIME.exec(text);
  if (!match) return null;
  const [, day, time, seconds = ':00', fraction = '', utc, offsetHours, offsetMinutes = '00'] = match;
  const local = `${day}T${time}${seconds}.${fraction.padEnd(3, '0').slice(0, 3)}`;
  const asUtc = validDate(`${local}Z`);
  if (asUtc?.toISOString() !== `${local}Z`) return null;
  if (utc) return asUtc;
  if (offsetHours) return validDate(`${local}${offsetHours}:${offsetMinutes}`);
  const candidates = BERLIN_OFFSETS.map((offset) => new Date(local + offset));
  return candidates.find((candidate) => berlin(candidate).hour === asUtc.getUTCHours()) ?? null;
}

/**
 * The first and the last moment of the day in Berlin that a date without a time means, such as "2031-01-31". Null for
 * any other text and for a day that does not exist.
 */
export function wholeDay(date: string): { first: Date; last: Date } | null {
  const first = parseIsoTime(`${date}T00:00`);
  const last = parseIsoTime(`${date}T23:59:59.999`);
  return first && last && { first, last };
}

function validDate(text: string): Date | null {
  const date = new Date(text);
  return Number.isNaN(date.getTime()) ? null : date;
}
