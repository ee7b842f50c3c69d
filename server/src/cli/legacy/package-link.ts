import { existsSync, lstatSync, readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { thisMachine } from '#services/installation/machine.ts';
import type { Installation } from '#services/installation/record.ts';
import { launchAgentFile } from '../launchd.ts';
import { commandFile, isWritable, replaceLink, replaceText } from '../places.ts';
import { DAEMON_LABEL, launchdPlist } from '../templates/launchd.ts';
import type { Log } from './index.ts';

/**
 * Creates the link `package` to the active release package. Its old name was `paket`. The old link stays, because
 * running services may use it.
 */
export function migratePackageLink({ kind, base, dataDir, port }: Installation, log: Log): void {
  const [legacy, current] = [join(base, 'paket'), join(base, 'package')];
  if (kind === 'source' || !isLink(legacy) || isThere(current) || !isWritable(current)) return;
  replaceLink(current, readlinkSync(legacy));

  const norvdBin = join(current, 'bin/norvd');
  const command = commandFile(kind);
  if (isLink(command) && readlinkSync(command).includes('/paket/') && isWritable(command)) {
    replaceLink(command, norvdBin);
  }
  const agent = launchAgentFile(DAEMON_LABEL);
  if (kind === 'mac' && existsSync(agent) && readFileSync(agent, 'utf8').includes('/paket/bin/norvd')) {
    replaceText(agent, launchdPlist({ norvdBin, dataDir, home: thisMachine().home, port }));
  }
  log(`Paket-Link ${current} angelegt (${legacy} bleibt vorerst liegen)`);
}

/** Whether the path exists, including a link whose target is missing. */
function isThere(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}

function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() === true;
}
