/** Forwards calls from containers on a node to the daemon's own endpoints. */

import { type IncomingMessage, request } from 'node:http';
import { errorText } from '@norv/shared/errors';
import type { HttpAnswer, NodeMessage } from '../messages.ts';
import { endpointOf, isRelayed, relayedHeaders } from '../relayed-calls.ts';

export interface RelayTarget {
  /** The daemon's own address, to which all calls go. */
  selfUrl: string;
  /** The time limit of a tool call. Model calls end when the vendor has been silent for too long. */
  timeoutMs: number;
}

export type RelayedCall = Extract<NodeMessage, { t: 'http' }>;
type Answer = Omit<HttpAnswer, 'id'>;

const PATH_MAX = 8_000;
const EVENT_STREAM = /^text\/event-stream\b/i;
const NOTHING = Buffer.alloc(0);

/**
 * Forwards a call and reports its answer. A caller over loopback has the owner's rights, so calls can go only to this
 * fixed address and to endpoints where a token or placeholder of the run determines what the caller may do.
 */
export async function relayCall(
  { method, path, headers: given, bytes }: RelayedCall,
  { selfUrl, timeoutMs }: RelayTarget,
  options: { inParts: boolean; signal: AbortSignal; answer(answer: Answer): void },
): Promise<void> {
  const { answer, inParts } = options;
  const refused = (status: number) => answer({ t: 'http-response', status, headers: {}, bytes: NOTHING });
  const resolved = resolvedPath(path);
  const endpoint = resolved === null ? null : endpointOf(resolved);
  if (resolved === null || endpoint === null) return refused(403);
  if (!isRelayed(endpoint, method)) return refused(405);
  let hasBegun = false;
  try {
    const isModel = endpoint === 'model';
    const signal = isModel
      ? options.signal
      : AbortSignal.any([options.signal, AbortSignal.timeout(timeoutMs)]);
    const { hostname, port } = new URL(selfUrl);
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      const headers = relayedHeaders(endpoint, given);
      const host = hostname.replace(/^\[|\]$/g, '');
      // `fetch` gives up after five minutes without an answer, but a call may wait longer for a card.
      const call = request({ host, port, method, path: resolved, headers, signal }, resolve);
      call.on('error', reject);
      call.end(method === 'GET' || method === 'HEAD' ? undefined : bytes);
    });
    const { statusCode: status = 502 } = response;
    const { 'content-type': type = '' } = response.headers;
    const head = { status, headers: relayedHeaders(endpoint, response.headers) };
    const isStream = inParts && (isModel || EVENT_STREAM.test(type));
    const body: Buffer[] = [];
    for await (const chunk of response) {
      if (isStream) answer({ t: 'http-part', ...head, bytes: chunk });
      else body.push(chunk);
      hasBegun = isStream;
    }
    answer({ t: 'http-response', ...head, bytes: Buffer.concat(body) });
  } catch (error) {
    // After the first part of an event stream, an error text would be read as an event, so send none.
    const failure = hasBegun ? NOTHING : Buffer.from(JSON.stringify({ error: errorText(error) }));
    answer({ t: 'http-response', status: 502, headers: {}, bytes: failure });
  }
}

/** Resolves the path's dot segments. */
function resolvedPath(path: string): string | null {
  if (!path.startsWith('/') || path.length > PATH_MAX) return null;
  const url = URL.parse(`http://127.0.0.1${path}`);
  return url && url.pathname + url.search;
}
