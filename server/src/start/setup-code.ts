import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { Devices } from '#services/devices/index.ts';

/**
 * Enables the setup code with which a server's first device is paired. The code from the environment takes precedence
 * over the installer's. The installer's file is deleted as soon as it is no longer needed.
 */
export function loadSetup(devices: Pick<Devices, 'setSetup'>, dataDir: string, given: string | null): void {
  const file = join(dataDir, 'setup-code.json');
  const setup = given ? { code: given, since: Date.now() } : readSetup(file);
  if (!setup) return;
  try {
    if (devices.setSetup(setup.code, setup.since)) {
      console.log('[norvd] Einrichtungscode aktiv — gilt bis zum ersten gekoppelten Gerät');
    } else {
      rmSync(file, { force: true });
    }
  } catch (error) {
    console.warn(`[norvd] Einrichtungscode ignoriert: ${errorText(error)}`);
  }
}

function readSetup(file: string): { code: string; since: number } | null {
  try {
    const { code, since } = JSON.parse(readFileSync(file, 'utf8'));
    if (typeof code !== 'string' || !code) return null;
    return { code, since: Date.parse(since) || Date.now() };
  } catch {
    return null;
  }
}
