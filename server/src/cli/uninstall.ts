/**
 * Removes the installation from this machine. In the base folder, only files that belong to an installation are
 * deleted: if the environment file is elsewhere, the base can be any folder, even the home folder.
 */
import {
  chmodSync,
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  rmdirSync,
  rmSync,
} from 'node:fs';
import { basename, join, relative, resolve } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { run } from '#base/processes/run-program.ts';
import { ownHomes } from '#services/installation/machine.ts';
import { type Installation, isStack } from '#services/installation/record.ts';
import { removeAgentContainers, stopAgentContainers } from './agent-containers.ts';
import { type Args, flag } from './args.ts';
import { launchAgentFile, unloadLaunchAgent } from './launchd.ts';
import { CliError, ok, print, printText } from './output.ts';
import { commandFile, SYSTEMD_DIR } from './places.ts';
import { removeTimers } from './setup/other-services.ts';
import { removeStack } from './stack.ts';
import { DAEMON_LABEL } from './templates/launchd.ts';

export async function uninstallCommand(installation: Installation, args: Args): Promise<void> {
  const keepData = flag(args, 'keep-data');
  if (installation.kind === 'source') throw new CliError('Keine Norvd-Installation gefunden.');
  if (!keepData) assertDeletable(installation.dataDir);
  if (!flag(args, 'yes') && !(await isConfirmed(installation, keepData))) {
    return print('Nichts entfernt.');
  }
  await uninstall(installation, keepData);
}

async function uninstall(installation: Installation, keepData: boolean): Promise<void> {
  const { dataDir } = installation;
  if (!keepData) assertDeletable(dataDir);
  await removeService(installation, keepData);
  if (!keepData) {
    await removeAgentContainers(installation);
    removeDataDir(dataDir);
  }
  const kept = keepData ? keepSettings(installation) : null;
  removeBaseFiles(installation);
  ok(keepData ? `Norvd entfernt, Daten behalten in ${dataDir}.` : 'Norvd entfernt.');
  if (kept) printText(`  Die Einstellungen liegen jetzt in ${kept} — darin kann der Master-Key stehen.`);
}

/** Throws if the folder is a home folder of this person or contains one. */
function assertDeletable(dataDir: string): void {
  if (ownHomes().some((home) => !relative(resolve(dataDir), resolve(home)).startsWith('..'))) {
    throw new CliError(`Datenordner ${resolve(dataDir)} wird nicht gelöscht (zu weit oben).`);
  }
}

async function isConfirmed({ dataDir }: Installation, keepData: boolean): Promise<boolean> {
  if (!process.stdin.isTTY) return false;
  const { confirm } = await import('@clack/prompts');
  const message = keepData
    ? 'Norvd entfernen (Daten bleiben)?'
    : `Norvd samt allen Daten und Backups in ${dataDir} entfernen?`;
  const answer = await confirm({ message, initialValue: false, active: 'Ja', inactive: 'Nein' });
  return answer === true;
}

/** Removes the service. Continues after errors, because a partially removed service would be worse. */
async function removeService(installation: Installation, keepData: boolean): Promise<void> {
  const ignoring = (work: Promise<unknown>) => work.catch(() => {});
  if (installation.kind === 'mac') {
    await ignoring(unloadLaunchAgent(DAEMON_LABEL));
    await stopAgentContainers(installation);
    rmSync(launchAgentFile(DAEMON_LABEL), { force: true });
    rmSync(commandFile(installation.kind), { force: true });
    return;
  }
  if (isStack(installation.kind)) {
    await stopAgentContainers(installation);
    await ignoring(removeStack(installation, { volumes: !keepData }));
    // Stop the containers after the daemon: it would start the container of a working agent again.
    await stopAgentContainers(installation);
  } else {
    await run('systemctl', ['disable', '--now', 'norvd']);
    await stopAgentContainers(installation);
    rmSync(join(SYSTEMD_DIR, 'norvd.service'), { force: true });
    await run('systemctl', ['daemon-reload']);
  }
  await removeTimers();
  rmSync(commandFile(installation.kind), { force: true });
}

/** Deletes the data folder. If a volume is mounted on it, it can only be emptied. */
function removeDataDir(dataDir: string): void {
  try {
    rmSync(dataDir, { recursive: true, force: true });
  } catch (error) {
    if (errorCode(error) !== 'EBUSY' || readdirSync(dataDir).length > 0) throw error;
  }
}

/**
 * Moves the environment file to the archive in the data folder, which is the only folder that remains. Returns the new
 * path.
 */
function keepSettings({ configFile, dataDir }: Installation): string {
  const archive = join(dataDir, 'archive');
  mkdirSync(archive, { recursive: true, mode: 0o700 });
  const stamp = new Date().toISOString().replace(/[:.]/g, '-');
  const kept = join(archive, `${basename(configFile)}-${stamp}`);
  copyFileSync(configFile, kept);
  chmodSync(kept, 0o600);
  return kept;
}

function removeBaseFiles({ kind, base, configFile }: Installation): void {
  // If the base folder was in the data folder, it was deleted with it.
  if (!existsSync(base)) return;
  const own = [basename(configFile), ...(isStack(kind) ? ['compose.yml', 'Caddyfile'] : [])];
  for (const name of readdirSync(base)) {
    const isPackage =
      /^(package|\.laden)-v?\d+\.\d+\.\d+/.test(name) ||
      ((name === 'package' || name === 'paket') && lstatSync(join(base, name)).isSymbolicLink());
    const isBackup = own.some((file) => name.startsWith(`${file}.bak-`));
    if (own.includes(name) || isPackage || isBackup)
      rmSync(join(base, name), { recursive: true, force: true });
  }
  try {
    rmdirSync(base);
  } catch {
    // The folder contains other files, so it stays.
  }
}
