/** The rules by which all built-in tools read an agent's arguments. */
import type { Fields } from '@norv/shared/json';
import { ToolError } from './request.ts';

const LIST_MAX_CHARS = 10_000;

/** The trimmed text form of a value; empty for an absent one. */
export function textArg(value: unknown): string {
  return String(value ?? '').trim();
}

export function requiredText(args: Fields, name: string): string {
  const text = textArg(args[name]);
  if (!text) throw new ToolError(`${name} fehlt.`);
  return text;
}

/** Converts a value to a count from 1 to `max`. Zero and anything that is not a number become `fallback`. */
export function clamp(value: unknown, fallback: number, max: number): number {
  return Math.min(max, Math.max(1, Math.trunc(Number(value) || fallback)));
}

/** The items of a JSON array, or of a text split at commas and semicolons outside quotes and angle brackets. */
export function list(value: unknown): string[] {
  const items: unknown[] = Array.isArray(value) ? value : splitList(String(value ?? ''));
  return items.map(textArg).filter(Boolean);
}

/** An id as one segment of a path. Dots survive the encoding, and a URL would resolve them to another resource. */
export function pathSegment(id: string, name: string): string {
  if (id === '.' || id === '..') throw new ToolError(`${name} ungültig.`);
  return percentEncode(id);
}

/** Like `encodeURIComponent`, but replaces a lone surrogate instead of throwing. */
export function percentEncode(text: string): string {
  return encodeURIComponent(Buffer.from(text).toString());
}

/** Whether the text is a bare media type, which is safe to put into a header. */
export function isMediaType(text: string): boolean {
  return /^[\w.+-]+\/[\w.+-]+$/.test(text);
}

function splitList(text: string): string[] {
  if (text.length > LIST_MAX_CHARS) {
    throw new ToolError(
      `Liste zu lang (${text.length} Zeichen, höchstens ${LIST_MAX_CHARS}) — weniger Empfänger bzw. Teilnehmer auf einmal.`,
    );
  }
  // An opening character after these positions has no partner, and searching for one each time would be quadratic.
  const lastQuote = text.lastIndexOf('"');
  const lastBracket = text.lastIndexOf('>');
  const items: string[] = [];
  let start = 0;
  for (let index = 0; index < text.length; index++) {
    const character = text[index];
    if (character === '"' && index < lastQuote) index = text.indexOf('"', index + 1);
    else if (character === '<' && index < lastBracket) index = text.indexOf('>', index + 1);
    else if (character === ',' || character === ';') {
      items.push(text.slice(start, index));
      start = index + 1;
    }
  }
  return [...items, text.slice(start)];
}
