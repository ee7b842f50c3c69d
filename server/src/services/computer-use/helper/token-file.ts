import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { fields, parseJson } from '@norv/shared/json';
import { replaceFile } from '#base/files/durable-file.ts';

/** The port of the bridge and the token that the helper needs to connect. */
export interface HelperAccess {
  port: number;
  token: string;
}

/**
 * Writes the file. Replaces it atomically, so that nobody can read a partial token or a file with wider permissions.
 */
export function writeTokenFile(file: string, access: HelperAccess): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  const unfinished = `${file}.${randomBytes(4).toString('hex')}.tmp`;
  replaceFile(file, unfinished, JSON.stringify(access), { flush: false });
}

/** Removes the file, unless another bridge has overwritten it. */
export function removeTokenFile(file: string, token: string): void {
  try {
    if (fields(parseJson(readFileSync(file, 'utf8'))).token === token) rmSync(file);
  } catch {
    // The file is missing or unreadable, so no helper can use it.
  }
}
