import { request as httpRequest, type IncomingHttpHeaders } from 'node:http';
import { request as httpsRequest } from 'node:https';

export interface HttpAnswer {
  status: number;
  headers: IncomingHttpHeaders;
  body: string;
}

interface Exchange {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  /** The time limit for the whole request, including the answer's body. */
  timeoutMs: number;
}

/**
 * Sends a request with exactly the given headers and those that HTTP requires. `fetch` would add headers by which the
 * daemon recognises a browser, and the daemon ignores the command line's token in requests from browsers.
 */
export function exchange(url: string, options: Exchange): Promise<HttpAnswer> {
  const { method = 'GET', headers = {}, body, timeoutMs } = options;
  const send = url.startsWith('https:') ? httpsRequest : httpRequest;
  return new Promise((resolve, reject) => {
    const length = body === undefined ? {} : { 'content-length': String(Buffer.byteLength(body)) };
    const signal = AbortSignal.timeout(timeoutMs);
    const request = send(url, { method, headers: { ...headers, ...length }, agent: false, signal });
    request.on('response', (response) => {
      const chunks: Buffer[] = [];
      response.on('data', (chunk: Buffer) => chunks.push(chunk));
      response.on('error', reject);
      response.on('end', () => {
        const { statusCode = 0, headers: answered } = response;
        resolve({ status: statusCode, headers: answered, body: Buffer.concat(chunks).toString() });
      });
    });
    request.on('error', reject);
    request.end(body);
  });
}
