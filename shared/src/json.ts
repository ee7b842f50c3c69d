/** The first steps with JSON that came from outside or from a stored text, where nothing about it is known yet. */

/** An object whose members are still to be checked. */
export type Fields = Record<string, unknown>;

/** The value of a JSON text. Undefined, which no JSON means, where it is none. */
export function parseJson(text: string | null | undefined): unknown {
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Whether it is an object with names: neither null nor a list. */
export function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The members of such an object; none of anything else. */
export function fields(value: unknown): Fields {
  return isRecord(value) ? value : {};
}
