import type { IncomingMessage, ServerResponse } from 'node:http';
import { fields, isRecord } from '@norv/shared/json';
import { HttpError } from '#base/http-error.ts';
import { brokenOff, INCOMPLETE, parseJson, readText } from '#base/request-body.ts';

/** The longest JSON body, in UTF-16 code units. */
const JSON_MAX = 4_000_000;

/** How long a body may stand still before its request ends. */
const SILENCE_MS = 5 * 60_000;

/** Reads the body as JSON: any value, and an empty object for an empty body. */
export async function readJson(request: IncomingMessage): Promise<unknown> {
  const text = await readText(request, JSON_MAX);
  return text === '' ? {} : parseJson(text);
}

/** Reads at most `max` bytes. More than that is read to its end all the same, so that the refusal arrives. */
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
    request.on('error', (error) => reject(brokenOff(error)));
  });
}

export function tooLarge(max: number): string {
  return `Zu groß (max. ${Math.round(max / 1024)} KB)`;
}

/** A body may take as long as the line needs, but one that stands still ends its request, whoever reads it. */
export function endWhenSilent(
  request: IncomingMessage,
  response: ServerResponse,
  ms: number = SILENCE_MS,
): void {
  request.setTimeout(ms, () => {
    // With an error, or whoever reads the body would wait for ever.
    request.destroy(new HttpError(408, INCOMPLETE));
  });
  // Without a listener Node would cut answers as well that take longer than that, such as a tool's that waits for a
  // person.
  response.on('timeout', () => {});
}

// What a body holds. A field of another kind than expected counts as missing.

/** A field as it was sent; undefined when it is missing. */
export function field(body: unknown, name: string): unknown {
  return Object.hasOwn(fields(body), name) ? fields(body)[name] : undefined;
}

/** Those of the named fields that are there, as they were sent: null and a missing field can mean two things. */
export function picked<Name extends string>(body: unknown, ...names: Name[]): Partial<Record<Name, unknown>> {
  const given = fields(body);
  const there = names.filter((name) => Object.hasOwn(given, name)).map((name) => [name, given[name]]);
  return Object.fromEntries(there);
}

/** A text, empty when it is missing. */
export function text(body: unknown, name: string): string {
  return textOrNull(body, name) ?? '';
}

/** A text, undefined when it is missing. */
export function optionalText(body: unknown, name: string): string | undefined {
  return textOrNull(body, name) ?? undefined;
}

/** A text or null as it was sent, undefined when it is missing: null takes something away. */
export function nullableText(body: unknown, name: string): string | null | undefined {
  return field(body, name) === null ? null : optionalText(body, name);
}

export function textOrNull(body: unknown, name: string): string | null {
  const value = field(body, name);
  return typeof value === 'string' ? value : null;
}

/** An object with fields of its own, null when it is missing. */
export function objectOrNull(body: unknown, name: string): Record<string, unknown> | null {
  const value = field(body, name);
  return isRecord(value) ? value : null;
}

/** Any value as text. */
export function asText(value: unknown): string {
  return typeof value === 'string' ? value : JSON.stringify(value);
}

/** Whether the field is exactly true. */
export function isTrue(body: unknown, name: string): boolean {
  return field(body, name) === true;
}

/** A switch, undefined unless it is on or off. */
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

/** A list, null when it is missing. */
export function list(body: unknown, name: string): unknown[] | null {
  const value = field(body, name);
  return Array.isArray(value) ? value : null;
}
