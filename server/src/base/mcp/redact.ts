import { isDeepStrictEqual } from 'node:util';
import { fields, parseJson } from '@norv/shared/json';

/** Takes vault values out of a text; null: only those of the whole workforce. */
export type Redact = (text: string, userId: string | null) => string;

/** The value with each text in it masked. The data of images is never scanned. */
export function redactValue(value: unknown, redact: (text: string) => string): unknown {
  if (typeof value === 'string') return redact(value);
  if (Array.isArray(value)) return value.map((item) => redactValue(item, redact));
  if (value === null || typeof value !== 'object') return value;
  if ('type' in value && value.type === 'image') return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, redactValue(member, redact)]),
  );
}

/** The harness asks with it whether a tool of its own may run, and runs the input that comes back. */
export const APPROVAL_TOOL = 'request_approval';

const FILE_WRITERS: unknown[] = ['Write', 'Edit', 'MultiEdit', 'NotebookEdit'];

/**
 * The answer to a permitted call whose input nobody changed; null for every other answer, which has to be masked.
 * What writes files gets the agent's own input back: the masked one would put "•••" in place of each password
 * that stands in the file.
 */
export function permittedAsAsked(
  asked: Record<string, unknown>,
  masked: Record<string, unknown>,
  answer: unknown,
): string | null {
  const decision = typeof answer === 'string' ? fields(parseJson(answer)) : {};
  if (decision.behavior !== 'allow' || !isDeepStrictEqual(decision.updatedInput, masked.input)) return null;
  const updatedInput = FILE_WRITERS.includes(asked.tool_name) ? asked.input : masked.input;
  return JSON.stringify({ behavior: 'allow', updatedInput });
}
