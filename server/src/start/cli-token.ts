import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '#base/files/durable-file.ts';

const FILE = 'cli.token';

/** Creates the token with which the command line of this machine authenticates. Each start creates a new one. */
export function newCliToken(): string {
  return randomBytes(24).toString('base64url');
}

/**
 * Writes the token to a file that only the daemon's own user can read. Call it after the port was opened, so that a
 * daemon that cannot start does not replace the running one's token.
 */
export function writeCliToken(dataDir: string, token: string): void {
  const file = join(dataDir, FILE);
  try {
    replaceFile(file, `${file}.tmp`, token, { flush: false });
  } catch (error) {
    console.warn('[norvd] cli.token nicht schreibbar', error);
  }
}

export function removeCliToken(dataDir: string): void {
  rmSync(join(dataDir, FILE), { force: true });
}
