/** Fills the placeholders in the texts of message routines with values from a webhook call. */

import { cut, cutWithEllipsis } from '@norv/shared/text';
import type { RoutineCall } from './types.ts';

/** Enough for what somebody writes in a contact form. */
const VALUE_MAX = 4000;
const HEADER_MAX = 200;

/** Parts of the names of headers that hold signatures, credentials or network addresses. */
const PRIVATE_HEADER = /sig|token|secret|key|auth|cookie|password|forwarded|real-ip|intern/;

export interface TemplateValues {
  /** The parsed body. */
  value: unknown;
  body: string;
  /** The headers that `selectHeaders` kept. */
  headers: Readonly<Record<string, string>>;
}

const PLACEHOLDER = /\{\{\s*([\p{L}\p{N}_.[\]-]+)\s*\}\}/gu;

/**
 * Replaces `{{inhalt}}`, `{{kopf.<name>}}` and paths such as `{{commits[0].author}}`. Unknown placeholders become
 * empty.
 */
export function fillTemplate(template: string, values: TemplateValues): string {
  // Cache each value's text, because a template may use a large value many times.
  const known = new Map<string, string>();
  return template.replace(PLACEHOLDER, (_placeholder, path: string) => {
    const text = known.get(path) ?? valueAt(values, path);
    known.set(path, text);
    return text;
  });
}

function valueAt({ value, body, headers }: TemplateValues, path: string): string {
  if (path === 'inhalt') return cutWithEllipsis(body, VALUE_MAX);
  if (path.startsWith('kopf.')) return ownMember(headers, path.slice(5).toLowerCase()) ?? '';
  return cutWithEllipsis(placeholderText(follow(value, path)), VALUE_MAX);
}

function follow(value: unknown, path: string): unknown {
  const parts = path
    .replace(/\[(\d+)\]/g, '.$1')
    .split('.')
    .filter(Boolean);
  return parts.reduce<unknown>(
    (inner, part) => (typeof inner === 'object' && inner !== null ? ownMember(inner, part) : undefined),
    value,
  );
}

/** Reads only own properties. Inherited ones, such as `constructor`, do not come from the caller. */
function ownMember<T>(record: Readonly<Record<string, T>> | object, name: string): T | undefined {
  return Object.hasOwn(record, name) ? (record as Record<string, T>)[name] : undefined;
}

function placeholderText(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(value ?? '');
  try {
    return JSON.stringify(value);
  } catch {
    // The value is nested too deeply for `JSON.stringify`.
    return '';
  }
}

/** Selects the headers that may be stored and shown to agents: `User-Agent`, and `x-` headers without secrets. */
export function selectHeaders(headers: RoutineCall['headers']): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers).flatMap(([name, value]) => {
      const lower = name.toLowerCase();
      const isWanted = lower === 'user-agent' || lower.startsWith('x-');
      if (value === undefined || !isWanted || PRIVATE_HEADER.test(lower)) return [];
      return [[lower, cut([value].flat().join(', '), HEADER_MAX)]];
    }),
  );
}
