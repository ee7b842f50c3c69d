import { childEnv } from '#base/processes/child-env.ts';
import { run } from '#base/processes/run-program.ts';
import type { Installation } from '#services/installation/record.ts';
import { ok, warn } from '../output.ts';
import { commandExists } from '../programs.ts';

const TAG = 'norv';
const TIMEOUT_MS = 60 * 60_000;
/**
 * Rules for deleting old backups. Without `--group-by`, restic would keep every backup, because each file has a
 * different name.
 */
const KEEP = ['--group-by', 'host,tags', '--keep-daily', '7', '--keep-weekly', '4'];

/**
 * Copies a backup to the restic repository in the settings. Never throws, because the local backup exists in any case.
 */
export async function resticBackup({ env }: Installation, file: string, silent: boolean): Promise<void> {
  const { NORV_BACKUP_TARGET: target, NORV_BACKUP_PASSWORD: password } = env;
  if (!target) return;
  if (!(await commandExists('restic'))) {
    warn('NORV_BACKUP_TARGET ist gesetzt, aber restic fehlt (apt install restic).');
    return;
  }
  if (!password) {
    warn('NORV_BACKUP_PASSWORD fehlt in norv.env — Backup nur lokal.');
    return;
  }
  const options = {
    timeout: TIMEOUT_MS,
    env: { ...childEnv(), RESTIC_REPOSITORY: target, RESTIC_PASSWORD: password },
  };
  const hasRepository = (await run('restic', ['cat', 'config'], options)).code === 0;
  if (!hasRepository) await run('restic', ['init'], options);
  const { code, err } = await run('restic', ['backup', '--tag', TAG, file], options);
  if (code !== 0) {
    warn(`restic: ${reasonIn(err)}`);
    return;
  }
  await run('restic', ['forget', '--tag', TAG, ...KEEP, '--prune'], options);
  if (!silent) ok(`Außer Haus gesichert (${target})`);
}

/** The reason in restic's error output. Hints may follow it, such as the address of a missing repository. */
function reasonIn(err: string): string {
  if (err.includes('wrong password')) return 'NORV_BACKUP_PASSWORD gehört nicht zu diesem Ziel.';
  const lines = err.trim().split('\n');
  return lines.find((line) => line.startsWith('Fatal:')) ?? lines.at(-1) ?? '';
}
