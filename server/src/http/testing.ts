import { request as send } from 'node:http';
import { finalizeEvent } from 'nostr-tools/pure';
import type { PeopleServer } from '../../../test/fakes/people.ts';

export interface RawAnswer {
  status: number;
  headers: Record<string, string | string[] | undefined>;
  /** The parsed body if it is JSON, otherwise its text. */
  body: unknown;
}

/** Sends a request with an address and headers that `fetch` would correct. */
export function raw(
  { url }: Pick<PeopleServer, 'url'>,
  path: string,
  { method = 'GET', body = '', ...headers }: Record<string, string> = {},
  /** The raw body, which replaces `body`. */
  content?: Buffer,
): Promise<RawAnswer> {
  return new Promise((resolve, reject) => {
    const { port } = new URL(url);
    const sent = send({ host: '127.0.0.1', port, path, method, headers, agent: false }, (response) => {
      let text = '';
      response.setEncoding('utf8').on('data', (piece) => {
        text += piece;
      });
      response.on('error', reject).on('end', () => {
        const json = response.headers['content-type']?.startsWith('application/json');
        resolve({
          status: response.statusCode ?? 0,
          headers: response.headers,
          body: json && text ? JSON.parse(text) : text,
        });
      });
    });
    sent.on('error', reject).end(content ?? body);
  });
}

/** The time of the test engines' clock, in seconds. */
export const SIGNED_AT = Date.parse('2026-09-23T10:00:00Z') / 1000;

interface Signature {
  kind?: unknown;
  created_at?: number;
  url?: string;
  method?: string;
  key?: Uint8Array;
}

/** Returns a function that signs requests for paths below `/file` with this device key. */
export function signer(own: Uint8Array) {
  let nonce = 0;
  return (path: string, { kind, created_at = SIGNED_AT, url, method = 'GET', key = own }: Signature = {}) => {
    const event = finalizeEvent(
      {
        kind: 27235,
        created_at,
        content: '',
        tags: [
          ['nonce', String(nonce++)],
          ['u', url ?? `https://other.example${path}`],
          ['method', method],
        ],
      },
      key,
    );
    return signatureHeader({ ...event, ...(kind !== undefined && { kind }) });
  };
}

export function signatureHeader(event: unknown): { authorization: string } {
  return { authorization: `Nostr ${Buffer.from(JSON.stringify(event)).toString('base64')}` };
}

/** The headers of a request from a person's phone outside the network. */
export function as({ token }: { token: string }) {
  return { authorization: `Bearer ${token}`, 'x-forwarded-for': '203.0.113.7' };
}
