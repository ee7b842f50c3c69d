/**
 * Converts a day to its first moment in the daemon's time zone, and a time to ISO form. Undefined for an invalid text.
 */
export function dayStart(value: string | null): string | undefined {
  return moment(value, '00:00:00.000');
}

/** Like `dayStart`, but the last moment of the day. */
export function dayEnd(value: string | null): string | undefined {
  return moment(value, '23:59:59.999');
}

function moment(value: string | null, timeOfDay: string): string | undefined {
  if (!value) return undefined;
  const time = new Date(/^\d{4}-\d\d-\d\d$/.test(value) ? `${value}T${timeOfDay}` : value);
  return Number.isNaN(time.getTime()) ? undefined : time.toISOString();
}
