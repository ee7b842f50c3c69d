/** The limits of a routine's fields, and functions that read the values which agents and people send. */

import { type RoutineKind, WEBHOOK_MAX_PER_DAY } from '@norv/shared/records/routine';
import { cut, singleLine } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';

export const TITLE_MAX = 60;
export const TEXT_MAX = 2000;

export const SCHEDULE_HELP =
  'z. B. jede Minute · alle 5min · stündlich · alle 4h · täglich 08:00 · werktags 08:00, 14:00 · freitags 16:00 · mo, mi 09:30';
export const SCHEDULE_REFUSAL = `Takt nicht verstanden. Möglich: ${SCHEDULE_HELP}`;
export const WEBHOOK_SCHEDULE_TEXT = 'bei jedem Webhook-Aufruf';

const WEBHOOK_MAX_PER_DAY_LIMIT = 5000;

/** Returns the requested daily limit of calls, or the default of the routine's kind. */
export function readMaxPerDay(value: unknown, kind: RoutineKind): number {
  // `Number` throws for some objects, and this value comes from outside.
  const wanted = typeof value === 'object' ? Number.NaN : Math.round(Number(value));
  const isValid = Number.isFinite(wanted) && wanted >= 1;
  return isValid ? Math.min(wanted, WEBHOOK_MAX_PER_DAY_LIMIT) : WEBHOOK_MAX_PER_DAY[kind];
}

/** Normalises a title to one line. Returns an empty string if nothing is left. */
export function cleanTitle(title: string): string {
  return cut(singleLine(cut(title, TEXT_MAX)), TITLE_MAX).trimEnd();
}

/** A person's message or task for a routine. Throws a 400 when it is empty or too long. */
export function checkedText(text: string): string {
  if (text.length > TEXT_MAX) throw new HttpError(400, `Text zu lang (max. ${TEXT_MAX} Zeichen)`);
  if (!text.trim()) throw new HttpError(400, 'Text fehlt');
  return text.trim();
}
