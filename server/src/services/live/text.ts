/** Converts a value to JSON text. A missing value becomes "null". */
export function jsonText(value: unknown): string {
  return JSON.stringify(value) ?? 'null';
}
