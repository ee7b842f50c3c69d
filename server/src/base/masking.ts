/**
 * Decides where vault values are masked. Finding them in a text is the job of `services/vault/redact.ts`.
 *
 * Masking is for what is stored, shown or sent out, and it never happens between a gate and the tool: the gate
 * judges the result of `inputToRun`, and the input that the gate allows runs unchanged. Values are masked text by
 * text before they are serialised, because a mask in serialised JSON can replace a number or a field name.
 */

import { containsMask } from '@norv/shared/mask';

/** Replaces the vault values of one person and of the workforce in a text. */
export type Mask = (text: string) => string;

/** The harness's file tools. Their input stays on the machine, and a mask would change a path or destroy a file. */
const FILE_TOOLS: ReadonlySet<unknown> = new Set([
  'Read',
  'Glob',
  'Grep',
  'LS',
  'NotebookRead',
  'Write',
  'Edit',
  'MultiEdit',
  'NotebookEdit',
]);

/**
 * The input that a gate judges and that runs if the gate allows it. File tools keep the agent's own input. Every
 * other tool could send its input out, and therefore gets it masked.
 */
export function inputToRun(tool: unknown, input: unknown, mask: Mask): unknown {
  return FILE_TOOLS.has(tool) ? input : maskTexts(input, mask);
}

/**
 * Whether running a person's edit of a card would put the mask where a file or a path has a secret. The person
 * edits the masked input `shown`, and the edit runs as typed.
 */
export function editLosesSecret(tool: string, shown: unknown, edited: unknown): boolean {
  return FILE_TOOLS.has(tool) && containsMask(shown) && containsMask(edited);
}

/** Masks every text in a JSON value. */
export function maskTexts(value: unknown, mask: Mask): unknown {
  return mapTexts(value, (text) => mask(text));
}

/** Masks a tool's result. Only the `data` of an image block is spared, since a mask would corrupt the picture. */
export function maskResult<Result extends { content: Record<string, unknown>[] }>(
  result: Result,
  mask: Mask,
): unknown {
  const pictures = new Set(result.content.flatMap(({ type, data }) => (type === 'image' ? [data] : [])));
  return mapTexts(result, (text, path) =>
    path.length === 2 && path[0] === 'content' && path[1] === 'data' && pictures.has(text)
      ? text
      : mask(text),
  );
}

/**
 * Returns a JSON value with `change` applied to each text in it. Field names, numbers and the order stay unchanged, so
 * that the value remains valid even if a secret looks like a number or a field name. `path` contains the field names
 * that lead to the text; lists add nothing to it.
 */
export function mapTexts(
  value: unknown,
  change: (text: string, path: readonly string[]) => string,
  path: readonly string[] = [],
): unknown {
  if (typeof value === 'string') return change(value, path);
  if (Array.isArray(value)) return value.map((item) => mapTexts(item, change, path));
  if (value === null || typeof value !== 'object') return value;
  if ('toJSON' in value && typeof value.toJSON === 'function') return mapTexts(value.toJSON(), change, path);
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, mapTexts(member, change, [...path, name])]),
  );
}
