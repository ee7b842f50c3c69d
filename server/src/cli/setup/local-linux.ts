/**
 * Installs the daemon as a service on a Linux desktop, or in the WSL distribution that the Windows installer creates.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { VERSION } from '@norv/shared/version';
import { run } from '#base/processes/run-program.ts';
import { writeEnv } from '#services/installation/env-file.ts';
import { isRoot, ownHomes } from '#services/installation/machine.ts';
import {
  DEFAULT_PORT,
  findInstallation,
  SERVER_BASE_DIR,
  SERVER_DATA_DIR,
} from '#services/installation/record.ts';
import { type Args, str } from '../args.ts';
import { allowContainers } from '../firewall.ts';
import { bold, CliError, gray, printText } from '../output.ts';
import { commandFile, replaceText, SYSTEMD_DIR } from '../places.ts';
import { ensureAcl } from '../programs.ts';
import { REGISTRY_DEFAULT } from '../templates/compose.ts';
import { systemdNorvd } from '../templates/systemd.ts';
import { begin, end, say } from './dialog.ts';
import { installDocker } from './docker.ts';
import { keepOtherSettings, removeServerStack } from './other-services.ts';
import { waitUntilReady } from './ready.ts';
import { releaseSource } from './server-settings.ts';

const RESTART_MS = 120_000;

/** Runs the setup without asking questions. */
export async function linuxLocalSetup(args: Args): Promise<void> {
  if (!isRoot()) {
    throw new CliError('norvd setup --local braucht Root-Rechte: sudo norvd setup --local');
  }
  begin('lokal unter Linux/WSL');
  await installDocker();
  // `installDocker` returns early when Docker is already there, possibly stopped. This starts it
  // now and at every boot.
  await run('systemctl', ['enable', '--now', 'docker']);
  const problem = await ensureAcl();
  if (problem) say.warn(problem);

  await removeServerStack();
  keepOtherSettings('local-linux');
  // Read before `writeEnv` below replaces the settings, because the earlier values are the
  // defaults for the new ones.
  const { env: previous } = findInstallation({});
  const wishedDir = str(args, 'data-dir');
  // `resolve` makes a relative option absolute, since the service does not start in the folder of
  // this command: `--data-dir data`, typed in `/srv`, becomes `/srv/data`. Without the option, the
  // earlier folder stays in use.
  const dataDir = wishedDir ? resolve(wishedDir) : previous.NORV_DATA_DIR || SERVER_DATA_DIR;
  const registry = previous.NORV_REGISTRY || REGISTRY_DEFAULT;
  const version = str(args, 'version') || VERSION;
  // The mode applies only to folders created here; an existing one keeps its permissions.
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  // The file records an available update. Only servers check for updates every night and would correct it.
  rmSync(join(dataDir, 'update-available.json'), { force: true });
  const configFile = join(SERVER_BASE_DIR, 'norv.env');
  // Later keys override the spread entries. A repeated setup therefore keeps the port, registry
  // and channel, while the mode and host are set anew each time. The version also forms the tag of
  // the computer image, so `--version 1.2.3` gives `norv-computer:1.2.3` and both stay in step.
  writeEnv(configFile, {
    ...previous,
    ...releaseSource(previous),
    NORV_ROLE: undefined,
    NORV_MODE: 'local',
    NORV_VERSION: version,
    NORV_CHANNEL: str(args, 'channel') || previous.NORV_CHANNEL || 'stable',
    NORV_DATA_DIR: dataDir,
    NORV_HOST: '127.0.0.1',
    NORV_PORT: previous.NORV_PORT || String(DEFAULT_PORT),
    NORV_REGISTRY: registry,
    NORV_COMPUTER_IMAGE: `${registry}/norv-computer:${version}`,
    NORV_NOSTR: previous.NORV_NOSTR || 'off',
  });
  const unit = systemdNorvd(commandFile('local-linux'), configFile, ownHomes());
  replaceText(join(SYSTEMD_DIR, 'norvd.service'), unit);

  // Looked up a second time, so that the port for the firewall and the final message comes from
  // the settings just written.
  const installation = findInstallation({});
  await allowContainers(installation.port);
  // systemd keeps using the old unit until it reloads its files, so this has to come before the
  // restart.
  await run('systemctl', ['daemon-reload']);
  // Only registers the service for the next boot; the restart below also starts it if it was
  // stopped.
  await run('systemctl', ['enable', 'norvd']);
  // If the service is already running, it has to read the new settings.
  await run('systemctl', ['restart', 'norvd'], { timeout: RESTART_MS });
  // The success message follows only after this wait has ended without an error.
  await waitUntilReady(installation);
  end(`${bold('Fertig.')} norvd läuft als Dienst · http://127.0.0.1:${installation.port}`);
  printText(gray('Unter Windows öffnet die Norvd-App diese Installation über „Hier auf diesem PC“.'));
}
