/** What was thrown, as text: anything can be. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** The code that the system or a library gave its error, such as `ENOENT`. */
export function errorCode(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : undefined;
}
