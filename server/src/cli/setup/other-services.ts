/**
 * Removes services that remain from an earlier setup of another kind. A daemon on the host and one in a container don't
 * see each other's lock, so both could write to the same data folder.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeNewFile } from '#base/files/durable-file.ts';
import { run } from '#base/processes/run-program.ts';
import { findInstallation, type InstallKind } from '#services/installation/record.ts';
import { CliError } from '../output.ts';
import { commandFile, SYSTEMD_DIR } from '../places.ts';
import { dockerBin } from '../programs.ts';
import { removeStack } from '../stack.ts';
import { systemdUnits } from '../templates/systemd.ts';
import { say } from './dialog.ts';

const UNIT_FILE = join(SYSTEMD_DIR, 'norvd.service');
const TIMERS = ['norv-backup.timer', 'norv-update.timer'];

/** Removes the service of a local installation. */
export async function removeLocalService(): Promise<void> {
  if (!existsSync(UNIT_FILE)) return;
  const { code, err } = await run('systemctl', ['disable', '--now', 'norvd'], { timeout: 120_000 });
  if (code !== 0) throw new CliError(`systemctl disable norvd: ${err.trim()}`);
  rmSync(UNIT_FILE);
  await run('systemctl', ['daemon-reload']);
}

/** Removes the containers of a server and keeps their volumes. */
export async function removeServerStack(): Promise<void> {
  const installation = findInstallation({});
  const composeFile = join(installation.base, 'compose.yml');
  if (installation.kind === 'source' || !existsSync(composeFile)) return;
  await removeStack(installation, { volumes: false, silent: true });
  await removeTimers();
  rmSync(composeFile);
}

/** Removes the nightly jobs of a server, or those that somebody has added to a local installation by hand. */
export async function removeTimers(): Promise<void> {
  const units = Object.keys(systemdUnits(commandFile('server'))).map((name) => join(SYSTEMD_DIR, name));
  if (!units.some((file) => existsSync(file))) return;
  await run('systemctl', ['disable', '--now', ...TIMERS]);
  for (const file of units) rmSync(file, { force: true });
  await run('systemctl', ['daemon-reload']);
}

/**
 * Deletes the relay's database. It only works with the password with which it was created, and contains nothing that
 * the person needs.
 */
export async function removeRelayDatabase(): Promise<void> {
  const installation = findInstallation({});
  if (installation.kind !== 'source' && existsSync(join(installation.base, 'compose.yml'))) {
    await removeStack(installation, { volumes: false, silent: true });
  }
  await run(dockerBin(), ['volume', 'rm', 'norv_relay-db']);
}

/** Saves a copy of the settings if this setup is about to replace those of another kind. */
export function keepOtherSettings(kind: InstallKind): void {
  const { kind: present, configFile } = findInstallation({});
  if (!configFile || present === kind) return;
  const kept = `${configFile}.bak-${new Date().toISOString().replace(/[:.]/g, '-')}`;
  writeNewFile(kept, readFileSync(configFile, 'utf8'));
  say.info(`Die bisherigen Einstellungen liegen in ${kept} — darin kann der Master-Key stehen.`);
}
