import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { HttpContext } from './context.ts';
import type { Realtime } from './realtime.ts';
import { foreignOrigin, fromContainer } from './request.ts';

/** A connection that wants to become a socket. */
export interface Upgrade {
  readonly request: IncomingMessage;
  readonly connection: Duplex;
  /** What came after the headers already. */
  readonly head: Buffer;
}

/** How it ends instead: "drop" without an answer. */
type Refusal = 'drop' | '401 Unauthorized' | '403 Forbidden' | '404 Not Found';

/** Hands a connection to the one place for it, or ends it. A bad one never ends the daemon. */
export function handleUpgrade(upgrade: Upgrade, http: HttpContext, realtime: Realtime): void {
  const { connection } = upgrade;
  // First of all: Node has taken its own listener off, and without one a client that resets the connection would be an
  // uncaught error.
  connection.on('error', () => connection.destroy());
  try {
    const refusal = accept(upgrade, http, realtime);
    if (refusal === 'drop') connection.destroy();
    else if (refusal) refuse(connection, refusal);
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    console.warn(`[norvd] Upgrade abgebrochen: ${reason.slice(0, 200)}`);
    connection.destroy();
  }
}

/** Null once somebody has taken the connection. */
function accept(upgrade: Upgrade, http: HttpContext, realtime: Realtime): Refusal | null {
  const { request } = upgrade;
  if (fromContainer(request)) return 'drop';
  if (http.signed.rewriteFile(request) === 'rejected') return '401 Unauthorized';
  if (foreignOrigin(request)) return 'drop';

  if (request.url?.startsWith('/ws')) {
    const access = http.accessOf(request);
    if (!access) return '401 Unauthorized';
    realtime.accept(upgrade, access, http.viewerOf(request));
    return null;
  }
  return 'drop';
}

function refuse(connection: Duplex, refusal: Refusal): void {
  connection.once('finish', () => connection.destroy());
  connection.end(`HTTP/1.1 ${refusal}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
}
