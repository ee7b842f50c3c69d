/**
 * Removes the services that an earlier setup of another kind has left running. Daemon and containers don't see each
 * other's lock, so two daemons could otherwise write into one data folder.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writePrivate } from '#base/durable-file.ts';
import { findInstallation, type InstallKind } from '#services/installation/record.ts';
import { run } from '#services/installation/run-program.ts';
import { CliError } from '../output.ts';
import { commandFile, SYSTEMD_DIR } from '../places.ts';
import { dockerBin } from '../programs.ts';
import { removeStack } from '../stack.ts';
import { systemdUnits } from '../templates/systemd.ts';
import { say } from './dialog.ts';

const UNIT_FILE = join(SYSTEMD_DIR, 'norvd.service');
const TIMERS = ['norv-backup.timer', 'norv-update.timer'];

/** Ends the service of a local installation. */
export async function removeLocalService(): Promise<void> {
  if (!existsSync(UNIT_FILE)) return;
  const { code, err } = await run('systemctl', ['disable', '--now', 'norvd'], { timeout: 120_000 });
  if (code !== 0) throw new CliError(`systemctl disable norvd: ${err.trim()}`);
  rmSync(UNIT_FILE);
  await run('systemctl', ['daemon-reload']);
}

/** Ends the containers of a server. Their volumes stay. */
export async function removeServerStack(): Promise<void> {
  const installation = findInstallation({});
  const composeFile = join(installation.base, 'compose.yml');
  if (installation.kind === 'source' || !existsSync(composeFile)) return;
  await removeStack(installation, { volumes: false, silent: true });
  await removeTimers();
  rmSync(composeFile);
}

async function removeTimers(): Promise<void> {
  const units = Object.keys(systemdUnits(commandFile('server'))).map((name) => join(SYSTEMD_DIR, name));
  if (!units.some((file) => existsSync(file))) return;
  await run('systemctl', ['disable', '--now', ...TIMERS]);
  for (const file of units) rmSync(file, { force: true });
  await run('systemctl', ['daemon-reload']);
}

/** The relay's database knows only the password with which it was made, and holds nothing of the person's. */
export async function removeRelayDatabase(): Promise<void> {
  const installation = findInstallation({});
  if (installation.kind !== 'source' && existsSync(join(installation.base, 'compose.yml'))) {
    await removeStack(installation, { volumes: false, silent: true });
  }
  await run(dockerBin(), ['volume', 'rm', 'norv_relay-db']);
}

/** Keeps a copy of the settings when those of another kind are about to replace them. */
export function keepOtherSettings(kind: InstallKind): void {
  const { kind: present, configFile } = findInstallation({});
  if (!configFile || present === kind) return;
  const kept = `${configFile}.bak-${new Date().toISOString().replace(/[:.]/g, '-')}`;
  writePrivate(kept, readFileSync(configFile, 'utf8'));
  say.info(`Die bisherigen Einstellungen liegen in ${kept} — darin kann der Master-Key stehen.`);
}
