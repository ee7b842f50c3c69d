import { asText } from '#services/text.ts';

/**
 * The tags that some models leave of their own tool call inside an argument. The first two alternatives are never part
 * of a value; the others, opening and closing, are ordinary tags as well.
 */
const TAG =
  /<\/?antml:|<parameter\s+name=|<(?<opened>parameter|instructions|memory|fact|rationale|role|name|invoke)(?=[\s>])|<\/(?<closed>parameter|instructions|memory|fact|rationale|role|name|invoke)>/g;

/** What a model passed for one argument, as clean text. A missing value stays missing. */
export function sanitize(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  const text = asText(value);
  return text.slice(0, remnantStart(text)).trim();
}

/** All arguments of a tool call, with the texts inside lists. Other values stay as they are. */
export function sanitizeAll(args: Record<string, unknown>): Record<string, unknown> {
  const clean = (value: unknown) => (typeof value === 'string' ? sanitize(value) : value);
  return Object.fromEntries(
    Object.entries(args).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.map(clean) : clean(value),
    ]),
  );
}

/** Where the remnants begin. A closing tag is one only if the text did not open it before. */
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
