/**
 * The tokens of webhooks, and the bodies that outside services send to them. Bodies are checked and shortened, so that
 * they can safely be stored and quoted.
 */

import { randomBytes } from 'node:crypto';
import { parseJson } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import { decodeText } from './decode-text.ts';
import { decrypt, encrypt, tokenHash } from './encryption.ts';
import { safeEqual } from './safe-equal.ts';

/** The stored forms of a webhook's token. */
export interface HookSecret {
  /** The token's hash, with which calls are checked. */
  hash: string;
  /** The token encrypted with the vault's key, as JSON, so that the address can be shown again. */
  sealed: string;
}

/** Creates a new token. Storing it in place of an earlier one makes the old address invalid. */
export function newHookToken(key: Buffer): HookSecret & { token: string } {
  const token = randomBytes(24).toString('base64url');
  return { token, hash: tokenHash(token), sealed: JSON.stringify(encrypt(key, token)) };
}

/**
 * Decrypts a token. Null if that is impossible, for example after the key has changed. The webhook then needs a new
 * token.
 */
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

/**
 * Decodes a body. In a form, each field and file can have an encoding of its own. Pictures and other files that are no
 * text are replaced by their names.
 */
export function bodyText(body: Buffer, contentType: string | null | undefined): string {
  if (!contentType?.toLowerCase().includes('multipart/form-data')) return decodeText(body);
  const bytes = body.toString('latin1');
  const separator = separatorOf(bytes);
  const parts = bytes.split(separator).map((part) => {
    const [head = ''] = part.split('\r\n\r\n', 1);
    const name = /\sfilename="([^"\r\n]*)"/i.exec(head)?.[1];
    const isText = name === undefined || !part.includes('\0');
    const content = isText ? part.slice(head.length) : `\r\n\r\n${name} (Datei nicht gespeichert)`;
    // The lines above a file have the encoding of the form.
    return [head, content].map((text) => decodeText(Buffer.from(text, 'latin1'))).join('');
  });
  return parts.join(separator);
}

/** Parses a body as JSON or as the fields of a form, and otherwise returns its trimmed text. Null if it is empty. */
export function readBody(text: string, contentType: string | null | undefined): unknown {
  const body = text.trim();
  if (!body) return null;
  const type = contentType?.toLowerCase() ?? '';
  const json = type.includes('json') || /^[[{]/.test(body) ? parseJson(body) : undefined;
  if (json !== undefined) return json;
  const isMultipart = type.includes('multipart/form-data');
  if (!isMultipart && !type.includes('x-www-form-urlencoded')) return body;

  const fields = new Map<string, string[]>();
  for (const [name, value] of isMultipart ? multipartFields(body) : new URLSearchParams(utf8Form(body))) {
    const values = fields.get(name);
    if (values) values.push(value);
    else fields.set(name, [value]);
  }
  if (fields.size === 0) return body;
  // Some services send their event as JSON in a single form field.
  const event = parseJson(fields.get('payload')?.at(-1) ?? '');
  if (event !== undefined) return event;
  // A group of checkboxes sends one field for each tick, all with the same name.
  return Object.fromEntries(
    [...fields].map(([name, values]) => [name, values.length > 1 ? values : values[0]]),
  );
}

/** Returns what separates the parts of a multipart form: a line break, and the text of the body's first line. */
const separatorOf = (body: string): string => `\r\n${body.split('\r\n', 1)[0]}`;

/** Reads the fields of a multipart form, as scripts on websites send it. */
function multipartFields(body: string): [name: string, value: string][] {
  return `\r\n${body}`.split(separatorOf(body)).flatMap((part) => {
    const start = part.indexOf('\r\n\r\n');
    const name = /\sname="([^"\r\n]*)"/i.exec(part.slice(0, Math.max(start, 0)))?.[1];
    return name === undefined ? [] : [[name, part.slice(start + 4)]];
  });
}

/** Returns a form's text with its characters encoded as UTF-8, the only encoding that `URLSearchParams` reads. */
function utf8Form(body: string): string {
  return body.replace(/(?:%[\da-f]{2})+/gi, (codes) =>
    encodeURIComponent(decodeText(Buffer.from(codes.replaceAll('%', ''), 'hex'))),
  );
}

/**
 * Whether lists and objects are nested more than `max` levels deep. Not recursive, because the sender determines the
 * depth.
 */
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

/** The media type without its parameters. Only this part of the header is safe in a prompt's attribute. */
export function mimeOf(contentType: string | null | undefined): string | null {
  return /^[\w.+-]+\/[\w.+-]+/.exec(contentType ?? '')?.[0] ?? null;
}

/**
 * The beginning of a body for a prompt. `value` is the result of `readBody`, and `size` is the length in bytes of the
 * body as it was received, of which `raw` may be only the beginning.
 */
export function excerpt(value: unknown, raw: string, max: number, size: number, isWhole = true): string {
  const readable = value === null || typeof value === 'string' ? raw : compact(value, raw);
  if (isWhole && readable.length <= max) return readable;
  return `${cut(readable, max)}\n… (gekürzt, ${size} Bytes insgesamt)`;
}

/** Formats JSON without indentation, which would make deep values much longer before they are cut. */
function compact(value: unknown, raw: string): string {
  try {
    return JSON.stringify(value) ?? raw;
  } catch {
    // `JSON.parse` can read values that are too deep for `JSON.stringify`.
    return raw;
  }
}
