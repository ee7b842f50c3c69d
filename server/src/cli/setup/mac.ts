/** Sets up a Mac. Either the daemon runs on it, or only this tool is installed, and the desktop app uses a server. */
import { existsSync, mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { DOCS_URL } from '@norv/shared/installation/publisher';
import { VERSION } from '@norv/shared/version';
import { run } from '#base/processes/run-program.ts';
import { type EnvEntries, readEnv, writeEnv } from '#services/installation/env-file.ts';
import { thisMachine } from '#services/installation/machine.ts';
import { DEFAULT_PORT, findInstallation, macBaseDir } from '#services/installation/record.ts';
import { type Args, str } from '../args.ts';
import { launchAgentFile, loadLaunchAgent, unloadLaunchAgent } from '../launchd.ts';
import { bold, CliError, gray, print } from '../output.ts';
import { commandFile, replaceText } from '../places.ts';
import { commandExists, dockerBin, runInherited } from '../programs.ts';
import { REGISTRY_DEFAULT } from '../templates/compose.ts';
import { DAEMON_LABEL, launchdPlist } from '../templates/launchd.ts';
import { askYesNo, begin, choose, end, say } from './dialog.ts';
import { waitUntilReady } from './ready.ts';
import { releaseSource } from './server-settings.ts';

type Role = 'local' | 'connect';

const OLDEST_MACOS = 14;
const APP = '/Applications/Norv.app';
const ORBSTACK = '/Applications/OrbStack.app';
const ORBSTACK_URL = 'https://orbstack.dev';
const MAC_PAGE = `${DOCS_URL}/getting-started/mac`;

/**
 * Checks the system, settles the role and reads the earlier settings before anything is changed.
 * Both roles get the command link; after that, one branch removes the daemon's service and the
 * other installs it.
 */
export async function macSetup(args: Args, yes: boolean, preset: 'server' | 'local' | null): Promise<void> {
  begin('Mac einrichten');
  const system = (await run('sw_vers', ['-productVersion'])).out.trim();
  // Only the major version counts: `14.5` becomes 14. If `sw_vers` gives no output, the result is
  // `NaN`, and the check below is skipped rather than failing the setup.
  const release = Number.parseInt(system, 10);
  if (release && release < OLDEST_MACOS) {
    throw new CliError(`macOS ${system} — Norvd braucht macOS ${OLDEST_MACOS} oder neuer.`);
  }
  const role = await askRole(args, yes, preset);
  const base = macBaseDir();
  // Both branches rewrite this file and carry these entries over, so they have to be read first.
  const previous = readEnv(join(base, 'norv.env'));
  const norvdBin = join(base, 'package/bin/norvd');
  pathLink(norvdBin);
  if (role === 'connect') await connectToServer(base, previous);
  else await installDaemon(args, yes, { base, previous, norvdBin });
}

/**
 * The first match decides: the local preset beats `--server-url`, which beats `yes`. Without an
 * answer from the options, an unattended setup installs the daemon here.
 */
async function askRole(args: Args, yes: boolean, preset: 'server' | 'local' | null): Promise<Role> {
  if (preset === 'local') return 'local';
  if (str(args, 'server-url')) return 'connect';
  if (yes) return 'local';
  return choose('Wo soll Norvd laufen?', [
    { value: 'local', label: 'Hier auf diesem Mac', hint: 'läuft, solange der Mac wach ist' },
    { value: 'connect', label: 'Auf meinem Server', hint: 'nur die App installieren und verbinden' },
  ]);
}

function pathLink(norvdBin: string): void {
  const link = commandFile('mac');
  mkdirSync(dirname(link), { recursive: true });
  // `symlinkSync` fails if the path exists. `force` accepts a missing path, and `recursive` also
  // clears a folder; if a link is there, only the link goes, not its target.
  rmSync(link, { force: true, recursive: true });
  symlinkSync(norvdBin, link);
}

async function connectToServer(base: string, previous: EnvEntries): Promise<void> {
  const agentFile = launchAgentFile(DAEMON_LABEL);
  // A daemon from an earlier local setup must not keep running once this Mac uses a server.
  // Unloading ends it now, and deleting the file keeps launchd from loading it again.
  if (existsSync(agentFile)) {
    await unloadLaunchAgent(DAEMON_LABEL);
    rmSync(agentFile);
  }
  // The earlier entries stay, including the data folder and port. If the person later chooses the
  // local role, `installDaemon` finds them here and sets the role back to `hub`.
  writeEnv(join(base, 'norv.env'), {
    ...previous,
    ...releaseSource(previous),
    NORV_ROLE: 'client',
    NORV_VERSION: VERSION,
  });
  end(bold('Fertig.'));
  print('Öffne die Norvd-App → „Mit meinem Server verbinden“ und gib den Code aus dem Server-Terminal ein,');
  print(`oder klicke den Link ${bold('norv://pair#…')} aus der Server-Installation an.`);
  if (!existsSync(APP)) print(gray(`Die Norvd-App fehlt noch: ${MAC_PAGE}`));
}

interface MacInstallation {
  base: string;
  previous: EnvEntries;
  norvdBin: string;
}

/**
 * Writes the settings and the launch agent, reloads the service and waits for it. Running it again
 * keeps the data folder, port, registry and channel unless an option changes them.
 */
async function installDaemon(
  args: Args,
  yes: boolean,
  { base, previous, norvdBin }: MacInstallation,
): Promise<void> {
  const { home } = thisMachine();
  const wishedDir = str(args, 'data-dir');
  // The option comes first, then the earlier setting, then `.norv` in the home folder.
  const dataDir = wishedDir ? resolve(wishedDir) : previous.NORV_DATA_DIR || join(home, '.norv');
  // Returns normally even without Docker, after a warning if the installation was declined, so the
  // daemon is installed in either case.
  await prepareDocker(yes);
  if (existsSync(join(dataDir, 'norv.db'))) {
    say.info(`Vorhandene Norvd-Daten in ${dataDir} werden weiterverwendet.`);
  }
  const registry = previous.NORV_REGISTRY || REGISTRY_DEFAULT;
  // A missing, empty or non-numeric port becomes `NaN` or 0, and both fall back to the default.
  const port = Number(previous.NORV_PORT) || DEFAULT_PORT;
  writeEnv(join(base, 'norv.env'), {
    ...previous,
    ...releaseSource(previous),
    NORV_ROLE: 'hub',
    NORV_VERSION: VERSION,
    NORV_MODE: 'local',
    NORV_CHANNEL: str(args, 'channel') || previous.NORV_CHANNEL || 'stable',
    NORV_DATA_DIR: dataDir,
    NORV_PORT: String(port),
    NORV_REGISTRY: registry,
    NORV_COMPUTER_IMAGE: `${registry}/norv-computer:${VERSION}`,
  });
  const agentFile = launchAgentFile(DAEMON_LABEL);
  mkdirSync(dirname(agentFile), { recursive: true });
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  // The agent's file has to be in place before the reload below.
  replaceText(agentFile, launchdPlist({ norvdBin, dataDir, home, port }));
  // launchd keeps the definition it has loaded, so a running agent must be unloaded before the new
  // file can take effect.
  await unloadLaunchAgent(DAEMON_LABEL);
  await loadLaunchAgent(DAEMON_LABEL);
  // The lookup happens after the settings are written, so the wait uses the new ones.
  await waitUntilReady(findInstallation({}));

  end(`${bold('Fertig.')} norvd läuft als Dienst (Log: ${dataDir}/norvd.log).`);
  // With the app installed, opening it replaces the browser address and the download hint below.
  if (existsSync(APP)) return void (await run('open', ['-a', 'Norv']));
  print(`Im Browser: ${bold(`http://127.0.0.1:${port}`)}`);
  print(gray(`Die Norvd-App: ${MAC_PAGE} (später auch brew install --cask norv)`));
}

/** Starts Docker, and offers to install it if it is missing. Without it, agents have no computers of their own. */
async function prepareDocker(yes: boolean): Promise<void> {
  // `docker version` also contacts the server, so an installed but stopped Docker goes on to the
  // steps below.
  if ((await run(dockerBin(), ['version'])).code === 0) return;
  // If either app exists, Docker is merely not running, and there is nothing to install.
  if (!existsSync(ORBSTACK) && !existsSync('/Applications/Docker.app')) {
    const install =
      yes ||
      (await askYesNo('Agenten brauchen Docker. OrbStack installieren (brew install --cask orbstack)?'));
    // A missing `brew` ends in the same warning as a declined installation.
    if (install && (await commandExists('brew'))) {
      await runInherited('brew', ['install', '--cask', 'orbstack']);
    } else {
      say.warn(`Ohne Docker arbeiten Agenten ohne eigenen Computer. OrbStack: ${ORBSTACK_URL}`);
    }
  }
  // Checked again because `brew` may have just installed it. `-g` keeps the app in the background,
  // so the terminal stays in front.
  if (existsSync(ORBSTACK)) await run('open', ['-ga', 'OrbStack']);
}
