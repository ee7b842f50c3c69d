import { asText } from '#services/text.ts';

/**
 * Matches the tags that some models leave behind from their own tool call inside an argument. The first two
 * alternatives are never part of a value. The others also occur as ordinary tags.
 */
const TAG =
  /<\/?antml:|<parameter\s+name=|<(?<opened>parameter|instructions|memory|fact|rationale|role|name|invoke)(?=[\s>])|<\/(?<closed>parameter|instructions|memory|fact|rationale|role|name|invoke)>/g;

/** Returns one argument from a model as clean text, or undefined if it is missing. */
export function sanitize(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  const text = asText(value);
  return text.slice(0, remnantStart(text)).trim();
}

/** Cleans all arguments of a tool call, including the texts inside lists. Other values stay as they are. */
export function sanitizeAll(args: Record<string, unknown>): Record<string, unknown> {
  const clean = (value: unknown) => (typeof value === 'string' ? sanitize(value) : value);
  return Object.fromEntries(
    Object.entries(args).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.map(clean) : clean(value),
    ]),
  );
}

/** Returns where leftover tags begin. A closing tag counts as one only if the text has not opened it before. */
function remnantStart(text: string): number | undefined {
  const open = new Map<string, number>();
  for (const { index, groups: { opened, closed } = {} } of text.matchAll(TAG)) {
    if (opened) {
      open.set(opened, (open.get(opened) ?? 0) + 1);
      continue;
    }
    const count = closed ? (open.get(closed) ?? 0) : 0;
    if (!closed || count === 0) return index;
    open.set(closed, count - 1);
  }
  return undefined;
}
