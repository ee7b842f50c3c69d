/** The time zone in which people and agents write and read times of day, for the daemon and for pages. */

import { dateFormat } from './lazily.ts';

/**
 * Wall-clock time in Germany. People and agents write and read times of day in this zone, wherever the daemon
 * runs, so nothing here uses the host's local time.
 */
export interface BerlinTime {
  year: number;
  /** 1 to 12 */
  month: number;
  day: number;
  /** 0 to 23 */
  hour: number;
  minute: number;
  /** 0 is Sunday, 6 is Saturday */
  weekday: number;
  /** YYYY-MM-DD */
  date: string;
}

export const BERLIN_ZONE = 'Europe/Berlin';

const wallClock = dateFormat(
  { timeZone: BERLIN_ZONE, hour: '2-digit', minute: '2-digit', hourCycle: 'h23' },
  'en-GB',
);

const messageTime = dateFormat({
  timeZone: BERLIN_ZONE,
  weekday: 'short',
  day: '2-digit',
  month: '2-digit',
  year: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});

export function berlin(instant: Date | number): BerlinTime {
  const time = Number(instant);
  const local = new Date(time + offsetAt(time));
  return {
    year: local.getUTCFullYear(),
    month: local.getUTCMonth() + 1,
    day: local.getUTCDate(),
    hour: local.getUTCHours(),
    minute: local.getUTCMinutes(),
    weekday: local.getUTCDay(),
    date: local.toISOString().slice(0, 10),
  };
}

const HOUR_MS = 60 * 60_000;
const DAY_MS = 24 * HOUR_MS;

/** Berlin's offsets from UTC in milliseconds, by the hour since 1970. They never change. */
const offsets = new Map<number, number>();
const OFFSETS_MAX = 1000;

/**
 * How many milliseconds Berlin is ahead of UTC. The clocks there change only at full hours, so the formatter, which is
 * slow, is called only once for each hour.
 */
function offsetAt(time: number): number {
  const hour = Math.floor(time / HOUR_MS);
  const known = offsets.get(hour);
  if (known !== undefined) return known;
  const [hours = 0, minutes = 0] = wallClock
    .format(hour * HOUR_MS)
    .split(':')
    .map(Number);
  const sinceMidnight = hours * HOUR_MS + minutes * 60_000;
  const offset = (((sinceMidnight - hour * HOUR_MS) % DAY_MS) + DAY_MS) % DAY_MS;
  if (offsets.size >= OFFSETS_MAX) offsets.clear();
  offsets.set(hour, offset);
  return offset;
}

/**
 * "Fr., 24.01.31, 16:30": when a message was written, for the models that read it later. The day is there also for
 * today's messages, because such texts are stored and read again days later.
 */
export function messageTimeText(instant: Date | number): string {
  return messageTime.format(instant);
}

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

/** Whether a time names its time zone, as in "2031-01-17T09:00+01:00". Others are those of a clock on the wall. */
export function hasOffset(time: string): boolean {
  return /(?:z|[+-]\d\d(?::?\d\d)?)$/i.test(time.slice('2031-01-17'.length));
}

function validDate(text: string): Date | null {
  const date = new Date(text);
  return Number.isNaN(date.getTime()) ? null : date;
}
