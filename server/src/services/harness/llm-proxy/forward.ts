import {
  type IncomingHttpHeaders,
  type IncomingMessage,
  request as overHttp,
  type ServerResponse,
} from 'node:http';
import { request as overHttps } from 'node:https';
import { pipeline } from 'node:stream';
import { AnswerUsage } from './usage.ts';

/**
 * Request headers that are not forwarded: the container's login, headers for a single connection, and headers that
 * reveal who uses the daemon.
 */
const DROPPED_REQUEST_HEADERS =
  /^(authorization|x-api-key|cookie|host|connection|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade|forwarded|x-forwarded-.*|x-real-ip|via|x-norv-.*)$/;
const DROPPED_RESPONSE_HEADERS =
  /^(set-cookie2?|connection|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade|anthropic-organization-.*)$/;

export interface Forwarding {
  url: URL;
  /** The real login. */
  login: Record<string, string>;
  /** The changed body. Without one, the request's own body is streamed. */
  body?: Buffer;
  bodyMax: number;
  /** How long the vendor's server may be silent. */
  idleMs: number;
  /** Called with what the answer has cost so far, whenever that changes. */
  onUsage?: ((usage: AnswerUsage) => void) | undefined;
}

/** Forwards a request to the vendor and streams the answer back. */
export function forward(request: IncomingMessage, response: ServerResponse, to: Forwarding): void {
  const { url, login, body, bodyMax, idleMs, onUsage } = to;
  const { method } = request;
  const headers: IncomingHttpHeaders = {
    ...without(request.headers, DROPPED_REQUEST_HEADERS),
    ...login,
    // A compressed answer would hide what it costs.
    ...(onUsage && { 'accept-encoding': 'identity' }),
  };
  if (body) headers['content-length'] = String(body.length);
  // Only POST requests have a body here. For other methods Node would send one without its length.
  const bodiless = method !== 'POST';
  if (bodiless) delete headers['content-length'];

  const send = url.protocol === 'http:' ? overHttp : overHttps;
  const upstream = send(url, { method, headers, timeout: idleMs });
  upstream.on('timeout', () => upstream.destroy(new Error(IDLE)));
  upstream.on('response', (answer) => {
    response.writeHead(answer.statusCode ?? 502, without(answer.headers, DROPPED_RESPONSE_HEADERS));
    response.flushHeaders();
    if (onUsage && answer.statusCode === 200) readUsage(answer, onUsage);
    // `pipeline` also breaks the answer off when the vendor's connection breaks.
    pipeline(answer, response, () => {});
  });
  upstream.on('error', ({ message }) => {
    if (response.writableEnded) return;
    if (message === IDLE) refuse(response, 504, 'Norvd: Anthropic hat zu lange nicht geantwortet.');
    else refuse(response, 502, 'Norvd: Anthropic ist von diesem Computer aus nicht erreichbar.');
  });
  // When the run was cancelled or its process has ended, only the response is closed, not the request.
  response.on('close', () => {
    if (!response.writableFinished) upstream.destroy();
  });

  if (body || bodiless) {
    upstream.end(body);
    return;
  }
  let size = 0;
  request.on('data', (piece: Buffer) => {
    size += piece.length;
    // Ignore data that arrives after the refusal: a second refusal would destroy the first.
    if (size <= bodyMax || response.writableEnded) return;
    refuseSize(request, response);
    upstream.destroy();
  });
  request.on('error', () => upstream.destroy());
  request.pipe(upstream);
}

function readUsage(answer: IncomingMessage, onUsage: (usage: AnswerUsage) => void): void {
  const usage = new AnswerUsage(answer.headers['content-type']);
  answer.on('data', (piece: Buffer) => {
    if (usage.read(piece)) onUsage(usage);
  });
  answer.on('end', () => {
    usage.end();
    onUsage(usage);
  });
}

const IDLE = 'idle';

function without(headers: IncomingHttpHeaders, dropped: RegExp): IncomingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !dropped.test(name)));
}

/** Answers with an error in the vendor's format, so that the command line shows the message. */
export function refuse(
  response: ServerResponse,
  status: number,
  message: string,
  { type = 'api_error', headers = {} }: { type?: string; headers?: Record<string, string> } = {},
): void {
  if (response.headersSent) {
    response.destroy();
    return;
  }
  response.writeHead(status, { 'content-type': 'application/json', ...headers });
  response.end(JSON.stringify({ type: 'error', error: { type, message } }));
}

export function refuseSize(request: IncomingMessage, response: ServerResponse): void {
  refuse(response, 413, 'Norvd: Anfrage zu groß.', {
    type: 'request_too_large',
    headers: { connection: 'close' },
  });
  request.resume();
}
