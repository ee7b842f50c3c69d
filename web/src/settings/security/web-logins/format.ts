/**
 * Formats login times in German short form, with a fixed text for null.
 */
const loginTime = new Intl.DateTimeFormat('de-DE', { dateStyle: 'short', timeStyle: 'short' });

/** Formats a time such as "05.03.26, 09:05". */
export function formatLoginTime(time: string | null): string {
  return time === null ? 'noch nie' : loginTime.format(new Date(time));
}
