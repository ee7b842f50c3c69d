import { randomBytes } from 'node:crypto';
import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const FILE = 'cli.token';

/** The token by which the daemon recognises the command line of this machine. Each start makes a new one. */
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
