/**
 * Sets up a server or changes one. The current settings are the default answers. The setup first checks everything and
 * asks its questions, then writes the files, and then restarts the stack with them.
 */
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { run } from '#base/processes/run-program.ts';
import { type EnvEntries, writeEnv } from '#services/installation/env-file.ts';
import { helpLink } from '#services/installation/help-codes.ts';
import { isRoot } from '#services/installation/machine.ts';
import { findInstallation, type Installation, SERVER_BASE_DIR } from '#services/installation/record.ts';
import { replacePrivate } from '#services/vault/private-file.ts';
import { Api } from '../api.ts';
import { type Args, str } from '../args.ts';
import { printFindings, runChecks } from '../doctor/index.ts';
import { closePorts } from '../firewall.ts';
import { exchange } from '../http.ts';
import { bold, CliError, gray, print, printText } from '../output.ts';
import { printInvitation } from '../pair.ts';
import { commandFile, replaceText, SYSTEMD_DIR } from '../places.ts';
import { compose, dockerBin } from '../programs.ts';
import { bringUpStack, profilesOf, pullComputerImage } from '../stack.ts';
import { caddyfile, stackValues } from '../templates/caddy.ts';
import { composeYml } from '../templates/compose.ts';
import { systemdUnits } from '../templates/systemd.ts';
import { waitForCertificate } from './certificate.ts';
import { connectClaude } from './claude.ts';
import { begin, end, say, wait } from './dialog.ts';
import { waitForDns } from './dns.ts';
import { prepareDocker } from './docker.ts';
import { checkMachine } from './machine.ts';
import { keepOtherSettings, removeLocalService, removeRelayDatabase } from './other-services.ts';
import { askDataHome, askDomain, askRelay, askRoute, askVisibility } from './questions.ts';
import { waitUntilReady } from './ready.ts';
import { writeClosedSettings } from './relay-folder.ts';
import { type Answers, entriesFor } from './server-settings.ts';
import { setupServe, setupTailscale } from './tailscale.ts';

const EMBEDDING_MODEL = 'qwen3-embedding:0.6b';
const OUTSIDE_MS = 20_000;
const RELAY_WAIT_MS = 30_000;

/**
 * Works with three views of the machine: `found` is its state before the setup, `previous` holds
 * those old entries that may serve as answers, and `installation` is what writeFiles leaves
 * behind. Up to entriesFor, an error leaves the old settings and the local service in place.
 */
export async function serverSetup(args: Args, yes: boolean): Promise<void> {
  if (!isRoot()) {
    throw new CliError('norvd setup braucht Root-Rechte auf dem Server: sudo norvd setup');
  }
  begin('Server einrichten');
  const found = findInstallation({});
  const previous = previousEntries(found);

  // A local installation or a relay also counts as new here, so the minimum of free space applies
  // to them as well.
  await checkMachine({ isNew: found.kind !== 'server' });
  await prepareDocker();
  // Checked before the questions, so that a code that is too short fails at once. It is stored
  // only after writeFiles has created the data folder.
  const setupCode = checkedSetupCode(args);
  const answers = await askAnswers(args, yes, previous);
  // Has to follow askAnswers, because with Tailscale the relay's address is made from the
  // machine's Tailscale name, which exists only after setupTailscale.
  const entries = await entriesFor(args, previous, answers);
  if (found.kind === 'local-linux' && entries.NORV_DATA_DIR === found.dataDir) {
    say.info(`Übernimmt die Daten in ${found.dataDir}`);
  }
  // Throws if systemd can't stop the service, which ends the setup before a container could open
  // the same data folder.
  await removeLocalService();
  // previousEntries passes on no relay password from a local installation, so a change from one to
  // a server starts with a fresh relay database.
  if (!previous.NORV_RELAY_DB_PASSWORD) await removeRelayDatabase();
  // Asked before the files change, because `found` describes the daemon as it runs now. A daemon
  // that starts only later in this setup reads the code anyway and needs no restart.
  const wasRunning = found.kind === 'server' && (await new Api(found).isRunning());
  const installation = writeFiles(entries);
  if (setupCode) writeSetupCode(installation, setupCode);
  say.ok(`Einstellungen in ${installation.configFile}`);

  // Comes before the firewall, the timers and the start of the stack, so a failed download ends
  // the setup before any of them is touched.
  await pullImages(installation);
  const warning = await closePorts(answers.route, answers.visibility, installation.port);
  if (warning) say.warn(warning);
  await securityUpdates();
  await installTimers();
  await bringUpStack(installation, { silent: true });
  // The daemon reads the code only at its start.
  if (setupCode && wasRunning) await compose(installation, ['restart', 'norvd'], { silent: true });
  await waitUntilReady(installation);
  if (answers.route === 'tailscale') await setupServe(installation.env);
  if (profilesOf(installation.env).includes('memory')) {
    // The `-d` lets the download go on in the container, so the setup neither waits for the model
    // nor notices if the download fails.
    await run(dockerBin(), ['exec', '-d', 'norv-ollama', 'ollama', 'pull', EMBEDDING_MODEL]);
  }
  const firewall = answers.route === 'local' ? `Firewall: 22, ${installation.port}` : 'Firewall an';
  // After a firewall warning, this line leaves the firewall out, so that it doesn't contradict the
  // warning.
  say.ok(`Dienst läuft · Backup täglich 03:30${warning ? '' : ` · ${firewall}`}`);
  // An invisible server runs without the `web` profile, so there is no certificate to wait for
  // even if a domain is set.
  if (answers.domain && answers.visibility !== 'invisible') await waitForCertificate(answers.domain);
  if (answers.domain && answers.visibility === 'hidden') await checkFromOutside(answers.domain);

  await connectClaude(installation, str(args, 'claude-token'), yes);
  end(bold('Fertig.'));
  await printNextSteps(installation, setupCode);
  const findings = await runChecks(installation, { relayWaitMs: RELAY_WAIT_MS });
  print();
  printFindings(findings.filter(({ level }) => level !== 'ok'));
}

