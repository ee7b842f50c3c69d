/** Sends malformed requests and frames that `fetch` and `ws` would correct or refuse. */
import { type Agent, request as httpRequest } from 'node:http';
import { connect } from 'node:net';
import { LONG_RUN, type Random } from '../run-options.ts';
import type { InvalidValues } from './invalid-values.ts';
import { CALL_MESSAGES, NODE_MESSAGES } from './messages.ts';

export interface HttpRequest {
  method: string;
  path: string;
  headers: Record<string, string>;
  body: Buffer;
}

export interface Reply {
  /** The HTTP status, or 0 when no answer came. */
  status: number;
  /** The body. For raw bytes, everything that was received over the connection. */
  text: string;
}

/** Raw bytes that are sent over a new connection. */
export interface Transmission {
  bytes: Buffer;
  /** Sent once the daemon has answered. */
  afterwards?: Buffer;
  /** How the client ends the connection. With a reset it doesn't wait for the daemon's answer. */
  end: 'close' | 'reset';
}

/** At the end of the long run, it takes some minutes to rebuild the memory. */
const ANSWER_LIMIT_MS = LONG_RUN ? 900_000 : 100_000;

/** Sends a request over a kept-alive connection. Rejects when no complete answer comes. */
export function sendRequest(port: number, agent: Agent, request: HttpRequest): Promise<Reply> {
  const { method, path, body } = request;
  const headers = { ...request.headers, 'content-length': body.length };
  return new Promise((resolve, reject) => {
    const sent = httpRequest({ host: '127.0.0.1', port, agent, method, path, headers }, (response) => {
      const pieces: Buffer[] = [];
      response.on('data', (piece) => pieces.push(piece)).on('error', reject);
      response.on('end', () =>
        resolve({ status: response.statusCode ?? 0, text: String(Buffer.concat(pieces)) }),
      );
    });
    sent.setTimeout(ANSWER_LIMIT_MS, () => {
      reject(new Error('No answer in time'));
      sent.destroy();
    });
    // Repeat the request when the daemon has closed the idle connection at the moment of its reuse.
    sent.on('error', (error) =>
      sent.reusedSocket ? resolve(sendRequest(port, agent, request)) : reject(error),
    );
    sent.end(body);
  });
}

/** Sends raw bytes. Rejects when the daemon keeps the connection open although the client has ended it. */
export function sendBytes(port: number, { bytes, afterwards, end }: Transmission): Promise<Reply> {
  return new Promise((resolve, reject) => {
    const connection = connect(port, '127.0.0.1');
    const pieces: Buffer[] = [];
    const finish = (last: Buffer) =>
      end === 'close' ? connection.end(last) : connection.write(last, () => connection.resetAndDestroy());
    // Use a timer instead of the socket's timeout, which each ping would restart.
    const limit = setTimeout(() => {
      reject(new Error('No answer in time'));
      connection.destroy();
    }, ANSWER_LIMIT_MS);
    const finished = () => {
      clearTimeout(limit);
      const text = String(Buffer.concat(pieces));
      resolve({ status: Number(/^HTTP\/1\.1 (\d+)/.exec(text)?.[1] ?? 0), text });
    };
    connection
      .on('data', (piece) => pieces.push(piece))
      .on('error', finished)
      .on('close', finished);
    if (!afterwards) return void finish(bytes);
    connection.write(bytes);
    connection.once('data', () => finish(afterwards));
  });
}

export function serializeRequest({ method, path, headers, body }: HttpRequest, version = 'HTTP/1.1'): Buffer {
  const all = {
    host: 'norvd.example',
    ...(body.length > 0 && { 'content-length': body.length }),
    ...headers,
  };
  const lines = Object.entries(all).map(([name, value]) => `${name}: ${value}\r\n`);
  return Buffer.concat([
    Buffer.from(`${method} ${path} ${version}\r\n${lines.join('')}\r\n`, 'latin1'),
    body,
  ]);
}

