import { parseIsoTime, wholeDay } from '#base/time/iso-time.ts';

/** Converts a day to its first moment in Berlin, and a time to ISO form. Undefined for an invalid text. */
export function dayStart(value: string | null): string | undefined {
  return moment(value, 'first');
}

/** Like `dayStart`, but the last moment of the day. */
export function dayEnd(value: string | null): string | undefined {
  return moment(value, 'last');
}

function moment(value: string | null, end: 'first' | 'last'): string | undefined {
  if (!value) return undefined;
  const time = wholeDay(value)?.[end] ?? parseIsoTime(value);
  return time?.toISOString();
}
