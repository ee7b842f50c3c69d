import { join } from 'node:path';
import type { TestDaemon } from '../../daemon/start.ts';
import { pauseAt } from '../../fakes/steps.ts';

/**
 * The daemon's log line after a restart. The stand-in stores no sessions, so the daemon finds none and starts a new
 * one.
 */
export const SESSION_MISSING = /Turn läuft kalt — No conversation found/;

/** Matches the step in the request that contains the random name of a temporary folder. */
export const PAUSE_STEP = /#while .*/;

/** Returns a message whose answer stops after its first half until `release` is called. Needs `WITH_COMMAND_LINE`. */
export function pausedAnswer({ dataDir }: TestDaemon, first: string, second: string) {
  const { step, release } = pauseAt(join(dataDir, 'pause'));
  return { request: `Erzähl mir davon.\n---\n#say ${first}\n${step}\n#say ${second}`, release };
}
