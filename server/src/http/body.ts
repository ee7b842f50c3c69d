/**
 * Reads the bodies of requests and their fields.
 *
 * Keep in mind:
 * - The readers refuse a text of more than 2,000 characters and a list of more than 500 entries with 400 and the
 *   field's name. A route that takes more, or that cuts instead of refusing, passes its own limit; the common ones are
 *   in `shared/src/limits.ts`.
 * - `field`, `picked` and `fields(body)` hand on up to four million characters unread. A service bounds what a route
 *   passes on unread, before a pattern, a parser or a loop sees it.
 * - A pattern that ends in `+$` or has two open repetitions takes quadratic time on a long run: use `trimTrailing` from
 *   `shared/src/text.ts`, or cut the text first.
 */

import type { IncomingMessage, ServerResponse } from 'node:http';
import { sizeText } from '@norv/shared/format';
import { fields, isRecord } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { INCOMPLETE, parseJsonBody, readText, toBrokenConnectionError } from '#base/request-body.ts';

/** The longest JSON body, in UTF-16 code units. */
const JSON_MAX = 4_000_000;

/** How long the sender of a body may pause before the request is ended. */
const SILENCE_MS = 5 * 60_000;

/** Reads the body as JSON, which can be any value. An empty body gives an empty object. */
export async function readJson(request: IncomingMessage): Promise<unknown> {
  const text = await readText(request, JSON_MAX);
  return text === '' ? {} : parseJsonBody(text);
}

/** Reads at most `max` bytes. A longer body is still read to its end, because the sender would miss the refusal. */
export function readRaw(request: IncomingMessage, max: number): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    let pieces: Buffer[] = [];
    let size = 0;
    request.on('data', (piece: Buffer) => {
      size += piece.length;
      if (size <= max) pieces.push(piece);
      else pieces = [];
    });
    request.on('end', () => {
      if (size <= max) resolve(Buffer.concat(pieces));
      else reject(new HttpError(413, tooLarge(max)));
    });
    request.on('error', (error) => reject(toBrokenConnectionError(error)));
  });
}

export function tooLarge(max: number): string {
  return `Zu groß (max. ${sizeText(max)})`;
}

/** Ends the request if its sender pauses for too long. There is no limit for the total time of a slow upload. */
export function endWhenSilent(
  request: IncomingMessage,
  response: ServerResponse,
  ms: number = SILENCE_MS,
): void {
  request.setTimeout(ms, () => {
    // Destroy the request with an error. Otherwise a handler that reads the body would wait for ever.
    request.destroy(new HttpError(408, INCOMPLETE));
  });
  // Without a listener, Node would also cut off answers that take this long, such as that of a tool which waits for a
  // person.
  response.on('timeout', () => {});
}

// Readers for the fields of a body. A field of an unexpected type counts as missing.

/** The longest text that a reader accepts unless the route gives another limit, in UTF-16 code units. */
const TEXT_MAX = 2000;

/** The longest list that a reader accepts unless the route gives another limit. */
const LIST_MAX = 500;

/**
 * How long a text may be:
 * - a number: a longer text is refused with 400 and the field's name.
 * - `max` and `message`: a longer text is trimmed, and refused with that sentence if it is still too long.
 * - `cutTo`: a longer text loses its leading white space and is cut, never refused.
 */
export type TextLimit = number | { max: number; message: string; status?: number } | { cutTo: number };

/** The limit for titles and names that the service shortens anyway. They are never refused. */
export const SHORTENED: TextLimit = { cutTo: TEXT_MAX };

/**
 * No limit. Use it if the service checks the length itself, with its own message, before any pattern or parser runs.
 */
export const CHECKED_LATER: TextLimit = Number.POSITIVE_INFINITY;

/** The unchecked value of a field; undefined if it is missing. The caller must limit its size. */
export function field(body: unknown, name: string): unknown {
  return Object.hasOwn(fields(body), name) ? fields(body)[name] : undefined;
}

