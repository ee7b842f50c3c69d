/** Forwards calls from containers on a node to the daemon's MCP endpoint. */

import { type IncomingMessage, request } from 'node:http';
import { errorText } from '@norv/shared/errors';
import type { HttpAnswer, NodeMessage } from '../messages.ts';

export interface RelayTarget {
  /** The daemon's own address, to which all calls go. */
  selfUrl: string;
  timeoutMs: number;
}

export type RelayedCall = Extract<NodeMessage, { t: 'http' }>;
type Answer = Omit<HttpAnswer, 'id'>;

const METHODS: ReadonlySet<string> = new Set(['GET', 'POST', 'DELETE']);
const PATH_MAX = 8_000;
const EVENT_STREAM = /^text\/event-stream\b/i;
const NOTHING = Buffer.alloc(0);

/**
 * Forwards a call and reports its answer. A caller over loopback has the owner's rights, so calls can go only to this
 * fixed address and to paths below "/mcp/", where the token in the path determines what the caller may do.
 */
export async function relayCall(
  { method, path, headers: given, bytes }: RelayedCall,
  { selfUrl, timeoutMs }: RelayTarget,
  options: { inParts: boolean; signal: AbortSignal; answer(answer: Answer): void },
): Promise<void> {
  const { answer, inParts } = options;
  const refused = (status: number) => answer({ t: 'http-response', status, headers: {}, bytes: NOTHING });
  const resolved = mcpPath(path);
  if (resolved === null) return refused(403);
  if (!METHODS.has(method)) return refused(405);
  let hasBegun = false;
  try {
    const signal = AbortSignal.any([options.signal, AbortSignal.timeout(timeoutMs)]);
    const { hostname, port } = new URL(selfUrl);
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      const host = hostname.replace(/^\[|\]$/g, '');
      // `fetch` gives up after five minutes without an answer, but a call may wait longer for a card.
      const call = request({ host, port, method, path: resolved, headers: { ...given }, signal }, resolve);
      call.on('error', reject);
      call.end(method === 'GET' ? undefined : bytes);
    });
    const { statusCode: status = 502 } = response;
    const { 'content-type': type = '' } = response.headers;
    const headers: Record<string, string> = type === '' ? {} : { 'content-type': type };
    const head = { status, headers };
    const isStream = inParts && EVENT_STREAM.test(type);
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

/** Resolves the path's dot segments. Returns null if the result is not below "/mcp/". */
function mcpPath(path: string): string | null {
  if (!path.startsWith('/') || path.length > PATH_MAX) return null;
  const url = URL.parse(`http://127.0.0.1${path}`);
  return url?.pathname.startsWith('/mcp/') ? url.pathname + url.search : null;
}
