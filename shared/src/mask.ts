/** The text that replaces secrets of the vault in stored, displayed and sent texts. */
export const MASK = '•••';

/** Whether any text inside a JSON value contains the mask. */
export function containsMask(value: unknown): boolean {
  return JSON.stringify(value)?.includes(MASK) ?? false;
}
