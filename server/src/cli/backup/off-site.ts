/** Copies backups to a restic repository, and remembers since when that has failed. */
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { fields, listOf, parseJson, textOf } from '@norv/shared/json';
import { childEnv } from '#base/processes/child-env.ts';
import { type RunOptions, run } from '#base/processes/run-program.ts';
import type { Installation } from '#services/installation/record.ts';
import { replacePrivate } from '#services/vault/private-file.ts';
import { withoutSecrets } from '../doctor/secrets.ts';
import { ok, safeLine, warn } from '../output.ts';
import { commandExists } from '../programs.ts';

/** A failed copy, which the doctor reports until one succeeds. */
interface OffSiteFailure {
  /** The time of the first failure since the last successful copy. */
  since: string;
  reason: string;
}

const TAG = 'norv';
const WRONG_CLOCK_TAG = 'norv-wrong-clock';
const TIMEOUT_MS = 60 * 60_000;
const REASON_MAX = 300;
/**
 * Rules for deleting old backups. Without `--group-by`, restic would keep every backup, because each file has a
 * different name.
 */
const KEEP = ['--group-by', 'host,tags', '--keep-daily', '7', '--keep-weekly', '4'];

/**
 * Copies a backup to the restic repository in the settings. Never throws, because the local backup exists in any case.
 */
export async function resticBackup(installation: Installation, file: string, silent: boolean): Promise<void> {
  const { env, dataDir } = installation;
  const { NORV_BACKUP_TARGET: target } = env;
  if (!target) return;
  const problem = await copyOffSite(env, target, file);
  try {
    if (problem === null) rmSync(failureFile(dataDir), { force: true });
    else rememberFailure(dataDir, withoutSecrets(problem, env));
  } catch (error) {
    warn(errorText(error));
  }
  if (problem !== null) warn(withoutSecrets(problem, env));
  else if (!silent) ok(`Außer Haus gesichert (${withoutSecrets(target, env)})`);
}

/** Why the last copy has failed. Null if it succeeded, or none is configured. */
export function offSiteFailure({ env, dataDir }: Installation): OffSiteFailure | null {
  return env.NORV_BACKUP_TARGET ? readFailure(dataDir) : null;
}

/** Returns null if the copy has succeeded, and otherwise the reason. */
async function copyOffSite(env: Installation['env'], target: string, file: string): Promise<string | null> {
  const { NORV_BACKUP_PASSWORD: password } = env;
  if (!(await commandExists('restic'))) {
    return 'NORV_BACKUP_TARGET ist gesetzt, aber restic fehlt (apt install restic).';
  }
  if (!password) return 'NORV_BACKUP_PASSWORD fehlt in norv.env — Backup nur lokal.';
  const options = {
    timeout: TIMEOUT_MS,
    env: { ...childEnv(), RESTIC_REPOSITORY: target, RESTIC_PASSWORD: password },
  };
  const hasRepository = (await run('restic', ['cat', 'config'], options)).code === 0;
  if (!hasRepository) await run('restic', ['init'], options);
  const { code, err } = await run('restic', ['backup', '--tag', TAG, file], options);
  if (code !== 0) return `restic: ${reasonIn(err)}`;
  await setAsideFutureCopies(options);
  await run('restic', ['forget', '--tag', TAG, ...KEEP, '--prune'], options);
  return null;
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
  if (!reason) return 'Die Kopie wurde nicht fertig.';
  // An address whose password isn't encoded may be unreadable to restic, which then quotes a part of the password.
  return reason.replace(/(invalid (?:port|URL escape) ").*"/, '$1•••"');
}

function rememberFailure(dataDir: string, reason: string): void {
  const since = readFailure(dataDir)?.since ?? new Date().toISOString();
  const failure: OffSiteFailure = { since, reason: safeLine(reason).slice(0, REASON_MAX) };
  mkdirSync(join(dataDir, 'backups'), { recursive: true, mode: 0o700 });
  replacePrivate(failureFile(dataDir), JSON.stringify(failure));
}

function readFailure(dataDir: string): OffSiteFailure | null {
  try {
    const { since, reason } = fields(parseJson(readFileSync(failureFile(dataDir), 'utf8')));
    return Number.isNaN(Date.parse(textOf(since))) ? null : { since: textOf(since), reason: textOf(reason) };
  } catch {
    return null;
  }
}

/** The folder is in no package, so another installation never takes the note over. */
function failureFile(dataDir: string): string {
  return join(dataDir, 'backups', 'off-site-failure.json');
}
