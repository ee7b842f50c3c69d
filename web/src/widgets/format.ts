import { joinNames, theAgent } from '@norv/shared/text';

const date = new Intl.DateTimeFormat('de-DE', { day: '2-digit', month: '2-digit', year: 'numeric' });
const longDate = new Intl.DateTimeFormat('de-DE', {
  timeZone: 'Europe/Berlin',
  day: 'numeric',
  month: 'long',
  year: 'numeric',
});
const whole = new Intl.NumberFormat('de-DE', { maximumFractionDigits: 0, useGrouping: 'always' });

/** Formats a date as "05.03.2026". */
export function formatDate(time: string | number | Date): string {
  return date.format(new Date(time));
}

/** Formats a deadline's day as "5. März 2026". The deadline is the last moment of that day in Berlin. */
export function formatLongDate(time: string | number | Date): string {
  return longDate.format(new Date(time));
}

/** Formats a frequency as "3× am Tag", or as "4× pro Woche" if it is below once a day. */
export function formatRate(perDay: number): string {
  if (perDay >= 1) return `${whole.format(Math.round(perDay))}× am Tag`;
  return `${Math.max(1, Math.round(perDay * 7))}× pro Woche`;
}

/** Formats the duration of a run as "2.3 s", or as "12 s" from ten seconds on. */
export function formatSeconds(milliseconds: number | null | undefined): string {
  if (milliseconds === null || milliseconds === undefined) return '–';
  const seconds = milliseconds / 1000;
  return `${milliseconds < 10_000 ? seconds.toFixed(1) : Math.round(seconds)} s`;
}

/**
 * Joins the agents' names in the dative, as in "bei Anna und dem CEO". Without agents, the result is "den Agenten".
 */
export function agentNames(agents: readonly { name: string }[]): string {
  return joinNames(agents.map(({ name }) => theAgent(name, 'dative'))) || 'den Agenten';
}

/** Indents JSON. Any other text is returned unchanged. */
export function prettyJson(text: string): string {
  try {
    return JSON.stringify(JSON.parse(text), null, 2);
  } catch {
    return text;
  }
}
