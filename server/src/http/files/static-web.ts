import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { basename, extname, join, normalize, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { APP_SHELL_HEADERS } from '@norv/shared/sandbox';
import { wantsGzip } from '../request.ts';
import { MIME } from './mime.ts';

/**
 * Sends a file of the built web interface. Any other path gets the page itself, whose router then reads the path.
 */
export async function serveStatic(response: ServerResponse, root: string, path: string): Promise<void> {
  const wanted = join(root, normalize(decodeURIComponent(path)));
  const inside = wanted.startsWith(root + sep) && (await isFile(wanted));
  const file = inside ? wanted : join(root, 'index.html');
  if (!(await isFile(file))) {
    response.writeHead(404).end('Web-App nicht gebaut. Bauen: npm run build');
    return;
  }
  const type = MIME[extname(file)] ?? 'application/octet-stream';
  const isPacked = COMPRESSED_TYPES.test(type);
  const accepted = isPacked ? String(response.req.headers['accept-encoding']).match(/\b(br|gzip)\b/g) : null;
  const ready = accepted && (await findCompressed(file, accepted));
  const compress = isPacked && !ready && wantsGzip(response.req);
  response.writeHead(200, {
    'content-type': type,
    ...(isPacked && { vary: 'accept-encoding' }),
    ...(ready && { 'content-encoding': ready.encoding }),
    ...(compress && { 'content-encoding': 'gzip' }),
    'cache-control': cacheControl(file.slice(root.length).replaceAll(sep, '/')),
    ...(basename(file) === 'index.html' && APP_SHELL_HEADERS),
  });
  // A client that disconnects is not an error.
  const content = createReadStream(ready ? ready.file : file);
  try {
    await (compress ? pipeline(content, createGzip(), response) : pipeline(content, response));
  } catch {
    // `pipeline` does not close the file if the response was closed before the call.
    content.destroy();
    response.destroy();
  }
}

/** The types that are sent compressed. This reduces them to a third, so that phones load the page faster. */
const COMPRESSED_TYPES = /^text\/|javascript|json|svg|wasm/;

interface CompressedFile {
  file: string;
  encoding: string;
}

/** Finds the copy of a file that the build has compressed, the smallest first. Large or rare files have none. */
async function findCompressed(
  file: string,
  accepted: readonly string[],
): Promise<CompressedFile | undefined> {
  for (const [encoding, extension] of [
    ['br', '.br'],
    ['gzip', '.gz'],
  ] as const) {
    if (accepted.includes(encoding) && (await isFile(file + extension))) {
      return { file: file + extension, encoding };
    }
  }
  return undefined;
}

/** Chooses how long browsers cache a file. Pass the path relative to the interface's folder. */
function cacheControl(path: string): string {
  if (path.includes('/assets/')) return 'public, max-age=31536000, immutable';
  if (path.includes('/mascots/')) return 'public, max-age=86400';
  return 'no-cache';
}

async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );
}
