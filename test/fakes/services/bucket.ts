/** An S3 bucket in memory, with faults on request. It checks no signatures: `test/peers/s3-server.ts` does that. */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';

export interface Bucket {
  /** The settings of public links for this bucket, with the secret. */
  settings: Record<string, string | boolean>;
  /** The contents by key. */
  objects: Map<string, Buffer>;
  /** Each request as method and path, without the query. */
  requests: string[];
  /** Whether anybody can read objects without a signature. */
  isPublic: boolean;
  /** Answers every request of this method with the error, given as status and S3 code. */
  refuse: Partial<Record<'PUT' | 'GET' | 'DELETE', [status: number, code: string]>>;
  /** Sends every request to this address. */
  redirectTo: string | null;
  /** Stores the next upload, and holds its answer back until `release` is called. */
  holdUpload(): { arrived: Promise<void>; release(): void };
  close(): Promise<void>;
}

export async function startBucket(): Promise<Bucket> {
  let hold: (() => Promise<void>) | null = null;
  const server = createServer(async (request, response) => {
    const { method = '', url = '/' } = request;
    const { pathname, searchParams } = new URL(url, 'http://bucket');
    const body = await buffer(request);
    bucket.requests.push(`${method} ${pathname}`);
    if (bucket.redirectTo) return response.writeHead(307, { location: bucket.redirectTo + url }).end();
    const refusal = bucket.refuse[method as 'PUT'];
    if (refusal) return sendError(response, ...refusal);

    const key = decodeURIComponent(pathname).replace('/eimer/', '');
    if (method === 'PUT') {
      bucket.objects.set(key, body);
      const held = hold;
      hold = null;
      await held?.();
      return response.end();
    }
    if (method === 'DELETE') return response.writeHead(bucket.objects.delete(key) ? 204 : 404).end();
    const isSigned = searchParams.has('X-Amz-Signature');
    if (!isSigned && !bucket.isPublic) return sendError(response, 403, 'AccessDenied');
    const content = bucket.objects.get(key);
    return content ? response.end(content) : sendError(response, 404, 'NoSuchKey');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');

  const bucket: Bucket = {
    settings: {
      endpoint: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      bucket: 'eimer',
      prefix: 'norvd/',
      pathStyle: true,
      accessKeyId: 'schluessel',
      secret: 'geheim-geheim',
    },
    objects: new Map(),
    requests: [],
    isPublic: false,
    refuse: {},
    redirectTo: null,
    holdUpload() {
      let release = () => {};
      const released = new Promise<void>((resolve) => {
        release = resolve;
      });
      const arrived = new Promise<void>((resolve) => {
        hold = () => {
          resolve();
          return released;
        };
      });
      return { arrived, release };
    },
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
  return bucket;
}

function sendError(response: ServerResponse, status: number, code: string): void {
  response.writeHead(status, { 'content-type': 'application/xml' });
  response.end(`<?xml version="1.0"?><Error><Code>${code}</Code><Message>No</Message></Error>`);
}
