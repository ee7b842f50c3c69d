import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { extname, join, normalize, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/** The interface always runs at the top of a window and frames only what it made itself. */
const APP_SHELL_HEADERS = {
  'x-frame-options': 'DENY',
  'content-security-policy': "frame-ancestors 'none'; frame-src 'self' blob:",
};

/**
 * Answers a path from the folder of the built interface. Whatever is no file there gets the page itself, which
 * knows its own addresses.
 */
export async function serveStatic(response: ServerResponse, root: string, path: string): Promise<void> {
  const wanted = within(root, path);
  const file = wanted && (await isFile(wanted)) ? wanted : join(root, 'index.html');
  if (!(await isFile(file))) {
    response.writeHead(404).end('Web-App nicht gebaut. Bauen: npm run build');
    return;
  }
  response.writeHead(200, {
    'content-type': TYPES[extname(file)] ?? 'application/octet-stream',
    'cache-control': cacheControl(file.slice(root.length)),
    ...(file.endsWith(`${sep}index.html`) ? APP_SHELL_HEADERS : {}),
  });
  // A reader that went away is nobody's error.
  await pipeline(createReadStream(file), response).catch(() => response.destroy());
}

/** The file's path below `root`, or null for a path that leads out of it or can't be read. */
function within(root: string, path: string): string | null {
  let decoded: string;
  try {
    decoded = decodeURIComponent(path);
  } catch {
    return null;
  }
  if (decoded.includes('\0')) return null;
  const file = join(root, normalize(decoded));
  return file.startsWith(root + sep) ? file : null;
}

/** Takes the path inside the folder: an installation below a folder named `assets` must not count. */
function cacheControl(path: string): string {
  if (path.startsWith(`${sep}assets${sep}`)) return 'public, max-age=31536000, immutable';
  if (path.startsWith(`${sep}mascots${sep}`)) return 'public, max-age=86400';
  return 'no-cache';
}

async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );
}
