import type { Exchange, HttpContext, Taken } from './context.ts';

/** A call from outside that sets off a routine. Its token is the key. */
export function receiveWebhook(
  _exchange: Exchange,
  _http: HttpContext,
  _routineId: string,
  _token: string,
): Taken {
  return false;
}

/** A call from outside that writes into a live artifact. Its token is the key. */
export function receiveArtifactWebhook(
  _exchange: Exchange,
  _http: HttpContext,
  _artifactId: string,
  _token: string,
): Taken {
  return false;
}