/**
 * Each answer narrows the next: the route decides whether a domain is needed, the route `local`
 * fixes the visibility to `open`, and only `invisible` demands a relay. The answer about the
 * data's home isn't returned, because entriesFor writes `server` in any case.
 */
async function askAnswers(args: Args, yes: boolean, previous: EnvEntries): Promise<Answers> {
  const route = await askRoute(args, yes, previous);
  const domain = route === 'domain' ? await askDomain(args, yes, previous) : undefined;
  if (domain) await waitForDns(domain);
  if (route === 'tailscale') await setupTailscale(str(args, 'tailscale-key'));
  const visibility = await askVisibility(args, yes, previous, route);
  const relay = await askRelay(args, yes, previous, visibility);
  await askDataHome(args, yes, previous);
  return { route, domain, visibility, relay };
}

function writeFiles(entries: EnvEntries): Installation {
  // Must come first, because it finds and copies the settings that writeEnv may replace.
  keepOtherSettings('server');
  mkdirSync(SERVER_BASE_DIR, { recursive: true, mode: 0o755 });
  const configFile = join(SERVER_BASE_DIR, 'norv.env');
  writeEnv(configFile, entries);
  replaceText(join(SERVER_BASE_DIR, 'compose.yml'), composeYml());
  replaceText(join(SERVER_BASE_DIR, 'Caddyfile'), caddyfile(stackValues(entries)));

  // Read back from the new files, so that the data folder and port are those that later commands
  // will find too.
  const installation = findInstallation({});
  const { dataDir } = installation;
  // The mode applies only to a folder that is created here. A data folder that is taken over keeps
  // its own.
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  writeClosedSettings(join(dataDir, 'relay'));
  // An earlier release recorded this available update, which may be older than the installed release.
  rmSync(join(dataDir, 'update-available.json'), { force: true });
  return installation;
}

/** The settings that answer the questions of this setup. */
function previousEntries({ kind, env, dataDir, port }: Installation): EnvEntries {
  // Decides what a repeated setup takes for granted. A server hands over everything, so its
  // questions are mostly skipped. A local installation hands over its data folder, port, master
  // key and backup settings.
  switch (kind) {
    case 'server':
      return env;
    case 'local-linux':
      // The other settings fit only a local installation. One of them would keep this server off the relay.
      return {
        NORV_DATA_DIR: dataDir,
        NORV_PORT: String(port),
        NORV_SECRETS_MASTER_KEY: env.NORV_SECRETS_MASTER_KEY || keyIn(env.NORV_SECRETS_MASTER_KEY_FILE),
        NORV_BACKUP_TARGET: env.NORV_BACKUP_TARGET,
        NORV_BACKUP_PASSWORD: env.NORV_BACKUP_PASSWORD,
      };
    // A relay's settings are not used either, so its domain doesn't silently become the domain of
    // the new server.
    default:
      return {};
  }
}

/** Reads a master key that is kept outside the data folder, where the daemon's container can't read it. */
function keyIn(file: string | undefined): string | undefined {
  // An installation that names no key file is a normal case. Only a named file that can't be read
  // stops the setup.
  if (!file) return undefined;
  try {
    return readFileSync(file, 'utf8').trim();
  } catch {
    // Without the key, the server would create a new one, and the stored logins would be lost.
    throw new CliError(`Der Master-Key in ${file} ist nicht lesbar. Es wurde nichts geändert.`);
  }
}

