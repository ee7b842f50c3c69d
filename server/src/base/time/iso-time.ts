import { parseIsoTime } from '@norv/shared/berlin-time';

export { parseIsoTime } from '@norv/shared/berlin-time';

/**
 * The first and the last moment of the day in Berlin that a date without a time means, such as "2031-01-31". Null for
 * any other text and for a day that does not exist.
 */
export function wholeDay(date: string): { first: Date; last: Date } | null {
  const first = parseIsoTime(`${date}T00:00`);
  const last = parseIsoTime(`${date}T23:59:59.999`);
  return first && last && { first, last };
}
