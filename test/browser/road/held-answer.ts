import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestDaemon } from '../../daemon/start.ts';

/**
 * The daemon's log line after a restart. The stand-in stores no sessions, so the daemon finds none and starts a new
 * one.
 */
export const SESSION_MISSING = /Turn läuft kalt — No conversation found/;

/** Matches the step in the request that contains the random name of a temporary folder. */
export const BRAKE = /#while .*/;

/** Returns a message whose answer stops after its first half until `goOn` is called. Needs `WITH_COMMAND_LINE`. */
export function heldAnswer({ dataDir }: TestDaemon, first: string, second: string) {
  const brake = join(dataDir, 'bremse');
  writeFileSync(brake, '');
  return {
    request: `Erzähl mir davon.\n---\n#say ${first}\n#while ${brake}\n#say ${second}`,
    goOn: () => rmSync(brake),
  };
}
