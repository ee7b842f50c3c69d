const CODE = 'ENORVBLOCKED';

/** What the guard refused. The message may be shown: it never holds an address of the inner network. */
export class BlockedTarget extends Error {
  override readonly name = 'BlockedTarget';
  readonly code = CODE;
}

/** Whether the guard refused, also when its error is the cause of another one. */
export function isBlocked(error: unknown): boolean {
  return hasCode(error) || (error instanceof Error && hasCode(error.cause));
}

function hasCode(error: unknown): boolean {
  return typeof error === 'object' && error !== null && 'code' in error && error.code === CODE;
}