/** Builds a request that violates HTTP itself, so that no handler would see it in this form. */
export function malformedHttp(
  request: HttpRequest,
  { pick, between, fraction }: Random,
  invalid: InvalidValues,
): Transmission {
  const whole = serializeRequest(request);
  const { path, body } = request;
  const withHeaders = (headers: object, more: Partial<HttpRequest> = {}) =>
    serializeRequest({ ...request, headers: { ...request.headers, ...headers }, ...more });
  const chunked = (chunks: string) =>
    Buffer.concat([
      withHeaders({ 'transfer-encoding': 'chunked' }, { body: Buffer.alloc(0) }),
      Buffer.from(chunks),
    ]);
  const bytes = pick([
    () => whole,
    () => whole.subarray(0, Math.floor(fraction() * whole.length)),
    () => invalid.corrupted(whole),
    () => invalid.bytes(between(1, 500)),
    () => Buffer.concat([whole, invalid.bytes(20), whole]),
    () => Buffer.concat([whole, whole, whole]),
    () => Buffer.concat(Array(between(2, 6)).fill(whole)),
    () =>
      Buffer.concat([
        whole,
        withHeaders(WEBSOCKET_HEADERS, { method: 'GET', path: '/ws', body: Buffer.alloc(0) }),
      ]),
    () => serializeRequest(request, pick(['HTTP/1.0', 'HTTP/2.0', 'HTTP/9', ''])),
    () => withHeaders({ 'content-length': body.length + between(1, 1000) }),
    () => withHeaders({ 'content-length': pick(['-1', '1e3', '1, 2', '9'.repeat(30), '9'.repeat(12), '1']) }),
    () => withHeaders({ expect: pick(['100-continue', 'nichts']) }),
    () => withHeaders({ 'x-long': 'x'.repeat(20_000) }),
    () => withHeaders({ [invalid.text()]: invalid.text() }),
    () => withHeaders({ connection: 'upgrade', upgrade: pick(['websocket', 'h2c']) }),
    () => withHeaders({}, { method: pick(['CONNECT', 'TRACE', 'PRI', 'get', '']) }),
    () =>
      withHeaders(
        {},
        { path: pick(['*', '', '/\xff', '//', '//[', `http://a:b${path}`, `http://a${path}`, `/\\${path}`]) },
      ),
    () =>
      chunked(
        pick(['zz\r\n', '-1\r\n', `${'f'.repeat(20)}\r\n`, '5\r\n{', '2\r\n{}xx', '2\r\n{}\r\n0\r\n\0\r\n']),
      ),
  ])();
  return { bytes, end: pick(['close', 'reset']) };
}

export const WEBSOCKET_HEADERS = {
  connection: 'Upgrade',
  upgrade: 'websocket',
  'sec-websocket-version': '13',
  'sec-websocket-key': 'dGhlIHNhbXBsZSBub25jZQ==',
};

const [CONTINUATION, TEXT, BINARY, CLOSE, PING, PONG, FINAL] = [0, 1, 2, 8, 9, 10, 0x80];

/** The messages of calls and nodes, and one for the event socket, which reads none. */
const MESSAGES = [
  { type: 'hello', seq: 1 },
  ...Object.values(CALL_MESSAGES),
  ...Object.entries(NODE_MESSAGES).map(([t, fields]) => ({ t, ...fields })),
];

/** Builds WebSocket frames that violate the protocol, or messages that the daemon does not expect. */
export function malformedFrames({ pick, between }: Random, invalid: InvalidValues): Buffer {
  const one = () =>
    pick([
      () => frame(FINAL | TEXT, Buffer.from(invalid.withInvalidPart(pick(MESSAGES)))),
      () => frame(FINAL | TEXT, Buffer.from(JSON.stringify(pick(MESSAGES)))),
      () =>
        frame(FINAL | pick([TEXT, BINARY, CLOSE, PING, PONG, CONTINUATION]), invalid.bytes(between(0, 200))),
      () => frame(between(0, 255), invalid.bytes(between(0, 20))),
      () => frame(pick([TEXT, PING]), Buffer.from('begun')),
      () => frame(FINAL | BINARY, Buffer.alloc(70_000)),
      () => frame(FINAL | TEXT, Buffer.from('short'), pick([1000n, 2n ** 31n, 2n ** 53n, 2n ** 64n - 1n])),
      () => Buffer.from([FINAL | TEXT, 2, ...Buffer.from('{}')]),
      () => invalid.bytes(between(1, 50)),
    ])();
  return Buffer.concat(Array.from({ length: between(1, 3) }, one));
}

/** Builds a WebSocket frame. Its mask is zero, so the payload stays readable. */
function frame(kind: number, payload: Buffer, length = BigInt(payload.length)): Buffer {
  const long = Buffer.alloc(length < 126 ? 0 : 8);
  if (long.length > 0) long.writeBigUInt64BE(length);
  const head = Buffer.from([kind, 0x80 | (long.length > 0 ? 127 : Number(length))]);
  return Buffer.concat([head, long, Buffer.alloc(4), payload]);
}