function checkedSetupCode(args: Args): string | undefined {
  const code = str(args, 'setup-code');
  // Counts only letters and digits: `ABCD-EFGH-1234` has 12 and passes, `ABCD-EFGH-123` has 11 and
  // fails. The code is returned with its separators.
  if (code !== undefined && code.replace(/[^a-z0-9]/gi, '').length < 12) {
    throw new CliError('--setup-code braucht mindestens 12 Zeichen.');
  }
  return code;
}

function writeSetupCode({ dataDir }: Installation, code: string): void {
  // The time is stored with the code because the code is limited to 24 hours, as printNextSteps
  // tells the person.
  const text = JSON.stringify({ code, since: new Date().toISOString() });
  replacePrivate(join(dataDir, 'setup-code.json'), text);
}

async function pullImages(installation: Installation): Promise<void> {
  try {
    await wait(
      'Lade Images (norvd, computer, relay)',
      async () => {
        await compose(installation, ['pull', '--quiet'], { silent: true });
        // If this fails, the daemon tries again.
        await pullComputerImage(installation).catch(() => {});
      },
      { done: 'Images geladen', failed: 'Images konnten nicht geladen werden' },
    );
  } catch (error) {
    // A failed download doesn't stop containers from an earlier setup. The message therefore says
    // that Norvd is down only if the daemon really doesn't answer.
    const isRunning = await new Api(installation).isRunning();
    const next = isRunning ? '' : '. Norvd läuft jetzt nicht. Noch einmal versuchen: sudo norvd setup';
    throw new CliError(`docker compose pull: ${errorText(error)}${next}`, 'D103');
  }
}

async function securityUpdates(): Promise<void> {
  // `dpkg -s` exits with an error for a package that it doesn't know, and only then is there
  // something to install.
  if ((await run('dpkg', ['-s', 'unattended-upgrades'])).code === 0) return;
  const install =
    'apt-get install -y -qq unattended-upgrades && dpkg-reconfigure -f noninteractive unattended-upgrades';
  // Without this, a package could open a configuration dialog that nobody can answer.
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  // The exit code is not examined, so a failed installation doesn't end the setup.
  await run('sh', ['-c', install], { timeout: 5 * 60_000, env });
}

async function installTimers(): Promise<void> {
  const units = systemdUnits(commandFile('server'));
  for (const [name, text] of Object.entries(units)) replaceText(join(SYSTEMD_DIR, name), text);
  // systemd has to read the new unit files before it can enable them, and a repeated setup may
  // have changed their text.
  await run('systemctl', ['daemon-reload']);
  // Only the timers are enabled, since they are what starts the jobs. The other units are just
  // written.
  await run('systemctl', [
    'enable',
    '--now',
    ...Object.keys(units).filter((name) => name.endsWith('.timer')),
  ]);
}

async function checkFromOutside(domain: string): Promise<void> {
  // A failed connection becomes null, which separates an unreachable domain from an answer with
  // the wrong status. For a hidden server, 404 is the good result: a status of 200 would mean that
  // the API can be reached from outside, and leads to the warning with D207.
  const answer = await exchange(`https://${domain}/api/state`, { timeoutMs: OUTSIDE_MS }).catch(() => null);
  if (answer?.status === 404) return void say.ok('Von außen geprüft: nur /relay antwortet');
  say.warn(
    answer
      ? `Prüfung von außen: /api/state antwortet mit HTTP ${answer.status} — norvd doctor (D207)`
      : `Prüfung von außen: ${domain} ist nicht erreichbar — norvd doctor (D205)`,
  );
}

async function printNextSteps(installation: Installation, setupCode: string | undefined): Promise<void> {
  // The person gets one way to pair the first device: the code they chose, or else an invitation.
  if (setupCode) {
    const limits = gray('(gilt bis zum ersten Gerät, höchstens 24 h)');
    print(`Kopple dein erstes Gerät mit dem Einrichtungscode ${bold(setupCode)} ${limits}.`);
  } else {
    await printInvitation(installation);
  }
  print(gray('Weitere Geräte fügst du danach in Norvd hinzu: Einstellungen › Geräte'));
  const keyFile = join(installation.dataDir, 'master.key');
  print();
  printText(
    `${bold('Wichtig:')} Sichere den Master-Key (${keyFile}) — ohne ihn sind gespeicherte Zugänge verloren.`,
  );
  printText(gray(`  Anzeigen: sudo norvd backup --key   ·   Doku: ${helpLink('D501')}`), 2);
}
