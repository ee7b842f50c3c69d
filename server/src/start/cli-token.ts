import { randomBytes } from 'node:crypto';
import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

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
  const fresh = join(dataDir, `${FILE}.tmp`);
  try {
    // An existing file would keep its mode, which may allow others to read it.
    rmSync(fresh, { force: true });
    writeFileSync(fresh, token, { mode: 0o600, flag: 'wx' });
    renameSync(fresh, join(dataDir, FILE));
  } catch (error) {
    console.warn('[norvd] cli.token nicht schreibbar', error);
  }
}

export function removeCliToken(dataDir: string): void {
  rmSync(join(dataDir, FILE), { force: true });
}
