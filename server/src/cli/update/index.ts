/**
 * Updates an installation to another release. If anything fails before the new version answers, the update is reverted:
 * the link to the package, the environment file and the stack's files are restored, and the old version is started
 * again.
 *
 * Keep in mind:
 * - `norvd update` switches the link `package` in the base folder, and everything that starts Norvd goes through that
 *   link, so never write a resolved package path into a service.
 * - Whatever an update changes is kept by `keepState` and put back when the new version does not answer or somebody
 *   interrupts the update. After a power cut, the next `norvd update` goes back to the old version first.
 * - The new release writes the stack's files itself (`norvd refresh-stack`), because only it knows what its containers
 *   need.
 * - Before every command, `migrateInstallation` (`cli/legacy/`) looks for German names; on a current installation it
 *   must start no program and write nothing. New settings need no entry there.
 */

import { existsSync, mkdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { compareVersions, VERSION } from '@norv/shared/version';
import { childEnv } from '#base/processes/child-env.ts';
import { acquireLock } from '#base/processes/lock.ts';
import { run } from '#base/processes/run-program.ts';
import { imageOfVersion } from '#services/computers/image-names.ts';
import { forgetFailure, rememberFailure } from '#services/installation/backups.ts';
import { type EnvEntries, readEnv, writeEnv } from '#services/installation/env-file.ts';
import { isRoot, thisMachine } from '#services/installation/machine.ts';
import { type Installation, isStack } from '#services/installation/record.ts';
import { isVersion } from '#services/installation/releases.ts';
import { ensureServe, serveWarning, signInEnd } from '#services/installation/tailscale.ts';
import { replacePrivate } from '#services/vault/private-file.ts';
import { type Args, flag, str } from '../args.ts';
import { isDiskFull } from '../backup/room.ts';
import { backup, refuseDuringRestore } from '../backup/write.ts';
import { catchInterruption } from '../interruption.ts';
import { refreshStack } from '../legacy/stack-files.ts';
import { restartNodeService } from '../node/service.ts';
import { CliError, info, ok, warn } from '../output.ts';
import { commandFile, replaceText, SYSTEMD_DIR } from '../places.ts';
import { compose, ensureAcl } from '../programs.ts';
import { controlService } from '../service.ts';
import { bringUpStack, isStackStopped, pullComputerImage } from '../stack.ts';
import { systemdUnits } from '../templates/systemd.ts';
import { confirmVersion, runsVersion } from './confirm.ts';
import { removeOldReleases } from './old-releases.ts';
import { activatePackage, activePackage, latestVersion, loadPackage } from './packages.ts';
import { forgetUpdate, noteUpdate, unfinishedUpdate, updateLock } from './unfinished.ts';

interface Change {
  /** The installation with its entries from before the update. */
  installation: Installation;
  from: string;
  to: string;
  /** The nightly timer has started the update. */
  auto: boolean;
}

const REFRESH_MS = 10 * 60_000;
/** The owner reads this long before that the sign-in to Tailscale ends. */
const SIGN_IN_WARNING_MS = 30 * 24 * 3_600_000;

export async function updateCommand(found: Installation, args: Args): Promise<void> {
  if (found.kind === 'source') {
    throw new CliError('Ein Checkout wird aus seinem Repository aktualisiert: git pull && npm install');
  }
  const auto = flag(args, 'auto');
  // Somebody has stopped this server, for example because another one has taken over. Only a person may start it again.
  const isStopped = auto && isStack(found.kind) && (await isStackStopped(found));
  const installation = isStopped ? found : await endInterruptedUpdate(found);
  const { dataDir, env: entries } = installation;
  // Without a number after it, the option means the newest version, like no option.
  const wished = str(args, 'version');
  if (wished !== undefined && !isVersion(wished)) {
    throw new CliError('--version braucht eine Versionsnummer, z. B. 0.40.0.');
  }
  // The nightly timer has none of these environment variables.
  const env = {
    NORV_RELEASES: process.env.NORV_RELEASES || entries.NORV_RELEASES,
    NORV_MINISIGN_PUB: process.env.NORV_MINISIGN_PUB || entries.NORV_MINISIGN_PUB,
  };
  const channel = str(args, 'channel') || entries.NORV_CHANNEL || 'stable';
  const from = entries.NORV_VERSION || VERSION;
  const to = wished ?? (await latestVersion(env, channel));
  const recorded = join(dataDir, 'update-available.json');

  if (!wished && compareVersions(to, from) <= 0) {
    if (!auto) ok(`Norvd ist aktuell (${from}, Kanal ${channel}).`);
    rmSync(recorded, { force: true });
    return isStopped ? undefined : syncServe(installation);
  }
  if (isStopped || (auto && entries.NORV_AUTO_UPDATE !== 'on')) {
    mkdirSync(dataDir, { recursive: true });
    writeFileSync(recorded, JSON.stringify({ version: to, channel, checked: new Date().toISOString() }));
    return isStopped ? undefined : syncServe(installation);
  }

  const unlock = lockUpdates(installation);
  try {
    await update({ installation, from, to, auto }, env);
  } finally {
    unlock();
  }
  rmSync(recorded, { force: true });
  if (entries.NORV_AUTO_UPDATE === 'on' && compareVersions(to, from) < 0) {
    warn(
      `Heute Nacht kommt die neueste Version wieder. Soll es bei ${to} bleiben, trag NORV_AUTO_UPDATE=off in ${installation.configFile} ein.`,
    );
  }
  await syncServe(installation);
}

/**
 * Goes back to the old version if a power cut has ended the last update before the new one was running. Returns the
 * installation as it is afterwards.
 */
async function endInterruptedUpdate(installation: Installation): Promise<Installation> {
  const { base, configFile } = installation;
  if (!unfinishedUpdate(installation)) return installation;
  const unlock = lockUpdates(installation);
  try {
    // Read the note again, because another update may have ended meanwhile.
    const update = unfinishedUpdate(installation);
    if (update && !isClient(installation) && !(await runsVersion(installation, update.to))) {
      warn(`Das Update auf ${update.to} wurde unterbrochen — erst einmal zurück auf ${update.from}`);
      await goBack(installation, update.from);
    }
    forgetUpdate(base);
    return { ...installation, env: readEnv(configFile) };
  } finally {
    unlock();
  }
}

/** Starts an earlier version. Keeps all other settings, because they may have changed since the update. */
async function goBack(installation: Installation, version: string): Promise<void> {
  const { kind, base, configFile } = installation;
  const folder = join(base, `package-${version}`);
  if (existsSync(folder)) activatePackage(base, basename(folder));
  writeVersion(installation, version);
  const restored = { ...installation, env: readEnv(configFile) };
  if (isStack(kind)) await writeStackFiles(restored, folder);
  // If the old version doesn't start any more, a newer one may.
  await restart(restored, false).catch((error: unknown) => warn(errorText(error)));
  if (!(await runsVersion(restored, version))) {
    warn(`norvd ${version} antwortet noch nicht. Woran es liegt, zeigt: norvd logs`);
  }
}

/** Takes the update lock, so that the nightly update can't run at the same time as another one or as a restore. */
function lockUpdates({ base, dataDir }: Installation): () => void {
  const held = 'Es läuft schon ein Update.';
  let unlock = () => {};
  try {
    unlock = acquireLock(updateLock(base), { held: () => held, contested: held });
    refuseDuringRestore(dataDir);
    return unlock;
  } catch (error) {
    unlock();
    // The program words a full disk itself.
    throw isDiskFull(error) ? error : new CliError(errorText(error));
  }
}

async function update(change: Change, env: EnvEntries): Promise<void> {
  const { installation, from, to, auto } = change;
  const { base, kind } = installation;
  info(`Update ${from} → ${to}`);
  // An older version refuses a newer one's backup. After going back on the day of an update, only the earlier helps.
  const saved = hasData(installation) ? await backup(installation, { silent: true }) : null;
  if (saved) ok('Backup vor dem Update erstellt');

  const folder = await loadPackage(env, base, to).catch((error: unknown) => {
    // Nothing has changed yet. Each further attempt would leave another backup, until the disk is full.
    if (saved) rmSync(saved, { force: true });
    throw error;
  });
  // With much data, the backup takes so long that somebody may have stopped the server meanwhile.
  if (auto && isStack(kind) && (await isStackStopped(installation))) {
    throw new CliError(`Norvd wurde inzwischen angehalten. Es bleibt bei ${from}.`);
  }
  const putBack = keepState(installation);
  noteUpdate(base, change);
  // Delay an interruption. Otherwise a new version could stay installed that has never started successfully.
  const interruption = catchInterruption();
  let hasStarted = false;
  try {
    activatePackage(base, basename(folder));
    ok(`Paket ${to} geladen und geprüft`);
    const updated = await prepare(change, folder);
    interruption.signal.throwIfAborted();
    hasStarted = true;
    await startNew(updated, change, interruption.signal);
    forgetUpdate(base);
  } catch (error) {
    warn(`Start von ${to} fehlgeschlagen (${errorText(error)}) — zurück auf ${from}`);
    await putBack();
    forgetUpdate(base);
    await restartOld(change, saved);
    // The new version has never touched the data. If the disk has no room for its images, this happens each night.
    if (saved && !hasStarted) rmSync(saved, { force: true });
    throw new CliError(`Update auf ${to} zurückgerollt. Details: norvd logs`, 'D211');
  } finally {
    interruption.release();
  }
  // This machine may also be lent to another server.
  await restartNodeService().catch((error: unknown) => warn(errorText(error)));
  await removeOldReleases(installation, change);
}

/** Writes the settings and loads the images of the new version, while the old one still runs. */
async function prepare({ installation, to }: Change, folder: string): Promise<Installation> {
  const { kind, configFile } = installation;
  writeVersion(installation, to);
  const updated = { ...installation, env: readEnv(configFile) };
  if (isClient(installation)) return updated;

  if (isStack(kind)) {
    await writeStackFiles(updated, folder);
    await compose(updated, ['pull', '--quiet']);
    if (kind === 'server') await pullComputerImage(updated);
  } else if (thisMachine().platform === 'linux' && isRoot()) {
    const problem = await ensureAcl();
    if (problem) warn(problem);
  }
  return updated;
}

async function startNew(
  updated: Installation,
  { from, to }: Change,
  interrupted: AbortSignal,
): Promise<void> {
  if (isClient(updated)) return ok(`norvd ${to} ist installiert`);
  await restart(updated, from === to);
  await confirmVersion(updated, to, interrupted);
  ok(`norvd ${to} läuft`);
}

function writeVersion({ kind, configFile }: Installation, version: string): void {
  const entries = readEnv(configFile);
  const image = isStack(kind) ? undefined : imageOfVersion(entries.NORV_COMPUTER_IMAGE, version);
  const changed = { NORV_VERSION: version, ...(image ? { NORV_COMPUTER_IMAGE: image } : {}) };
  writeEnv(configFile, { ...entries, ...changed });
}

/** Restarts the service. The old one ends first, so only the new one can answer afterwards. */
async function restart(installation: Installation, sameVersion: boolean): Promise<void> {
  if (!isStack(installation.kind)) return controlService(installation, 'restart');
  await bringUpStack(installation);
  // Compose doesn't restart a container whose image and settings are unchanged.
  const service = installation.kind === 'relay' ? 'guard' : 'norvd';
  if (sameVersion) await compose(installation, ['up', '-d', '--force-recreate', service]);
}

/**
 * Writes the stack files with the new release, which knows what its containers need. If the release is too old to have
 * the command, this one writes them.
 */
async function writeStackFiles(installation: Installation, folder: string): Promise<void> {
  const env = { ...childEnv(), NORV_CONFIG: installation.configFile };
  const { code } = await run(join(folder, 'bin/norvd'), ['refresh-stack'], { timeout: REFRESH_MS, env });
  if (code !== 0) await refreshStack(installation);
}

async function restartOld({ installation, from, to }: Change, saved: string | null): Promise<void> {
  if (isClient(installation)) return;
  try {
    await restart(installation, from === to);
    await confirmVersion(installation, from);
  } catch (error) {
    const restore = saved ? ` Stand von vor dem Update einspielen: norvd restore ${saved}` : '';
    throw new CliError(
      `Update auf ${to} zurückgerollt, aber auch ${from} startet nicht mehr (${errorText(error)}). Details: norvd logs.${restore}`,
      'D211',
    );
  }
}

/** Saves everything that an update changes. The returned function restores it. */
function keepState({ kind, base, configFile }: Installation): () => Promise<void> {
  const active = activePackage(base);
  const settings = readFileSync(configFile, 'utf8');
  const units = Object.keys(systemdUnits(commandFile(kind))).map((name) => join(SYSTEMD_DIR, name));
  const files = isStack(kind) ? [join(base, 'compose.yml'), join(base, 'Caddyfile'), ...units] : [];
  const texts = files
    .filter((file) => existsSync(file))
    .map((file) => [file, readFileSync(file, 'utf8')] as const);
  return async () => {
    if (active === null) rmSync(join(base, 'package'), { force: true });
    else activatePackage(base, active);
    replacePrivate(realpathSync(configFile), settings);
    for (const [file, text] of texts) replaceText(file, text);
    if (files.length > 0) await run('systemctl', ['daemon-reload']);
  };
}

/** Whether only the tool is installed on this Mac, because its desktop app uses a server. */
function isClient({ kind, env }: Installation): boolean {
  return kind === 'mac' && env.NORV_ROLE === 'client';
}

function hasData(installation: Installation): boolean {
  return installation.kind !== 'relay' && !isClient(installation);
}

/**
 * Completes the server's configuration in Tailscale if something is missing, and notes for the daemon when the sign-in
 * ends soon. Never throws.
 */
async function syncServe({ kind, configFile, dataDir }: Installation): Promise<void> {
  const entries = readEnv(configFile);
  if (kind !== 'server' || entries.NORV_TAILSCALE !== 'on') return;
  const result = await ensureServe(entries);
  if (!result.ok) warn(serveWarning(result));
  else if (result.changed.length > 0) {
    ok(`Tailscale-Weiterleitung eingerichtet: ${result.changed.join(', ')}`);
  }
  const end = await signInEnd();
  try {
    if (end && end.at - Date.now() < SIGN_IN_WARNING_MS) {
      rememberFailure(dataDir, 'tailscale-sign-in.json', { reason: end.advice });
    } else forgetFailure(dataDir, 'tailscale-sign-in.json');
  } catch (error) {
    warn(errorText(error));
  }
}
