import { once } from 'node:events';
import { createServer, type IncomingMessage, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type Duplex, pipeline } from 'node:stream';
import { onTestFinished } from 'vitest';

/** The line between one browser and the daemon. */
export interface Wire {
  /** Where the browser finds the daemon. */
  url: string;
  /** Every answer so far, with its headers. */
  answers(): string[];
  /** All that came over each socket so far. */
  frames(): string[];
}

/**
 * A proxy that keeps whatever the daemon sends, also what the page drops or loses in a reload. `added`: headers for every
 * request.
 */
export async function tapWire(daemonUrl: string, added: Record<string, string> = {}): Promise<Wire> {
  const answers: Buffer[][] = [];
  const frames: Buffer[][] = [];

  function forward({ url, method, headers }: IncomingMessage) {
    // Nothing could be found in what is compressed.
    const { 'accept-encoding': _, 'sec-websocket-extensions': __, ...plain } = headers;
    return request(daemonUrl + url, { method, headers: { ...plain, ...added }, agent: false });
  }

  const server = createServer((incoming, outgoing) => {
    const onward = forward(incoming).on('error', () => outgoing.destroy());
    incoming.pipe(onward).on('response', (answer) => {
      outgoing.writeHead(answer.statusCode ?? 502, answer.rawHeaders);
      pipeline(answer, outgoing, () => {});
      keep(answers, answer, Buffer.from(`${answer.rawHeaders.join(' ')}\n`));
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
      keep(frames, daemon, first);
    });
    onward.end();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // After the pages are closed, which would otherwise see the daemon gone.
  onTestFinished(() => void server.close());

  const texts = (kept: Buffer[][]) => kept.map((chunks) => Buffer.concat(chunks).toString());
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    answers: () => texts(answers),
    frames: () => texts(frames),
  };
}

function keep(kept: Buffer[][], stream: NodeJS.ReadableStream, first: Buffer): void {
  const chunks = [first];
  kept.push(chunks);
  stream.on('data', (chunk: Buffer) => chunks.push(chunk));
}

function headOf({ statusCode, statusMessage, headers }: IncomingMessage): string {
  const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}\r\n`);
  return `HTTP/1.1 ${statusCode} ${statusMessage}\r\n${lines.join('')}\r\n`;
}
