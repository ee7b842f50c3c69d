import { createConnection, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import type { Upgrade } from '../realtime/upgrades.ts';

/** The local port of a container's VNC socket, and the password for it. */
export interface ContainerSocket {
  port: number;
  secret: string;
}

/** Headers that prove an identity to the daemon or its proxy. They are removed, because agents can read the rest. */
const SECRET_HEADERS: ReadonlySet<string> = new Set([
  'cookie',
  'authorization',
  'x-norv-internal',
  'x-norv-cli',
  'x-norv-device',
  'x-norv-ui',
]);

function isSecretHeader(name: string): boolean {
  const lower = name.toLowerCase();
  return SECRET_HEADERS.has(lower) || lower.startsWith('tailscale-user-');
}

/** The upgrade request for the container. It has the container's own login instead of the client's. */
function upgradeRequest(
  method: string,
  path: string,
  rawHeaders: readonly string[],
  { port, secret }: ContainerSocket,
): string {
  const lines = [`${method} ${path} HTTP/1.1`];
  for (let i = 0; i + 1 < rawHeaders.length; i += 2) {
    const [name = '', value = ''] = rawHeaders.slice(i, i + 2);
    if (isSecretHeader(name)) continue;
    lines.push(`${name}: ${name.toLowerCase() === 'host' ? `127.0.0.1:${port}` : value}`);
  }
  lines.push(`Authorization: Basic ${Buffer.from(`norv:${secret}`).toString('base64')}`);
  return `${lines.join('\r\n')}\r\n\r\n`;
}

/** How long a container may take to start its VNC server. Its port accepts connections earlier than that. */
const START_MS = 30_000;
const RETRY_MS = 250;

/**
 * Connects a client to a container's VNC socket. `find` is called before each attempt, because the port of a stopped
 * container may be given to another one. If it returns null, the client is disconnected.
 */
export function proxyUpgrade(upgrade: Upgrade, path: string, find: () => ContainerSocket | null): void {
  const { request, connection, head } = upgrade;
  const limit = performance.now() + START_MS;
  let container: Socket | undefined;
  connection.on('close', () => container?.destroy());
  connect();

  function connect(): void {
    const target = connection.destroyed ? null : find();
    if (!target) {
      connection.destroy();
      return;
    }
    const socket = createConnection({ host: '127.0.0.1', port: target.port, noDelay: true });
    container = socket;
    socket.on('error', () => socket.destroy());
    socket.on('close', () => {
      const isStarting = socket.bytesRead === 0 && performance.now() < limit;
      if (isStarting && !connection.destroyed) setTimeout(connect, RETRY_MS).unref();
      else connection.destroy();
    });
    socket.once('connect', () => {
      const headers = upgradeRequest(request.method ?? 'GET', path, request.rawHeaders, target);
      // Write the headers with the encoding in which Node has read them, so that their bytes stay the same.
      socket.write(headers, 'latin1');
      if (head.length > 0) socket.write(head);
      forwardAnswer(socket, connection, () => socket.destroy());
    });
  }
}

/** The maximum length of the container's answer, in bytes. */
const ANSWER_MAX = 16_384;

/**
 * Forwards the container's answer and then all data. Only the headers of the WebSocket handshake are kept. An agent
 * could have written the others, and the browser would obey them as the daemon's own, for example by storing a cookie.
 */
function forwardAnswer(container: Socket, connection: Duplex, refuse: () => void): void {
  let received = Buffer.alloc(0);
  container.on('data', function read(piece: Buffer) {
    received = Buffer.concat([received, piece]);
    const end = received.indexOf('\r\n\r\n');
    if (end < 0 && received.length <= ANSWER_MAX) return;
    container.off('data', read);
    const [status = '', ...headers] = received.toString('latin1', 0, Math.max(end, 0)).split('\r\n');
    if (!/^HTTP\/1\.[01] 101\b/.test(status)) return refuse();
    const known = headers.filter((line) =>
      /^(upgrade|connection|sec-websocket-[a-z]+): *[ -~]*$/i.test(line),
    );
    connection.write(['HTTP/1.1 101 Switching Protocols', ...known, '', ''].join('\r\n'));
    connection.write(received.subarray(end + 4));
    container.pipe(connection);
    connection.pipe(container);
  });
}
