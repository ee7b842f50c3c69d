import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

declare global {
  /** Set by a packaged build before the daemon's code runs, since its files lie elsewhere. */
  var norvRoot: string | undefined;
}

const thisFile = fileURLToPath(import.meta.url);
// The source file is in `server/src/base`; the built script is one level higher, in `server/dist`.
const repository = resolve(dirname(thisFile), thisFile.endsWith('.ts') ? '../../..' : '../..');

/** The folder that holds the files the daemon ships with. */
export const ROOT_DIR = process.env.NORV_ROOT
  ? resolve(process.env.NORV_ROOT)
  : (globalThis.norvRoot ?? repository);

export function rootPath(...parts: string[]): string {
  return join(ROOT_DIR, ...parts);
}
