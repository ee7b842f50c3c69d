/** The first moment of a day in the daemon's time zone, or a given time. What can't be read sets no bound. */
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
