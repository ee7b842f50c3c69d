import { cut, singleLine } from '@norv/shared/text';
import { inertText } from '#prompts/result-block.ts';

/** A message as the name of its chat, until a better one is found. */
export function oneLineShort(text: string): string {
  const line = singleLine(text);
  return line.length > 60 ? `${cut(line, 59).trimEnd()}…` : line;
}

/** What an agent passed to a tool, whatever it is, as text. `String` loses an object's content, or fails on it. */
export function asText(value: unknown): string {
  if (Array.isArray(value)) return value.map(asText).join();
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '');
}

/** What another model wrote, for a prompt: it forms neither a tag nor a line of its own, but reads as it was. */
export function oneLine(text: string): string {
  return inertText(text).replace(/[\p{Cc}\u2028\u2029]+/gu, ' ');
}

/** A name as it is compared: whatever its case and the spaces around it. */
export function loose(name: string): string {
  return name.trim().toLowerCase();
}
