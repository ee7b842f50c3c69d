import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { mode } from '#base/mode.ts';
import type { Engine } from '#engine/index.ts';
import { uiSecretFromKeychain } from '#services/computer-use/key-chain.ts';
import { computerName, LocalDevice } from '#services/computer-use/local-device.ts';
import { type RunProgram, runProgram } from '#services/computer-use/run-program.ts';
import type { Settings } from './env.ts';

/**
 * Lets agents operate the Mac on which the daemon itself runs. The secret of the desktop app then keeps an agent from
 * approving its own cards in a browser there.
 */
export function addOwnMac(
  engine: Engine,
  { dataDir, operatesOwnMac }: Pick<Settings, 'dataDir' | 'operatesOwnMac'>,
  platform: NodeJS.Platform = process.platform,
  run: RunProgram = runProgram,
): void {
  if (mode() !== 'local' || platform !== 'darwin') return;
  engine.uiSecret = uiSecret(dataDir, run);
  // Older versions stored the secret in a file.
  rmSync(join(dataDir, 'ui.secret'), { force: true });
  if (!operatesOwnMac) return;

  const device = new LocalDevice({
    name: computerName(run),
    tokenFile: join(dataDir, 'helper.json'),
    log: (line) => console.log(`[norvd] Mein Rechner: ${line}`),
  });
  device.on('capabilities', () => {
    engine.emit({ type: 'nodes.updated', nodes: engine.computer?.nodeList() ?? [] });
  });
  engine.localDevice = device;
}

function uiSecret(dataDir: string, run: RunProgram): string {
  try {
    return uiSecretFromKeychain(dataDir, run);
  } catch (error) {
    const consequence =
      'Freigaben gehen, solange ein Agent den Rechner bedienen darf oder eine Shell hat, nur am Handy';
    console.warn(`[norvd] Schlüsselbund nicht erreichbar — ${consequence}: ${errorText(error)}`);
    return randomBytes(24).toString('base64url');
  }
}
