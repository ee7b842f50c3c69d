import { finished } from 'node:stream';
import { NO_FRAMING } from './answers.ts';
import type { Exchange } from './context.ts';

/** How long a refused sender may go on until it has noticed. */
const LINGER_MS = 5000;

/**
 * Refuses a request whose body nobody wants, and closes the connection. Closed at once, it would be reset while the
 * sender is still writing, and most senders would never see the answer. So what still comes is thrown away for a moment.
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