/** The listed fields that are present, unchecked. Use it if null and a missing field have different meanings. */
export function picked<Name extends string>(body: unknown, ...names: Name[]): Partial<Record<Name, unknown>> {
  const given = fields(body);
  const there = names.filter((name) => Object.hasOwn(given, name)).map((name) => [name, given[name]]);
  return Object.fromEntries(there);
}

/** A text; empty if the field is missing. */
export function text(body: unknown, name: string, limit?: TextLimit): string {
  return textOrNull(body, name, limit) ?? '';
}

/** A text; undefined if the field is missing. */
export function optionalText(body: unknown, name: string, limit?: TextLimit): string | undefined {
  return textOrNull(body, name, limit) ?? undefined;
}

/** A text, null if null was sent, and undefined if the field is missing. Null removes the stored value. */
export function nullableText(body: unknown, name: string, limit?: TextLimit): string | null | undefined {
  return field(body, name) === null ? null : optionalText(body, name, limit);
}

export function textOrNull(body: unknown, name: string, limit: TextLimit = TEXT_MAX): string | null {
  const value = field(body, name);
  return typeof value === 'string' ? bounded(value, name, limit) : null;
}

/** Throws if a text is too long in a body that the route passes on without reading it. */
export function assertTextFits(body: unknown, name: string, max: number): void {
  textOrNull(body, name, max);
}

function bounded(value: string, name: string, limit: TextLimit): string {
  if (typeof limit === 'number') {
    if (value.length > limit) throw new HttpError(400, `${name} ist zu lang (max. ${limit} Zeichen).`);
    return value;
  }
  if ('cutTo' in limit) return value.length > limit.cutTo ? cut(value.trimStart(), limit.cutTo) : value;
  const fitted = value.length > limit.max ? value.trim() : value;
  if (fitted.length > limit.max) throw new HttpError(limit.status ?? 400, limit.message);
  return fitted;
}

/** An object; null if the field is missing. */
export function objectOrNull(body: unknown, name: string): Record<string, unknown> | null {
  const value = field(body, name);
  return isRecord(value) ? value : null;
}

/** Converts any value to text. */
export function asText(value: unknown): string {
  return typeof value === 'string' ? value : JSON.stringify(value);
}

/** The field's value if it is one of the known ones; undefined otherwise. */
export function choice<const T>(body: unknown, name: string, known: readonly T[]): T | undefined {
  const value = field(body, name);
  return known.find((one) => one === value);
}

/** Whether the field is exactly true. */
export function isTrue(body: unknown, name: string): boolean {
  return field(body, name) === true;
}

/** A boolean; undefined if the field is missing. */
export function flag(body: unknown, name: string): boolean | undefined {
  const value = field(body, name);
  return typeof value === 'boolean' ? value : undefined;
}

export function number(body: unknown, name: string): number | undefined {
  const value = field(body, name);
  return typeof value === 'number' ? value : undefined;
}

export function wholeNumber(body: unknown, name: string): number | undefined {
  const value = number(body, name);
  return Number.isInteger(value) ? value : undefined;
}

/** The maximum number of entries. A longer list is refused with 400 and the field's name, or shortened with `cutTo`. */
export type ListLimit = number | { cutTo: number };

/** A list; null if the field is missing. */
export function list(body: unknown, name: string, limit: ListLimit = LIST_MAX): unknown[] | null {
  const value = field(body, name);
  if (!Array.isArray(value)) return null;
  if (typeof limit !== 'number') return value.slice(0, limit.cutTo);
  if (value.length > limit) throw new HttpError(400, `${name} ist zu lang (max. ${limit} Einträge).`);
  return value;
}

/** A list whose entries are converted to text; undefined if the field is missing. */
export function textList(body: unknown, name: string, limit?: ListLimit): string[] | undefined {
  return list(body, name, limit)?.map((entry) => bounded(asText(entry), name, TEXT_MAX));
}
