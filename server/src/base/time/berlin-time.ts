import { BERLIN_ZONE, type BerlinTime, berlin } from '@norv/shared/berlin-time';
import { dateFormat } from '@norv/shared/lazily';

export { type BerlinTime, berlin, messageTimeText } from '@norv/shared/berlin-time';

const longText = dateFormat({
  timeZone: BERLIN_ZONE,
  weekday: 'long',
  day: '2-digit',
  month: '2-digit',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
});

const shortText = dateFormat({
  timeZone: BERLIN_ZONE,
  dateStyle: 'short',
  timeStyle: 'short',
});

const secondText = dateFormat({
  timeZone: BERLIN_ZONE,
  dateStyle: 'short',
  timeStyle: 'medium',
});

const weekdayText = dateFormat({
  timeZone: BERLIN_ZONE,
  weekday: 'short',
  hour: '2-digit',
  minute: '2-digit',
});

const weekdayDayText = dateFormat({
  timeZone: BERLIN_ZONE,
  weekday: 'short',
  day: '2-digit',
  month: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});

const clockText = dateFormat({ timeZone: BERLIN_ZONE, hour: '2-digit', minute: '2-digit' });

const preciseClock = dateFormat({
  timeZone: BERLIN_ZONE,
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
});

const dayText = dateFormat({
  timeZone: BERLIN_ZONE,
  day: '2-digit',
  month: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});

const monthName = dateFormat({ timeZone: BERLIN_ZONE, month: 'long' });

/** The instant at which the calendar day begins. */
export function berlinMidnight(instant: Date | number): Date {
  const { year, month, day } = berlin(instant);
  return berlinTimestamp(year, month, day, 0, 0);
}

/** The calendar day as YYYY-MM-DD. Used as a key for daily counters. */
export function berlinDay(instant: Date | number): string {
  return berlin(instant).date;
}

/**
 * The days from that of `from` to that of `to`, oldest first. If there are more than `max`, only the most recent ones.
 */
export function berlinDays(from: Date | number, to: Date | number, max: number): BerlinTime[] {
  const start = berlinDay(from);
  const end = berlin(to);
  const days: BerlinTime[] = [];
  for (let back = 0; back < max; back++) {
    const day = berlinNoon(end, -back);
    if (day.date < start) break;
    days.unshift(day);
  }
  return days;
}

/**
 * The calendar day `offset` days after the given one. It is calculated from noon UTC, which belongs to the same day in
 * summer and in winter time.
 */
export function berlinNoon({ year, month, day }: BerlinTime, offset: number): BerlinTime {
  return berlin(Date.UTC(year, month - 1, day + offset, 12));
}

/**
 * The instant of a wall time. The offset is read once, at the wall time taken as UTC: in the two nights of a
 * time change, wall times from 01:00 to 02:59 therefore come out an hour off. Stored slots rely on that.
 */
export function berlinTimestamp(
  year: number,
  month: number,
  day: number,
  hour: number,
  minute: number,
): Date {
  const guess = Date.UTC(year, month - 1, day, hour, minute);
  const seen = berlin(guess);
  const offset = Date.UTC(seen.year, seen.month - 1, seen.day, seen.hour, seen.minute) - guess;
  return new Date(guess - offset);
}

/** The time as prompts contain it: "Montag, 05.01.2026, 14:07 (Europe/Berlin)". */
export function nowText(instant: Date | number = Date.now()): string {
  return `${longText.format(instant)} (${BERLIN_ZONE})`;
}

/** "05.01.26, 14:07" */
export function shortTimeText(instant: Date | number): string {
  return shortText.format(instant);
}

/** "05.01.26, 14:07:30" */
export function secondTimeText(instant: Date | number): string {
  return secondText.format(instant);
}

/** "Mo., 14:07" */
export function weekdayTimeText(instant: Date | number): string {
  return weekdayText.format(instant);
}

/** "Mi., 12.11., 14:07" */
export function weekdayDayTimeText(instant: Date | number): string {
  return weekdayDayText.format(instant);
}

/** "09:07" */
export function clockTimeText(instant: Date | number): string {
  return clockText.format(instant);
}

/** "09:07:30" */
export function preciseClockText(instant: Date | number): string {
  return preciseClock.format(instant);
}

/** "05.01., 14:07" */
export function dayTimeText(instant: Date | number): string {
  return dayText.format(instant);
}

/** "Januar" */
export function monthText(instant: Date | number): string {
  return monthName.format(instant);
}

/** The time for "Limit bis …": "15:00" for today, otherwise "Mi., 12.11., 15:00". */
export function untilText(instant: Date | number, now: Date | number): string {
  return (berlinDay(instant) === berlinDay(now) ? clockText : weekdayDayText).format(instant);
}
