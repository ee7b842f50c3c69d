/** Tells an agent that its action was sent, but not answered. It would otherwise send a mail or an order again. */
export const UNKNOWN_OUTCOME =
  'Ob die Aktion ausgeführt wurde, ist nicht bekannt. Sieh nach, bevor du sie wiederholst.';

/** Returns the message of a thrown value, which may be anything. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Returns the first line of a thrown value's message. Git and browsers add many lines of details after it. */
export function errorLine(error: unknown): string {
  return errorText(error).split('\n', 1)[0] ?? '';
}

/** Returns the error code of the system or a library, such as `ENOENT`. */
export function errorCode(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : undefined;
}
