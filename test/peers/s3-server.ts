/** A real S3 server (OpenStack Swift), which checks signatures, regions and expiry. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { EMPTY_SHA256, signHeaders } from '../../server/src/services/files/public-links/s3/sign.ts';
import { hasPrograms } from '../programs.ts';

/**
 * Resolved against this module, so the tests can be started from any folder.
 */
const SCRIPT = fileURLToPath(new URL('s3-server.py', import.meta.url));

export interface S3Server {
  /** The settings of public links for the bucket `norvd`, with the secret. */
  settings: {
    endpoint: string;
    region: string;
    bucket: string;
    prefix: string;
    pathStyle: boolean;
    accessKeyId: string;
    secret: string;
  };
  /** The keys of all objects in the bucket. */
  keys(): Promise<string[]>;
  close(): Promise<void>;
}

export function hasS3Server(): boolean {
  return hasPrograms('/usr/lib/python3/dist-packages/swift');
}

/** Starts the server, which takes about two seconds, and creates the bucket. */
export async function startS3Server(): Promise<S3Server> {
  const folder = mkdtempSync(join(tmpdir(), 'norv-s3-'));
  // Standard input stays open as a pipe because `close` uses its end to stop the server. Errors of
  // the script go straight to the output of the test run.
  const child = spawn('/usr/bin/python3', [SCRIPT, join(folder, 'data')], {
    env: { PATH: process.env.PATH, HOME: folder },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  // Listens from the start, so an exit at any time is noticed, both during startup and in `close`.
  const exited = once(child, 'exit');
  // The first line the script prints is its port. Without the race, a script that ends early would
  // leave this waiting for a line that never comes.
  const port = await Promise.race([
    once(createInterface(child.stdout), 'line').then(([line]) => String(line)),
    exited.then(() => Promise.reject(new Error('The S3 server ended'))),
  ]);

  const settings = {
    endpoint: `http://127.0.0.1:${port}`,
    region: 'us-east-1',
    bucket: 'norvd',
    prefix: 'norvd/tmp/',
    pathStyle: true,
    accessKeyId: 'test',
    secret: 'probe-secret',
  };
  // Sends a signed request without a body to the bucket itself, and throws with the server's
  // answer if it is refused.
  async function call(method: string): Promise<string> {
    const request = { method, host: `127.0.0.1:${port}`, path: `/${settings.bucket}` };
    // The host is part of the signature but is taken out of the headers, because `fetch` sets it
    // from the address. Both must name the same host and port, or the signature does not match.
    const { host: _, ...headers } = signHeaders(request, settings, EMPTY_SHA256, Date.now());
    const answer = await fetch(`${settings.endpoint}${request.path}`, { method, headers });
    const text = await answer.text();
    if (!answer.ok) throw new Error(`${method}: ${answer.status} ${text}`);
    return text;
  }
  // A PUT on the bucket's own path creates it. This has to come before the caller gets the
  // settings.
  await call('PUT');

  return {
    settings,
    // A GET on the same path lists the bucket as XML. The keys are returned as written there,
    // without decoding entities.
    keys: async () => [...(await call('GET')).matchAll(/<Key>([^<]*)<\/Key>/g)].map(([, key = '']) => key),
    // Waits for the process to end before deleting its data, so that it cannot write into the
    // folder during the removal.
    async close() {
      child.stdin.end();
      await exited;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
