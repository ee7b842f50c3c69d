import { randomBytes } from 'node:crypto';
import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const FILE = 'cli.token';

/** What proves that a request comes from the command line on this machine; another one at each start. */
export function newCliToken(): string {
  return randomBytes(24).toString('base64url');
}

/** Lays it down where only the daemon's own user can read it. Belongs after the port is open: it is the server's. */
export function writeCliToken(dataDir: string, token: string): void {
  const fresh = join(dataDir, `${FILE}.tmp`);
  try {
    // A leftover would keep its wider rights.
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
