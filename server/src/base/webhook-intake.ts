/** The keys of webhooks, and what outside services send to them: made safe to measure, to store and to quote. */

import { randomBytes } from 'node:crypto';
import { parseJson } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import { decrypt, encrypt, tokenHash } from './encryption.ts';
import { safeEqual } from './safe-equal.ts';

/** The stored forms of a webhook's token. */
export interface HookSecret {
  /** To check it. */
  hash: string;
  /** To show the address again: sealed with the vault's key, as JSON. */
  sealed: string;
}

/** Storing the result in place of an earlier token ends the old address. */
export function newHookToken(key: Buffer): HookSecret & { token: string } {
  const token = randomBytes(24).toString('base64url');
  return { token, hash: tokenHash(token), sealed: JSON.stringify(encrypt(key, token)) };
}

/** Null when it can't be shown any more, for example under another key. Then the address needs a new token. */
export function openHookToken(key: Buffer, sealed: string | null | undefined): string | null {
  if (!sealed) return null;
  try {
    return decrypt(key, JSON.parse(sealed));
  } catch {
    return null;
  }
}

export function hookTokenMatches(
  expectedHash: string | null | undefined,
  token: string | null | undefined,
): boolean {
  return Boolean(expectedHash && token) && safeEqual(tokenHash(token ?? ''), expectedHash ?? '');
}

/** A body as JSON, as the fields of a form, or as its trimmed text; null when it is empty. */
export function readBody(text: string, contentType: string | null | undefined): unknown {
  const body = text.trim();
  if (!body) return null;
  const type = contentType?.toLowerCase() ?? '';
  const json = type.includes('json') || /^[[{]/.test(body) ? parseJson(body) : undefined;
  if (json !== undefined) return json;
  if (!type.includes('x-www-form-urlencoded')) return body;

  const form = Object.fromEntries(new URLSearchParams(body));
  // Some services send their event as the one field of a form.
  const event = Object.hasOwn(form, 'payload') ? parseJson(form.payload ?? '') : undefined;
  return event === undefined ? form : event;
}

/** Whether lists and objects lie in each other on more than `max` levels. Not by recursion: depth is the sender's. */
export function deeperThan(value: unknown, max: number): boolean {
  const open: { nested: object; level: number }[] = isNested(value) ? [{ nested: value, level: 1 }] : [];
  for (let next = open.pop(); next; next = open.pop()) {
    const { nested, level } = next;
    if (level > max) return true;
    for (const inner of Object.values(nested)) {
      if (isNested(inner)) open.push({ nested: inner, level: level + 1 });
    }
  }
  return false;
}

function isNested(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}

/** The media type without its parameters: the only part of the header that may go into a prompt's attribute. */
export function mimeOf(contentType: string | null | undefined): string | null {
  return /^[\w.+-]+\/[\w.+-]+/.exec(contentType ?? '')?.[0] ?? null;
}

/** The beginning of a body for a prompt. `value` is what `readBody` made of it, and `size` counts its bytes. */
export function excerpt(value: unknown, raw: string, max: number, size: number): string {
  const readable = value === null || typeof value === 'string' ? raw : compact(value, raw);
  if (readable.length <= max) return readable;
  return `${cut(readable, max)}\n… (gekürzt, ${size} Bytes insgesamt)`;
}

/** Without indentation, which would multiply deep values before they are cut. */
function compact(value: unknown, raw: string): string {
  try {
    return JSON.stringify(value) ?? raw;
  } catch {
    // `JSON.parse` reads values that are too deep to be written again.
    return raw;
  }
}
