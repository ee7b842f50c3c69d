import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';

/** A fake screen of an agent's computer: RFB over a WebSocket, as the container offers it. */
export interface FakeVnc {
  port: number;
  /** Every WebSocket request so far. */
  requests: IncomingMessage[];
  /** Disconnects all viewers and refuses new ones, until `start`. */
  stop(): Promise<void>;
  start(): Promise<void>;
}

const WIDTH = 320;
const HEIGHT = 200;

/** The sizes of a client's messages by their type, without the lists and texts that follow. */
const SIZES: Record<number, number> = { 0: 20, 2: 4, 3: 10, 4: 8, 5: 6, 6: 8, 150: 10 };

/** Starts the fake screen. It writes every key that is pressed or released into the log, as "down 61" or "up 61". */
export async function startFakeVnc(log: string[], secret = 'vnc-secret'): Promise<FakeVnc> {
  const login = `Basic ${Buffer.from(`norv:${secret}`).toString('base64')}`;
  const server = createServer((_request, response) => response.writeHead(404).end());
  const sockets = new WebSocketServer({
    server,
    path: '/websockify',
    verifyClient: ({ req }: { req: IncomingMessage }) => {
      vnc.requests.push(req);
      return req.headers.authorization === login;
    },
  });
  sockets.on('connection', (socket) => serve(socket, log));
  const vnc: FakeVnc = {
    port: 0,
    requests: [],
    async stop() {
      const closed = new Promise((resolve) => server.close(resolve));
      for (const client of sockets.clients) client.terminate();
      server.closeAllConnections();
      await closed;
    },
    async start() {
      await new Promise<void>((resolve) => server.listen(vnc.port, '127.0.0.1', resolve));
      vnc.port = (server.address() as AddressInfo).port;
    },
  };
  await vnc.start();
  return vnc;
}

/**
 * Serves one viewer: RFB version 3.8 without a password, and one grey picture. After that it only logs the person's
 * input.
 */
function serve(socket: WebSocket, log: string[]): void {
  let received = Buffer.alloc(0);
  let painted = false;
  const steps = [
    { size: 12, answer: () => Buffer.from([1, 1]) },
    { size: 1, answer: () => Buffer.alloc(4) },
    { size: 1, answer: serverInit },
  ];

  /** Reads one message. Returns false while it is incomplete. */
  function take(): boolean {
    const [step] = steps;
    const type = received[0] ?? -1;
    let size = step?.size ?? SIZES[type];
    if (size === undefined) throw new Error(`The fake screen doesn't know message ${type}`);
    if (received.length < size) return false;
    if (!step && type === 2) size += 4 * received.readUInt16BE(2);
    if (!step && type === 6) size += Math.abs(received.readInt32BE(4));
    if (received.length < size) return false;
    const message = received.subarray(0, size);
    received = received.subarray(size);
    if (step) {
      steps.shift();
      socket.send(step.answer());
    } else if (type === 4) {
      log.push(`${message[1] ? 'down' : 'up'} ${message.readUInt32BE(4).toString(16)}`);
    } else if (type === 3 && !painted) {
      painted = true;
      socket.send(picture());
    }
    return true;
  }

  socket.on('message', (data: Buffer) => {
    received = Buffer.concat([received, data]);
    while (received.length > 0 && take());
  });
  socket.send(Buffer.from('RFB 003.008\n'));
}

function serverInit(): Buffer {
  const name = Buffer.from('Norvd');
  const head = Buffer.alloc(24);
  head.writeUInt16BE(WIDTH, 0);
  head.writeUInt16BE(HEIGHT, 2);
  // 32 bits per pixel, 24 of them colour, true colour with 8 bits each.
  head.set([32, 24, 0, 1, 0, 255, 0, 255, 0, 255, 16, 8, 0], 4);
  head.writeUInt32BE(name.length, 20);
  return Buffer.concat([head, name]);
}

function picture(): Buffer {
  const head = Buffer.alloc(16);
  head.writeUInt16BE(1, 2);
  head.writeUInt16BE(WIDTH, 8);
  head.writeUInt16BE(HEIGHT, 10);
  return Buffer.concat([head, Buffer.alloc(WIDTH * HEIGHT * 4, 0x99)]);
}
