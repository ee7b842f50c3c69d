/** A stand-in for the Expo push service on 127.0.0.1. Point a daemon to it with `NORV_PUSH_URL`. */

import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import type { PushMessage } from '../../../server/src/services/devices/push/expo.ts';

const MAX_MESSAGES = 100;
const MAX_MESSAGE_BYTES = 4096;

const FAULTS = {
  refuse: (response) => answer(response, 400, { errors: [{ code: 'VALIDATION', message: 'Nicht so.' }] }),
  html: (response) =>
    response.writeHead(502, { 'content-type': 'text/html' }).end('<html>Bad Gateway</html>'),
  empty: (response) => answer(response, 200, {}),
  hang: () => {},
} satisfies Record<string, (response: ServerResponse) => unknown>;

export interface FakeExpo {
  /** The address that takes messages. */
  url: string;
  /** The messages of each request for sending, in order. */
  requests: PushMessage[][];
  headers: IncomingHttpHeaders[];
  /** The ticket ids of each request for receipts. */
  receiptRequests: string[][];
  /** The error codes with which messages are refused, by push token. */
  refusedTokens: Map<string, string>;
  /** The error codes in the receipts of accepted messages, by push token. */
  failedReceipts: Map<string, string>;
  /** While set, every request for sending fails in this way. */
  fault: keyof typeof FAULTS | null;
  /** All messages so far that show something. */
  notifications(): PushMessage[];
  /** All silent badge updates so far. */
  badgeUpdates(): PushMessage[];
  close(): void;
}

export async function startExpo(): Promise<FakeExpo> {
  const tokensOfTickets = new Map<string, string>();

  function ticketFor(message: PushMessage): object {
    const code = Buffer.byteLength(JSON.stringify(message)) > MAX_MESSAGE_BYTES ? 'MessageTooBig' : undefined;
    const error = code ?? expo.refusedTokens.get(message.to);
    if (error) return { status: 'error', message: `"${message.to}" failed`, details: { error } };
    const id = `ticket-${tokensOfTickets.size + 1}`;
    tokensOfTickets.set(id, message.to);
    return { status: 'ok', id };
  }

  function receiptFor(ticketId: string): object {
    const error = expo.failedReceipts.get(tokensOfTickets.get(ticketId) ?? '');
    return error ? { status: 'error', message: 'failed', details: { error } } : { status: 'ok' };
  }

  const server = createServer(async (request, response) => {
    const body = JSON.parse(await text(request));
    if (request.url?.endsWith('/getReceipts')) {
      expo.receiptRequests.push(body.ids);
      const receipts = body.ids.map((id: string) => [id, receiptFor(id)]);
      return answer(response, 200, { data: Object.fromEntries(receipts) });
    }
    expo.requests.push(body);
    expo.headers.push(request.headers);
    if (expo.fault) return FAULTS[expo.fault](response);
    if (body.length > MAX_MESSAGES) return FAULTS.refuse(response);
    return answer(response, 200, { data: body.map(ticketFor) });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  const expo: FakeExpo = {
    url: `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}/--/api/v2/push/send`,
    requests: [],
    headers: [],
    receiptRequests: [],
    refusedTokens: new Map(),
    failedReceipts: new Map(),
    fault: null,
    notifications: () => expo.requests.flat().filter(({ title }) => title !== undefined),
    badgeUpdates: () => expo.requests.flat().filter(({ title }) => title === undefined),
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
  return expo;
}

function answer(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}
