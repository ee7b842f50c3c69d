const CODE = 'ENORVBLOCKED';

/**
 * Thrown when the guard refuses a request. The message may be shown to people: it never contains an address of the
 * local network.
 */
export class BlockedTarget extends Error {
  override readonly name = 'BlockedTarget';
  readonly code = CODE;
}

/** Whether the guard refused a request. Also recognises its error as the cause of another one. */
export function isBlocked(error: unknown): boolean {
  return hasCode(error) || (error instanceof Error && hasCode(error.cause));
}

function hasCode(error: unknown): boolean {
  return typeof error === 'object' && error !== null && 'code' in error && error.code === CODE;
}
