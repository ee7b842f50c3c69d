import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestDaemon } from '../../daemon/start.ts';

/** The stand-in keeps no sessions, so that after a restart the daemon notes this and begins a new one. */
export const SESSION_MISSING = /Turn läuft kalt — No conversation found/;

/** Stands in the request, with the name of a temporary folder that may be anything. */
export const BRAKE = /#while .*/;

/** A message whose answer stops after its first half, until it is let go on. Needs `WITH_COMMAND_LINE`. */
export function heldAnswer({ dataDir }: TestDaemon, first: string, second: string) {
  const brake = join(dataDir, 'bremse');
  writeFileSync(brake, '');
  return {
    request: `Erzähl mir davon.\n---\n#say ${first}\n#while ${brake}\n#say ${second}`,
    goOn: () => rmSync(brake),
  };
}
