import { once } from 'node:events';
import { createServer, type IncomingMessage, request } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { type Duplex, pipeline } from 'node:stream';
import { onTestFinished } from 'vitest';

/** A proxy between one browser and the daemon, which can also break their connection. */
export interface RecordingProxy {
  /** The address at which the browser reaches the daemon. */
  url: string;
  /** Returns every response so far, with its headers. */
  responses(): string[];
  /** Returns everything that was received over each socket so far. */
  frames(): string[];
  /** Breaks all connections, and refuses new ones until `reconnect` is called. */
  disconnect(): Promise<void>;
  reconnect(): Promise<void>;
}

/**
 * Starts a proxy that records everything that the daemon sends, including data that the page drops or loses in a
 * reload. `added` are headers for every request.
 */
export async function startRecordingProxy(
  daemonUrl: string,
  added: Record<string, string> = {},
): Promise<RecordingProxy> {
  const responses: Buffer[][] = [];
  const frames: Buffer[][] = [];

  function forward({ url, method, headers }: IncomingMessage) {
    // Turn off compression, so that the recorded data can be searched.
    const { 'accept-encoding': _, 'sec-websocket-extensions': __, ...plain } = headers;
    return request(daemonUrl + url, { method, headers: { ...plain, ...added }, agent: false });
  }

  const server = createServer((incoming, outgoing) => {
    const onward = forward(incoming).on('error', () => outgoing.destroy());
    incoming.pipe(onward).on('response', (answer) => {
      outgoing.writeHead(answer.statusCode ?? 502, answer.rawHeaders);
      pipeline(answer, outgoing, () => {});
      record(responses, answer, Buffer.from(`${answer.rawHeaders.join(' ')}\n`));
    });
  });
  server.on('upgrade', (incoming, browser: Duplex) => {
    const onward = forward(incoming).on('error', () => browser.destroy());
    browser.on('error', () => onward.destroy());
    onward.on('response', (refusal) => browser.end(headOf(refusal)));
    onward.on('upgrade', (answer, daemon, first) => {
      browser.write(headOf(answer));
      browser.write(first);
      pipeline(browser, daemon, browser, () => {});
      record(frames, daemon, first);
    });
    onward.end();
  });
  const connections = new Set<Socket>();
  server.on('connection', (socket) => {
    connections.add(socket);
    socket.on('close', () => connections.delete(socket));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  // Close the proxy after the pages. Otherwise they would report a lost daemon.
  onTestFinished(() => void server.close());

  const texts = (recorded: Buffer[][]) => recorded.map((chunks) => Buffer.concat(chunks).toString());
  return {
    url: `http://127.0.0.1:${port}`,
    responses: () => texts(responses),
    frames: () => texts(frames),
    async disconnect() {
      const closed = once(server.close(), 'close');
      for (const socket of connections) socket.destroy();
      await closed;
    },
    async reconnect() {
      await once(server.listen(port, '127.0.0.1'), 'listening');
    },
  };
}

function record(recorded: Buffer[][], stream: NodeJS.ReadableStream, first: Buffer): void {
  const chunks = [first];
  recorded.push(chunks);
  stream.on('data', (chunk: Buffer) => chunks.push(chunk));
}

function headOf({ statusCode, statusMessage, headers }: IncomingMessage): string {
  const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}\r\n`);
  return `HTTP/1.1 ${statusCode} ${statusMessage}\r\n${lines.join('')}\r\n`;
}
