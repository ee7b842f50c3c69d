/** Copies backups to a restic repository, and remembers since when that has failed. */
import { existsSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { fields, listOf, parseJson, textOf } from '@norv/shared/json';
import { childEnv } from '#base/processes/child-env.ts';
import { type RunOptions, run } from '#base/processes/run-program.ts';
import {
  type BackupFailure,
  forgetFailure,
  readFailure,
  rememberFailure,
} from '#services/installation/backups.ts';
import type { Installation } from '#services/installation/record.ts';
import { withoutSecrets } from '../doctor/secrets.ts';
import { info, ok, safeLine, warn } from '../output.ts';
import { commandExists } from '../programs.ts';

const FAILURE = 'off-site-failure.json';
const TAG = 'norv';
const WRONG_CLOCK_TAG = 'norv-wrong-clock';
const TIMEOUT_MS = 60 * 60_000;
/**
 * The time limit of the copy itself, which takes hours on a slow line. A copy that hangs has to end before the next
 * night, because the system starts no second backup beside it.
 */
const COPY_TIMEOUT_MS = 18 * 60 * 60_000;
/** Enough for a disk that has to wake up. */
const ANSWER_MS = 30_000;
/**
 * Rules for deleting old backups, which keep as much as `cleanUp` does. Without `--group-by`, restic would keep every
 * backup, because each file has a different name.
 */
const KEEP = ['--group-by', 'host,tags', '--keep-within', '11d', '--keep-daily', '11', '--keep-weekly', '4'];

/**
 * Copies a backup to the restic repository in the settings. Never throws, because the local backup exists in any case.
 */
export async function resticBackup(
  installation: Installation,
  file: string,
  nightly: boolean,
): Promise<void> {
  const { env, dataDir } = installation;
  const { NORV_BACKUP_TARGET: target } = env;
  // Without a target, an earlier failure no longer matters.
  const problem = target ? await copyOffSite(installation, target, file, nightly) : null;
  try {
    if (problem === null) forgetFailure(dataDir, FAILURE);
    else rememberFailure(dataDir, FAILURE, { reason: safeLine(withoutSecrets(problem, env)) });
  } catch (error) {
    warn(errorText(error));
  }
  if (problem !== null) warn(withoutSecrets(problem, env));
  else if (target && !nightly) ok(`Außer Haus gesichert (${withoutSecrets(target, env)})`);
}

/** Why the last copy has failed. Null if it succeeded, or none is configured. */
export function offSiteFailure({ env, dataDir }: Installation): BackupFailure | null {
  return env.NORV_BACKUP_TARGET ? readFailure(dataDir, FAILURE) : null;
}

/** Returns null if the copy has succeeded, and otherwise the reason. */
async function copyOffSite(
  { env, dataDir }: Installation,
  target: string,
  file: string,
  nightly: boolean,
): Promise<string | null> {
  const { NORV_BACKUP_PASSWORD: password } = env;
  if (!(await commandExists('restic'))) {
    return 'NORV_BACKUP_TARGET ist gesetzt, aber restic fehlt (apt install restic).';
  }
  if (!password) return 'NORV_BACKUP_PASSWORD fehlt in norv.env — Backup nur lokal.';
  // A disk that isn't mounted leaves an empty folder, and a new repository there would lie beside the data. So only a
  // person begins one.
  const folder = localFolder(target);
  if (folder && !(await hasCopies(folder))) {
    if (nightly) {
      return `In ${folder} liegen keine Kopien. Ist die Platte angeschlossen? Neue Kopien beginnt: norvd backup`;
    }
    if (wouldShareDisk(folder, dataDir)) {
      return `${folder} liegt auf derselben Platte wie deine Daten. Ist die Platte für die Kopien angeschlossen?`;
    }
    info(`In ${folder} beginnen die Kopien neu.`);
  }
  const options: RunOptions = {
    timeout: TIMEOUT_MS,
    killSignal: 'SIGKILL',
    env: { ...childEnv(), RESTIC_REPOSITORY: folder ?? target, RESTIC_PASSWORD: password },
  };
  // A lock that a power cut or a lost connection has left behind would keep all later copies out. Restic keeps the locks
  // of programs that still run.
  await run('restic', ['unlock'], options);
  const hasRepository = (await run('restic', ['cat', 'config'], options)).code === 0;
  if (!hasRepository) await run('restic', ['init'], options);
  const { code, err } = await run('restic', ['backup', '--tag', TAG, file], {
    ...options,
    timeout: COPY_TIMEOUT_MS,
  });
  if (code !== 0) return `restic: ${reasonIn(err)}`;
  await setAsideFutureCopies(options);
  await run('restic', ['forget', '--tag', TAG, ...KEEP, '--prune'], options);
  return null;
}

/**
 * The folder that a target names, or null for an address such as `sftp:…`. A path without a leading slash counts from the
 * root. Otherwise, copies made by hand would end up wherever the command was started, usually on the data's own disk.
 */
function localFolder(target: string): string | null {
  const path = target.replace(/^local:/, '');
  return /^\w+:/.test(path) ? null : resolve('/', path);
}

/**
 * Whether there is a repository in the folder. A network drive that is off may never answer, which would hold up all
 * later backups. Another program looks, because only that can be ended.
 */
async function hasCopies(folder: string): Promise<boolean> {
  return (await run('test', ['-e', join(folder, 'config')], { timeout: ANSWER_MS })).code === 0;
}

/** Whether a folder that may not exist yet would be on the data folder's disk, and be lost together with it. */
function wouldShareDisk(folder: string, dataDir: string): boolean {
  let existing = folder;
  while (!existsSync(existing)) existing = dirname(existing);
  return statSync(existing).dev === statSync(dataDir).dev;
}

/**
 * Gives another tag to copies that are dated later than now, because the clock was wrong. Restic would otherwise take
 * them for the newest ones, and delete each new copy at once.
 */
async function setAsideFutureCopies(options: RunOptions): Promise<void> {
  const snapshots = parseJson((await run('restic', ['snapshots', '--json', '--tag', TAG], options)).out);
  const ids = listOf(snapshots).flatMap((snapshot) => {
    const { id, time } = fields(snapshot);
    return Date.parse(textOf(time)) > Date.now() ? textOf(id) : [];
  });
  if (ids.length > 0) await run('restic', ['tag', '--set', WRONG_CLOCK_TAG, ...ids], options);
}

/** The reason in restic's error output. Hints may follow it, such as the address of a missing repository. */
function reasonIn(err: string): string {
  if (err.includes('wrong password')) return 'NORV_BACKUP_PASSWORD gehört nicht zu diesem Ziel.';
  const lines = err.trim().split('\n');
  const reason = lines.find((line) => line.startsWith('Fatal:')) ?? lines.at(-1);
  if (!reason) {
    return 'Die Kopie wurde nicht fertig. Vielleicht ist die Leitung zu langsam, oder das Ziel antwortet nicht.';
  }
  // An address whose password isn't encoded may be unreadable to restic, which then quotes a part of the password.
  return reason.replace(/(invalid (?:port|URL escape) ").*"/, '$1•••"');
}
