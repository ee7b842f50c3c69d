import { createConnection, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import type { Upgrade } from './upgrades.ts';

/** Where a container offers its socket, on this machine, and what opens it. */
export interface ContainerSocket {
  port: number;
  secret: string;
}

/** What proves something to the daemon or its proxy. Agents read everything that arrives in their containers. */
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

/** The request for a socket as a container gets it: with its own login in place of the client's. */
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

/** How long a container may take until it offers its socket. Its port answers earlier. */
const START_MS = 30_000;
const RETRY_MS = 250;

/**
 * Joins a client's connection with a container, once the container has agreed to a socket. `find` is asked before each
 * try: when a container stops, its port can go to another one. Without an answer from `find` the connection ends.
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
      // As they came: Node reads headers byte by byte.
      socket.write(headers, 'latin1');
      if (head.length > 0) socket.write(head);
      passAnswer(socket, connection, () => socket.destroy());
    });
  }
}

/** The longest answer to the wish for a socket, in bytes. */
const ANSWER_MAX = 16_384;

/**
 * Passes on that there is a socket now, and all that comes over it. Browsers obey any other header of this answer as
 * the daemon's own, also where an agent wrote it: with a cookie it would sign the person out, or in as somebody else.
 */
function passAnswer(container: Socket, connection: Duplex, refuse: () => void): void {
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
