import { finished } from 'node:stream';
import { NO_FRAMING } from './answers.ts';
import type { Exchange } from './context.ts';

/** How long the sender of a refused request may continue to send. */
const LINGER_MS = 5000;

/**
 * Refuses a request without using its body, and closes the connection. Most clients read the answer only after they
 * have sent the body, and closing at once would reset the connection. The rest of the body is therefore discarded for
 * a while.
 */
export function refuseUnread(
  { request, response }: Exchange,
  status: number,
  error: string,
  headers: Record<string, string> = {},
): void {
  const body = JSON.stringify({ error });
  response.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'content-length': Buffer.byteLength(body),
    'cache-control': 'no-store',
    ...NO_FRAMING,
    ...headers,
    connection: 'close',
  });
  response.write(body);
  const close = () => response.end();
  const limit = setTimeout(close, LINGER_MS);
  finished(request, () => {
    clearTimeout(limit);
    close();
  });
  request.resume();
}
