import type { IncomingMessage, ServerResponse } from 'node:http';
import { unb64 } from '@norv/nostr/base64';
import type { NorvNostrClient } from '@norv/nostr/client';
import {
  CONTENT_MAX_BYTES,
  CONTENT_TOO_LARGE,
  METHODS,
  type NostrResponse,
  RAW_HEADERS,
  type RawBody,
} from '@norv/nostr/messages';
import { errorText } from '@norv/shared/errors';
import { parseJson } from '@norv/shared/json';
import { ARTIFACT_CSP_HEADER, FILE_SECURITY_HEADERS } from '@norv/shared/sandbox';

const ANSWER_MS = 30_000;
const UPLOAD_MS = 120_000;
const BINARY = 'application/octet-stream';
/** Content types of documents that can run scripts. */
const DOCUMENT = /^(text\/html|image\/svg)/i;

/**
 * Forwards a page's request over the relay, and sends the server's answer. With `hasOtherWay`, the page repeats a request
 * that is too large for the relay, until the way for files works again.
 */
export async function passOverRelay(
  relay: Pick<NorvNostrClient, 'request'>,
  request: IncomingMessage,
  response: ServerResponse,
  target: string,
  content: Buffer,
  { hasOtherWay = false } = {},
): Promise<void> {
  const method = METHODS.find((known) => known === request.method);
  if (!method) {
    sendJson(response, 405, { error: 'Methode nicht erlaubt' });
    return;
  }
  if (content.length > CONTENT_MAX_BYTES) {
    sendJson(response, hasOtherWay ? 504 : 413, { error: CONTENT_TOO_LARGE });
    return;
  }
  const { body, raw } = readContent(request, content);
  let answer: NostrResponse;
  try {
    answer = await relay.request(method, target, body, raw, raw ? UPLOAD_MS : ANSWER_MS);
  } catch (error) {
    sendJson(response, 504, { error: `Server über den Relay nicht erreichbar: ${errorText(error)}` });
    return;
  }
  if (answer.file) sendFile(response, answer.status || 200, answer.file);
  else sendJson(response, answer.status || 502, answer.body ?? null);
}

export function sendJson(response: ServerResponse, status: number, body: unknown): void {
  const headers = { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' };
  response.writeHead(status, headers).end(JSON.stringify(body));
}

/** Reads the content for the relay: JSON as `body`, and all other types as `raw`. Invalid JSON is left out. */
function readContent({ headers }: IncomingMessage, content: Buffer): { body?: unknown; raw?: RawBody } {
  if (content.length === 0) return {};
  const contentType = headers['content-type'] ?? BINARY;
  if (contentType.includes('application/json')) return { body: parseJson(content.toString()) };
  const passed = RAW_HEADERS.flatMap((name) => (headers[name] ? [[name, String(headers[name])]] : []));
  return {
    raw: { contentType, b64: content.toString('base64'), headers: Object.fromEntries(passed) },
  };
}

function sendFile(
  response: ServerResponse,
  status: number,
  { contentType, b64, headers = {} }: NonNullable<NostrResponse['file']>,
): void {
  const given = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value] as const);
  const security = Object.fromEntries(
    given.filter(([name]) => FILE_SECURITY_HEADERS.some((known) => known === name)),
  );
  response.writeHead(status, {
    'content-type': contentType,
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    ...(DOCUMENT.test(contentType) && { 'content-security-policy': ARTIFACT_CSP_HEADER }),
    ...security,
  });
  response.end(unb64(b64));
}
