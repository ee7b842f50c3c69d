import { errorCode, errorText } from '@norv/shared/errors';
import { isBlocked } from '#base/net-guard/index.ts';

/** A failure of a tool server or of the connection to it. The message is German and may be shown. */
export class McpError extends Error {
  override readonly name = 'McpError';
  /** An HTTP status or a JSON-RPC error code. */
  readonly code?: number;

  constructor(message: string, code?: number) {
    super(message);
    this.code = code;
  }
}

/** The session, the process or the server is gone. Only a new client can reach the server again. */
export class ConnectionLost extends McpError {}

/** The server does not know the session any more, and has refused the request for this reason. */
export class SessionForgotten extends ConnectionLost {}

/** No connection came about, so the server has never got the request. */
export class NotReached extends ConnectionLost {}

const WITHOUT_CONNECTION = [
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
];

/** Whether a fetch failed before there was a connection. */
export function isNotReached(error: unknown): boolean {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  return WITHOUT_CONNECTION.includes(errorCode(cause) ?? '');
}

export function abortedError(): McpError {
  return new McpError('abgebrochen');
}

export function timeoutError(timeoutMs: number, operation: string): McpError {
  return new McpError(`Zeitüberschreitung nach ${Math.round(timeoutMs / 1000)} s (${operation})`);
}

export function tooLargeError(maxBytes: number): McpError {
  return new McpError(`Antwort zu groß (über ${Math.round(maxBytes / 1000)} kB)`);
}

/**
 * Why a fetch failed: the network guard's refusal, the system's error code, or else the error's message.
 * The message may quote a header value, so scrub the result.
 */
export function networkFailureReason(error: unknown): string {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  return isBlocked(error) ? errorText(cause) : (errorCode(cause) ?? errorText(cause));
}
