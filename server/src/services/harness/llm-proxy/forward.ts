import {
  type IncomingHttpHeaders,
  type IncomingMessage,
  request as overHttp,
  type ServerResponse,
} from 'node:http';
import { request as overHttps } from 'node:https';
import { pipeline } from 'node:stream';

/** The login of whoever asks, what belongs to one connection only, and what tells who stands behind the daemon. */
const NOT_UP =
  /^(authorization|x-api-key|cookie|host|connection|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade|forwarded|x-forwarded-.*|x-real-ip|via|x-norv-.*)$/;
const NOT_DOWN =
  /^(set-cookie2?|connection|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade|anthropic-organization-.*)$/;

export interface Forwarding {
  url: URL;
  /** The real login. */
  login: Record<string, string>;
  /** Missing: the request's own, as it comes in. */
  body?: Buffer;
  bodyMax: number;
  /** How long the other side may say nothing. */
  idleMs: number;
}

/** Sends a request on and its answer back, each part as it comes. */
export function forward(request: IncomingMessage, response: ServerResponse, to: Forwarding): void {
  const { url, login, body, bodyMax, idleMs } = to;
  const { method } = request;
  const headers = { ...without(request.headers, NOT_UP), ...login };
  if (body) headers['content-length'] = String(body.length);
  // Node would send it without saying where it ends.
  const bodiless = method !== 'POST';
  if (bodiless) delete headers['content-length'];

  const send = url.protocol === 'http:' ? overHttp : overHttps;
  const upstream = send(url, { method, headers, timeout: idleMs });
  upstream.on('timeout', () => upstream.destroy(new Error(IDLE)));
  upstream.on('response', (answer) => {
    response.writeHead(answer.statusCode ?? 502, without(answer.headers, NOT_DOWN));
    response.flushHeaders();
    // Cuts the answer when the other side breaks off.
    pipeline(answer, response, () => {});
  });
  upstream.on('error', ({ message }) => {
    if (response.writableEnded) return;
    if (message === IDLE) refuse(response, 504, 'Norvd: Anthropic hat zu lange nicht geantwortet.');
    else refuse(response, 502, 'Norvd: Anthropic ist von diesem Computer aus nicht erreichbar.');
  });
  // The person has cancelled, or the process has gone: the request alone wouldn't tell.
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
    // What still comes after the refusal would cut it off.
    if (size <= bodyMax || response.writableEnded) return;
    refuseSize(request, response);
    upstream.destroy();
  });
  request.on('error', () => upstream.destroy());
  request.pipe(upstream);
}

const IDLE = 'idle';

function without(headers: IncomingHttpHeaders, dropped: RegExp): IncomingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !dropped.test(name)));
}

/** An error in the form of the model vendor, whose message the command line shows. */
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
