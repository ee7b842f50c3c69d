import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

declare global {
  /** Set by a packaged build before the daemon's code runs, since its files lie elsewhere. */
  var norvRoot: string | undefined;
}

/**
 * The folder that holds what the daemon ships with. This file lies directly in `src`, so two folders up is the
 * repository both for the sources and for `dist`.
 */
export const ROOT_DIR = process.env.NORV_ROOT
  ? resolve(process.env.NORV_ROOT)
  : (globalThis.norvRoot ?? fileURLToPath(new URL('../..', import.meta.url)));

export function rootPath(...parts: string[]): string {
  return join(ROOT_DIR, ...parts);
}
