/**
 * Brings an installation to another release. Until the new version answers, every failure leads back: the link to the
 * package, the environment file and the stack's files are then as before, and the old version is started again.
 */
import { existsSync, mkdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { compareVersions, VERSION } from '@norv/shared/version';
import { childEnv } from '#base/child-env.ts';
import { acquireLock } from '#base/process-lock.ts';
import { type EnvEntries, readEnv, writeEnv } from '#services/installation/env-file.ts';
import { isRoot, thisMachine } from '#services/installation/machine.ts';
import { type Installation, isStack } from '#services/installation/record.ts';
import { isVersion } from '#services/installation/releases.ts';
import { run } from '#services/installation/run-program.ts';
import { ensureServe, serveWarning } from '#services/installation/tailscale.ts';
import { replacePrivate } from '#services/vault/private-file.ts';
import { type Args, flag, str } from '../args.ts';
import { backup } from '../backup/write.ts';
import { catchInterruption } from '../interruption.ts';
import { refreshStack } from '../legacy/stack-files.ts';
import { CliError, info, ok, warn } from '../output.ts';
import { commandFile, replaceText, SYSTEMD_DIR } from '../places.ts';
import { compose, ensureAcl } from '../programs.ts';
import { controlService } from '../service.ts';
import { bringUpStack } from '../stack.ts';
import { systemdUnits } from '../templates/systemd.ts';
import { confirmVersion } from './confirm.ts';
import { activatePackage, activePackage, latestVersion, loadPackage } from './packages.ts';

interface Change {
  /** With the entries as they were before the update. */
  installation: Installation;
  from: string;
  to: string;
}

const REFRESH_MS = 10 * 60_000;

export async function updateCommand(installation: Installation, args: Args): Promise<void> {
  const { kind, base, dataDir, env: entries } = installation;
  if (kind === 'source') {
    throw new CliError('Ein Checkout wird aus seinem Repository aktualisiert: git pull && npm install');
  }
  const wished = str(args, 'version');
  if (flag(args, 'version') || (wished !== undefined && !isVersion(wished))) {
    throw new CliError('--version braucht eine Versionsnummer, z. B. 0.40.0.');
  }
  // The nightly timer has no environment of its own.
  const env = {
    NORV_RELEASES: process.env.NORV_RELEASES || entries.NORV_RELEASES,
    NORV_MINISIGN_PUB: process.env.NORV_MINISIGN_PUB || entries.NORV_MINISIGN_PUB,
  };
  const channel = str(args, 'channel') || entries.NORV_CHANNEL || 'stable';
  const from = entries.NORV_VERSION || VERSION;
  const to = wished ?? (await latestVersion(env, channel));
  const recorded = join(dataDir, 'update-available.json');

  if (!wished && compareVersions(to, from) <= 0) {
    if (!flag(args, 'auto')) ok(`Norvd ist aktuell (${from}, Kanal ${channel}).`);
    rmSync(recorded, { force: true });
    return syncServe(installation);
  }
  if (flag(args, 'auto') && entries.NORV_AUTO_UPDATE !== 'on') {
    mkdirSync(dataDir, { recursive: true });
    writeFileSync(recorded, JSON.stringify({ version: to, channel, checked: new Date().toISOString() }));
    return syncServe(installation);
  }

  const unlock = lockUpdates(base);
  try {
    await update({ installation, from, to }, env);
  } finally {
    unlock();
  }
  rmSync(recorded, { force: true });
  await syncServe(installation);
}

/** The nightly update must not come between the steps of another one. */
function lockUpdates(base: string): () => void {
  const held = 'Es läuft schon ein Update.';
  try {
    return acquireLock(join(base, '.update.lock'), { held: () => held, contested: held });
  } catch (error) {
    throw new CliError(errorText(error));
  }
}

async function update(change: Change, env: EnvEntries): Promise<void> {
  const { installation, from, to } = change;
  const { base } = installation;
  info(`Update ${from} → ${to}`);
  const saved = hasData(installation) ? await backup(installation, { silent: true }) : null;
  if (saved) ok('Backup vor dem Update erstellt');

  const folder = await loadPackage(env, base, to);
  const putBack = keepState(installation);
  // Ending at once would leave a version installed that may never have started.
  const interruption = catchInterruption();
  try {
    activatePackage(base, basename(folder));
    ok(`Paket ${to} geladen und geprüft`);
    await moveTo(change, folder, interruption.signal);
  } catch (error) {
    warn(`Start von ${to} fehlgeschlagen (${errorText(error)}) — zurück auf ${from}`);
    await putBack();
    await restartOld(change, saved);
    throw new CliError(`Update auf ${to} zurückgerollt. Details: norvd logs`, 'D211');
  } finally {
    interruption.release();
  }
}

async function moveTo(
  { installation, from, to }: Change,
  folder: string,
  interrupted: AbortSignal,
): Promise<void> {
  const { kind, configFile } = installation;
  const entries = readEnv(configFile);
  const image = isStack(kind) ? undefined : pinnedImageUpdate(entries, to);
  writeEnv(configFile, { ...entries, NORV_VERSION: to, ...(image ? { NORV_COMPUTER_IMAGE: image } : {}) });
  const updated = { ...installation, env: readEnv(configFile) };
  if (isClient(installation)) return ok(`norvd ${to} ist installiert`);

  if (isStack(kind)) {
    await writeStackFiles(updated, folder);
    await compose(updated, ['pull', '--quiet']);
  } else if (thisMachine().platform === 'linux' && isRoot()) {
    const problem = await ensureAcl();
    if (problem) warn(problem);
  }
  interrupted.throwIfAborted();
  await restart(updated, from === to);
  await confirmVersion(updated, to, interrupted);
  ok(`norvd ${to} läuft`);
}

/** Ends the old service first, so that only the started one can answer from then on. */
async function restart(installation: Installation, sameVersion: boolean): Promise<void> {
  if (!isStack(installation.kind)) return controlService(installation, 'restart');
  await bringUpStack(installation);
  // Compose leaves a container alone whose image and settings have not changed.
  const service = installation.kind === 'relay' ? 'guard' : 'norvd';
  if (sameVersion) await compose(installation, ['up', '-d', '--force-recreate', service]);
}

/**
 * The new release knows what its containers need, so its package writes the files. A release from before that command
 * gets the files of this one.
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

/** Remembers what an update changes, and returns what puts it back. */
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

/** A local installation carries the computer image of its own version, unless somebody chose another one. */
export function pinnedImageUpdate(entries: EnvEntries, version: string): string | undefined {
  const pinned = /^([^\s@]+\/norv-computer):v?\d+\.\d+\.\d+(-[\w.]+)?$/;
  const repository = pinned.exec(entries.NORV_COMPUTER_IMAGE?.trim() ?? '')?.[1];
  return repository && `${repository}:${version}`;
}

/** A Mac on which only the tool is installed, because its app is connected to a server. */
function isClient({ kind, env }: Installation): boolean {
  return kind === 'mac' && env.NORV_ROLE === 'client';
}

function hasData(installation: Installation): boolean {
  return installation.kind !== 'relay' && !isClient(installation);
}

/** Sets up what is missing of the way through Tailscale. Never fails. */
async function syncServe({ kind, configFile }: Installation): Promise<void> {
  const entries = readEnv(configFile);
  if (kind !== 'server' || entries.NORV_TAILSCALE !== 'on') return;
  const result = await ensureServe(entries);
  if (!result.ok) warn(serveWarning(result));
  else if (result.changed.length > 0) {
    ok(`Tailscale-Weiterleitung eingerichtet: ${result.changed.join(', ')}`);
  }
}
