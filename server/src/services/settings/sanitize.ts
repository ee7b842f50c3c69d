import { asText } from '#services/text.ts';

/** Where the remnants begin that some models leave of their own tool call inside an argument. */
const REMNANT =
  /<\/(?:parameter|instructions|memory|fact|rationale|role|name|invoke)>|<parameter\s+name=|<\/?antml:/;

/** What a model passed for one argument, as clean text. A missing value stays missing. */
export function sanitize(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  const text = asText(value);
  const remnant = text.search(REMNANT);
  return (remnant < 0 ? text : text.slice(0, remnant)).trim();
}

/** All arguments of a tool call; those that are no text stay as they are. */
export function sanitizeAll(args: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(args).map(([name, value]) => [name, typeof value === 'string' ? sanitize(value) : value]),
  );
}
