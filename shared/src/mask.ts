/** Replaces a vault value in texts that are stored, shown or sent out. */
export const MASK = '•••';

/** Whether any text inside a JSON value contains the mask. */
export function holdsMask(value: unknown): boolean {
  return JSON.stringify(value)?.includes(MASK) ?? false;
}
