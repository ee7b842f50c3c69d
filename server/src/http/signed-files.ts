import type { IncomingMessage } from 'node:http';
import type { HttpContext } from './context.ts';

/**
 * Lets signed requests under `/file/` on to the path behind it, with the signing device as their access. "none"
 * is a request that has nothing to do with it.
 */
export function rewriteFile(_request: IncomingMessage, _http: HttpContext): 'none' | 'ok' | 'rejected' {
  return 'none';
}
