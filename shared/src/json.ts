/** Functions for reading JSON from outside or from stored texts, whose content is not known yet. */

/** An object whose members are still to be checked. */
export type Fields = Record<string, unknown>;

/** Parses a JSON text. Returns undefined for an invalid or missing one. */
export function parseJson(text: string | null | undefined): unknown {
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Whether the value is an object, and neither null nor a list. */
export function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Returns an object unchanged, and an empty object for any other value. */
export function fields(value: unknown): Fields {
  return isRecord(value) ? value : {};
}

/** Returns a text unchanged, and an empty text for any other value. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** Returns a whole number, also one that was sent as text, as some models do. Returns undefined for any other value. */
export function integerOf(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && Number.isInteger(number) ? number : undefined;
}

/** Returns a list unchanged, and an empty list for any other value. */
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Returns the texts in a list, without its other entries. Returns an empty list for any other value. */
export function textsOf(value: unknown): string[] {
  return listOf(value).filter((entry) => typeof entry === 'string');
}

/** Returns the texts in a stored JSON list. Returns an empty list for a missing or damaged one. */
export function parseTexts(json: string | null | undefined): string[] {
  return textsOf(parseJson(json));
}
