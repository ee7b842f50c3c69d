import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { fields, parseJson } from '@norv/shared/json';

/** Tells the helper where the bridge listens and how to sign in. */
export interface HelperAccess {
  port: number;
  token: string;
}

/** Replaces the file in one step, so that nobody reads a half-written token or one with wider rights. */
export function writeTokenFile(file: string, access: HelperAccess): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  const fresh = `${file}.${randomBytes(4).toString('hex')}.tmp`;
  try {
    writeFileSync(fresh, JSON.stringify(access), { mode: 0o600, flag: 'wx' });
    renameSync(fresh, file);
  } catch (error) {
    rmSync(fresh, { force: true });
    throw error;
  }
}

/** Removes the file unless another bridge has written it since. */
export function removeTokenFile(file: string, token: string): void {
  try {
    if (fields(parseJson(readFileSync(file, 'utf8'))).token === token) rmSync(file);
  } catch {
    // The file is gone or unreadable, so no helper uses it.
  }
}
