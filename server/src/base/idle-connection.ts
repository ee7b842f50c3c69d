import type { ServerResponse } from 'node:http';

/** How long the client is told to keep an idle connection, in seconds. */
const CLIENT_SECONDS = 5;

/** How long the server keeps it. Caddy ignores what it is told, and closes idle connections after two minutes. */
const SERVER_MS = 150_000;

/**
 * Keeps the connection open after this response for much longer than the client is told to use it, so that the client
 * closes it and not the server. Call before the headers are written.
 *
 * With Node's own limit of a few seconds, requests get lost: after the daemon was busy for a moment, Node closes the
 * connections that seem idle before it reads the requests that have arrived on them meanwhile.
 */
export function keepIdleConnection(response: ServerResponse): void {
  response.setHeader('keep-alive', `timeout=${CLIENT_SECONDS}`);
  // Node sets its own limit in an earlier listener of this event, and removes the limit when a request arrives. It sets
  // none if the next request is there already, which may take any time.
  response.once('finish', () => {
    const { socket } = response.req;
    if (socket.timeout) socket.setTimeout(SERVER_MS);
  });
}
